#include "machine/soc/scan/input_correction.h"

#include <algorithm>
#include <cstring>

namespace machine {
namespace {

enum : std::uint32_t {
    reg_interrupt_enable = 0x00,
    reg_interrupt_pending = 0x04,
    reg_control = 0x0C,
    reg_normaliser = 0x1000,
    reg_test_pixel = 0x1014,
};

constexpr std::uint32_t pending_overflow = 1u << 0;
constexpr std::uint32_t normaliser_test_input = 1u << 9;

constexpr std::uint32_t reg_margins_config = 0x00;
constexpr std::uint32_t reg_margins = 0x04;
constexpr std::uint32_t margins_bypass = 1u << 31;

constexpr unsigned tone_entries = 1025;
constexpr std::uint32_t reg_tone_config = tone_entries * 4;

constexpr std::uint32_t reg_output_config = 0x00;
constexpr unsigned output_discard = 1;

constexpr unsigned channel_packing_bit = 8;
constexpr unsigned packing_16_bits = 4;
constexpr unsigned channel_reverse_bit = 20;

// Where pixels are put in between the chips: four numbers a register, of 4 bits each.
constexpr std::uint32_t reg_first_gaps = 0x08;
constexpr std::uint32_t reg_last_gaps = 0x14;
constexpr std::uint32_t gaps_mask = 0x0F0F0F0F;

constexpr unsigned overflow_input = 3;  // after the three channels
constexpr unsigned unused_input = 4;

}  // namespace

input_correction::input_correction(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt}, margins_{base + 0x2000}, second_margins_{base + 0x19000},
      scaler_{base + 0x5000}, write_dma_common_{base + 0x10000},
      tone_table_{base + 0x6000, 2 * register_page}, chip_gaps_{base + 0x1A000},
      shading_{base + 0x8000, base + 0xB000, {interrupts_, unused_input}},
      channels_{raster_dma{"PIC write DMA 0",
                           raster_dma::output,
                           {interrupts_, 0},
                           [] {},
                           raster_dma::chain::growing},
                raster_dma{"PIC write DMA 1",
                           raster_dma::output,
                           {interrupts_, 1},
                           [] {},
                           raster_dma::chain::growing},
                raster_dma{"PIC write DMA 2",
                           raster_dma::output,
                           {interrupts_, 2},
                           [] {},
                           raster_dma::chain::growing}}
{
    attach(base, sizeof registers_, *this);
    for (unsigned i = 0; i < planes; ++i)
        attach(base + 0x11000 + i * register_page, register_page, channels_[i]);
}

std::uint32_t input_correction::read(std::uint32_t offset)
{
    return registers_[offset / 4];
}

void input_correction::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == reg_interrupt_pending)
        return;
    registers_[offset / 4] = value;
    switch (offset) {
    case reg_interrupt_enable:
        interrupts_.enable(value != 0);
        break;
    case reg_control:
        registers_[reg_interrupt_pending / 4] = 0;
        interrupts_.set_input(overflow_input, false);
        break;
    case reg_test_pixel:
        if (registers_[reg_normaliser / 4] & normaliser_test_input)
            test_pixels_.put(value);
        break;
    }
}

void input_correction::take_line(const sensor_line &line)
{
    if (bit_field(write_dma_common_.read(reg_output_config), 16, 2) == output_discard)
        return;
    std::size_t left = 0;
    std::size_t end = line.pixels.size();
    if (!(margins_.read(reg_margins_config) & margins_bypass)) {
        std::uint32_t margins = margins_.read(reg_margins);
        end = std::min<std::size_t>(end, bit_field(margins, 16, 16) + 1);
        left = std::min<std::size_t>(end, bit_field(margins, 0, 16));
    }
    row_.assign(line.pixels.begin() + static_cast<std::ptrdiff_t>(left),
                line.pixels.begin() + static_cast<std::ptrdiff_t>(end));
    shading_.process(line.color, row_);
    apply_tones();
    write_row(channels_[line.color == line_color::mono ? 0 : static_cast<unsigned>(line.color)]);
}

void input_correction::prepare_tones()
{
    tones_.resize(0x10000);
    for (unsigned entry = 0; entry + 1 < tone_entries; ++entry) {
        std::uint32_t from = tone_table_.read(entry * 4) & 0xFF;
        std::uint32_t to = tone_table_.read(entry * 4 + 4) & 0xFF;
        for (unsigned step = 0; step < 64; ++step) {
            std::uint32_t tone = (from * (64 - step) + to * step + 32) / 64;
            tones_[entry * 64 + step] = static_cast<std::uint16_t>(tone * 0x101);
        }
    }
}

void input_correction::apply_tones()
{
    if (tone_table_.take_written())
        prepare_tones();
    if (tone_table_.read(reg_tone_config) & 1)
        return;
    const std::uint16_t *tones = tones_.data();
    for (std::uint16_t &pixel : row_)
        pixel = tones[pixel];
}

void input_correction::write_row(raster_dma &channel)
{
    if (!channel.is_enabled())
        return;
    if (bit_field(channel.config(), channel_reverse_bit))
        std::reverse(row_.begin(), row_.end());
    if (bit_field(channel.config(), channel_packing_bit, 3) == packing_16_bits) {
        packed_.resize(row_.size() * 2);
        std::memcpy(packed_.data(), row_.data(), packed_.size());
    } else {
        packed_.resize(row_.size());
        std::transform(row_.begin(), row_.end(), packed_.begin(),
                       [](std::uint16_t pixel) { return static_cast<std::byte>(pixel >> 8); });
    }
    packed_.resize(channel.line_bytes());

    channel.look_again();
    if (channel.put(packed_) < packed_.size()) {
        registers_[reg_interrupt_pending / 4] |= pending_overflow;
        interrupts_.set_input(overflow_input, true);
    }
}

void input_correction::gap_registers::write(std::uint32_t offset, std::uint32_t value)
{
    bool has_gaps = offset >= reg_first_gaps && offset <= reg_last_gaps;
    attached_registers::write(offset, has_gaps ? value & gaps_mask : value);
}

void input_correction::common_interrupt::set_input(unsigned input, bool high)
{
    inputs_ = (inputs_ & ~(1u << input)) | std::uint32_t{high} << input;
    enable(enabled_);
}

void input_correction::common_interrupt::enable(bool on)
{
    enabled_ = on;
    output_.set(enabled_ && inputs_ != 0);
}

}  // namespace machine
