/*
 * Cuts a sensor line to its margins, corrects it in place in one row buffer, packs it and hands it
 * to the DMA channel of its colour. The settings are looked up while a line is processed, so a
 * register write takes effect from the next line. Lines also come from the test pixel register, by
 * way of a joiner that calls take_line itself. A row that its channel can't take in full raises an
 * overflow, which stays until the control register is written.
 */
#include "machine/soc/scan/input_correction.h"

#include <algorithm>
#include <cstring>

namespace machine {
namespace {

// Where the parts lie, from the block's base.
enum : std::uint32_t {
    margins_base = 0x02000,
    scaler_base = 0x05000,
    tone_table_base = 0x06000,
    shading_base = 0x08000,
    shading_engine_base = 0x0B000,
    write_dma_base = 0x10000,
    first_channel_base = 0x11000,
    second_margins_base = 0x19000,
    chip_gaps_base = 0x1A000,
};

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

// The 1024 steps between entries, of 64 levels each, cover all 65536 pixel values. The last entry
// serves only as the end of the last step.
constexpr unsigned tone_entries = 1025;
constexpr unsigned levels_per_entry = 64;
// Follows the last entry, at 0x1004, which is why the tone table is given two pages.
constexpr std::uint32_t reg_tone_config = tone_entries * 4;
constexpr std::uint32_t tone_bypass = 1u << 0;

constexpr std::uint32_t reg_output_config = 0x00;
constexpr unsigned output_mode_bit = 16;
constexpr unsigned output_discard = 1;

constexpr unsigned channel_packing_bit = 8;
constexpr unsigned packing_16_bits = 4;
constexpr unsigned channel_reverse_bit = 20;

// Where pixels are put in between the chips: four numbers a register, of 4 bits each.
constexpr std::uint32_t reg_first_gaps = 0x08;
constexpr std::uint32_t reg_last_gaps = 0x14;
constexpr std::uint32_t gaps_mask = 0x0F0F0F0F;

// Inputs of the interrupt collector, after the three channels.
constexpr unsigned overflow_input = 3;
constexpr unsigned shading_input = 4;

}  // namespace

input_correction::input_correction(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt, interrupt_collector::no_inputs}, margins_{base + margins_base},
      second_margins_{base + second_margins_base}, scaler_{base + scaler_base},
      write_dma_common_{base + write_dma_base},
      tone_table_{base + tone_table_base, 2 * register_page}, chip_gaps_{base + chip_gaps_base},
      shading_{base + shading_base, base + shading_engine_base, interrupts_.input(shading_input)},
      channels_{raster_dma{"PIC write DMA 0", raster_dma::output, interrupts_.input(0), [] {},
                           raster_dma::chain::growing},
                raster_dma{"PIC write DMA 1", raster_dma::output, interrupts_.input(1), [] {},
                           raster_dma::chain::growing},
                raster_dma{"PIC write DMA 2", raster_dma::output, interrupts_.input(2), [] {},
                           raster_dma::chain::growing}}
{
    attach(base, sizeof registers_, *this);
    for (unsigned i = 0; i < planes; ++i)
        attach(base + first_channel_base + i * register_page, register_page, channels_[i]);
}

std::uint32_t input_correction::read(std::uint32_t offset)
{
    return registers_[offset / 4];
}

void input_correction::write(std::uint32_t offset, std::uint32_t value)
{
    // The pending bits can't be changed by writing to them; they are cleared through the control
    // register.
    if (offset == reg_interrupt_pending)
        return;
    registers_[offset / 4] = value;
    switch (offset) {
    case reg_interrupt_enable:
        // The enable register works as a whole: any value but 0 lets all inputs through.
        interrupts_.enable(value != 0 ? interrupt_collector::all_inputs
                                      : interrupt_collector::no_inputs);
        break;
    case reg_control:  // any write clears the overflow
        // The bit and the collector's input stand for the same state and have to change together.
        registers_[reg_interrupt_pending / 4] = 0;
        interrupts_.set_input(overflow_input, false);
        break;
    case reg_test_pixel:
        // The value is stored in any case, but goes to the joiner only while the normaliser takes
        // test input.
        if (registers_[reg_normaliser / 4] & normaliser_test_input)
            test_pixels_.put(value);
        break;
    }
}

void input_correction::take_line(const sensor_line &line)
{
    // Discarded lines end here, before they can reach a channel or cause an overflow.
    if (bit_field(write_dma_common_.read(reg_output_config), output_mode_bit, 2) == output_discard)
        return;
    std::size_t left = 0;
    std::size_t end = line.pixels.size();
    if (!(margins_.read(reg_margins_config) & margins_bypass)) {
        std::uint32_t margins = margins_.read(reg_margins);
        // The upper half is the last pixel kept, hence the 1. Margins of 0x00630010 keep pixels 16
        // to 99 of a longer line, 84 in all.
        end = std::min<std::size_t>(end, bit_field(margins, 16, 16) + 1);
        // Limited to the end, so that a left margin beyond it gives an empty row and not a
        // negative length.
        left = std::min<std::size_t>(end, bit_field(margins, 0, 16));
    }
    row_.assign(line.pixels.begin() + static_cast<std::ptrdiff_t>(left),
                line.pixels.begin() + static_cast<std::ptrdiff_t>(end));
    shading_.process(line.color, row_);
    apply_tones();
    write_row(channels_[plane_of(line.color)]);
}

void input_correction::prepare_tones()
{
    // One tone for each 16-bit value, so that a pixel can be the index without a check.
    tones_.resize(0x10000);
    for (unsigned entry = 0; entry + 1 < tone_entries; ++entry) {
        std::uint32_t from = tone_table_.read(entry * 4) & 0xFF;
        std::uint32_t to = tone_table_.read(entry * 4 + 4) & 0xFF;
        for (unsigned step = 0; step < levels_per_entry; ++step) {
            // Half a step is added to round. Between entries 10 and 20, step 16 is 12.5 and gives
            // 13, which is stored as 0x0D0D.
            std::uint32_t tone =
                (from * (levels_per_entry - step) + to * step + levels_per_entry / 2) /
                levels_per_entry;
            tones_[entry * levels_per_entry + step] = static_cast<std::uint16_t>(tone * 0x101);
        }
    }
}

void input_correction::apply_tones()
{
    // This comes before the bypass test, so that a table written during bypass is ready when the
    // bypass ends.
    if (tone_table_.take_written())
        prepare_tones();
    if (tone_table_.read(reg_tone_config) & tone_bypass)
        return;
    const std::uint16_t *tones = tones_.data();
    for (std::uint16_t &pixel : row_)
        pixel = tones[pixel];
}

void input_correction::write_row(raster_dma &channel)
{
    // A channel that is off loses its row without an overflow.
    if (!channel.is_enabled())
        return;
    // Turned round before packing, so that the two bytes of a wide pixel keep their order.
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
    // The channel's line length decides: a longer row is cut, and a shorter one is filled up with
    // zeros. 100 bytes for a line of 128 get 28 zeros.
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
    // Keeps the lower 4 bits of each byte, so 0x12345678 reads back as 0x02040608.
    attached_registers::write(offset, has_gaps ? value & gaps_mask : value);
}

}  // namespace machine
