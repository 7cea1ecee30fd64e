/*
 * Takes windows of packed pixels from DMA input 0 and sends their middle four rows, converted to
 * toner or unchanged, to the DMA outputs that the splitter selects. A timed event runs work(),
 * which handles one window and schedules the next; when an engine has no buffer the chain stops,
 * and that engine's callback starts it again. The toner and output row buffers are members reused
 * from row to row, so convert() has to fill the toners before send_row() reads them.
 */
#include "machine/soc/image/pipp_block.h"

#include <algorithm>

namespace machine {
namespace {

constexpr nanoseconds slice_time = 10us;

// The parts lie 64 KiB apart, in this order.
constexpr std::uint32_t part_distance = 0x10000;
enum part : unsigned {
    first_input = 1,
    // Number 2 is the second input, so the numbering resumes at 3.
    contone_pad = 3,
    object_type_pad,
    color_replacement,
    converter,
    text_merge,
    trapping,
    splitter,
    first_output,
};

enum : std::uint32_t {
    reg_config = 0x00,  // in the block itself, and in the splitter
    reg_interrupt_status = 0x08,
    channel_line_bytes = 0x14,
};

// The lowest bits of the splitter's configuration.
enum splitter_mode : std::uint32_t { one_plane = 0, whole_pixels = 2, four_planes = 4 };
constexpr unsigned config_mono_channel_bit = 8;

constexpr unsigned input_count = 2;
constexpr unsigned plane_count = 4;
constexpr std::size_t window_rows = 4;
constexpr std::size_t margin_rows = 2;  // above the window and below it, where there are any
constexpr std::size_t rgb_bytes = 3;

// Plane 0 is the highest byte: for toners 0x11223344, plane 1 shifts right by 16 and the cast
// keeps 0x22.
constexpr std::byte toner_of(std::uint32_t toners, std::size_t plane)
{
    return static_cast<std::byte>(toners >> 8 * (plane_count - 1 - plane));
}

}  // namespace

pipp_block::channel::channel(std::uint32_t base, interrupt_line interrupt,
                             std::function<void()> on_buffer)
    : engine{"PIPP", base, udma::links_with_regions, interrupt, std::move(on_buffer)},
      core{base + udma::size, udma::size}
{
}

std::uint32_t pipp_block::channel::line_bytes()
{
    return bit_field(core.read(channel_line_bytes), 0, 20);
}

pipp_block::pipp_block(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt}, converter_{base + converter * part_distance},
      splitter_{base + splitter * part_distance}
{
    attach(base, register_page, *this);
    for (unsigned i = 0; i < input_count; ++i)
        inputs_.emplace_back(base + (first_input + i) * part_distance, interrupts_.input(i),
                             [this] { schedule(); });
    // The inputs have interrupts 0 and 1, so output 2 gets number 4. It is part 12 and lies
    // 0xC0000 above the base.
    for (unsigned i = 0; i < plane_count; ++i)
        outputs_.emplace_back(base + (first_output + i) * part_distance,
                              interrupts_.input(input_count + i), [this] { schedule(); });
    for (part stage : {contone_pad, object_type_pad, color_replacement, text_merge, trapping})
        plain_stages_.emplace_back(base + stage * part_distance);
}

std::uint32_t pipp_block::read(std::uint32_t offset)
{
    if (offset == reg_interrupt_status)
        return interrupts_.status();
    return offset == reg_config ? config_ : 0;
}

void pipp_block::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset == reg_config)
        config_ = value;
}

void pipp_block::schedule()
{
    // Several engines may get buffers before the slice runs; one pending event serves them all.
    if (!slice_.pending())
        slice_.after(slice_time);
}

// One slice. When it has to wait for a DMA engine, that engine schedules the next.
void pipp_block::work()
{
    if (!inputs_[0].engine.has_buffer())
        return;
    // Checked before any input is taken: process_window() consumes the window, so it couldn't be
    // sent again to an output that had no buffer.
    for (unsigned output = 0; output < plane_count; ++output) {
        if (is_used(output) && !outputs_[output].engine.has_buffer())
            return;
    }
    process_window();
    schedule();
}

// With one plane, the output has the number of the mono channel, so plane and output numbers stay
// equal: 2 in bits 8 and 9 selects output 2. Modes without a case use output 0, as whole pixels
// do.
bool pipp_block::is_used(unsigned output)
{
    std::uint32_t config = splitter_.read(reg_config);
    switch (bit_field(config, 0, 3)) {
    case four_planes:
        return true;
    case one_plane:
        return output == bit_field(config, config_mono_channel_bit, 2);
    default:
        return output == 0;
    }
}

void pipp_block::process_window()
{
    udma &engine = inputs_[0].engine;
    std::size_t line_bytes = inputs_[0].line_bytes();
    window_.resize(engine.bytes_left());
    engine.take(window_);
    // A line width of 0 counts as no rows. Bytes after the last whole row are ignored: 1250 bytes
    // at 300 a line make 4 rows.
    std::size_t rows = line_bytes != 0 ? window_.size() / line_bytes : 0;
    // The bytes are already taken here, so a window of the wrong size is dropped.
    if (rows != window_rows && rows != margin_rows + window_rows + margin_rows) {
        report_misuse("PIPP", "given a window of %zu rows", rows);
        if (window_.empty())
            engine.finish_link();
        return;
    }

    for (std::size_t y = 0; y < window_rows; ++y) {
        // Of 8 rows this skips (8 - 4) / 2 = 2 and sends rows 2 to 5; of 4 it skips none.
        auto row =
            std::span{window_}.subspan(((rows - window_rows) / 2 + y) * line_bytes, line_bytes);
        if (!converter_.is_bypassed()) {
            toners_.resize(line_bytes / rgb_bytes);
            converter_.convert(row, toners_);
        }
        for (unsigned output = 0; output < plane_count; ++output) {
            if (is_used(output))
                send_row(row, output);
        }
    }
}

void pipp_block::send_row(std::span<const std::byte> row, unsigned output)
{
    channel &destination = outputs_[output];
    // Clears what the previous row left, so that a short row ends in zeros.
    output_row_.assign(destination.line_bytes(), std::byte{0});
    std::byte *bytes = output_row_.data();
    const std::uint32_t *toners = toners_.data();
    if (converter_.is_bypassed()) {
        // In bypass the toners may still be those of an earlier window, so the row itself is
        // copied.
        std::copy_n(row.begin(), std::min(row.size(), output_row_.size()), bytes);
    } else if (bit_field(splitter_.read(reg_config), 0, 3) == whole_pixels) {
        // Each pixel gives four bytes in plane order: byte 6 is plane 2 of pixel 1.
        const std::size_t count = std::min(output_row_.size(), toners_.size() * plane_count);
        for (std::size_t i = 0; i < count; ++i)
            bytes[i] = toner_of(toners[i / plane_count], i % plane_count);
    } else {
        const std::size_t count = std::min(output_row_.size(), toners_.size());
        for (std::size_t x = 0; x < count; ++x)
            bytes[x] = toner_of(toners[x], output);
    }
    // work() made sure of a buffer, but not that all four rows fit into it.
    if (destination.engine.put(output_row_) != output_row_.size())
        report_misuse("PIPP", "output %u has no room for a window", output);
}

}  // namespace machine
