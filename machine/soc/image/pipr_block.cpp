/*
 * Turns rows of packed pixels from two DMA inputs into rows of dots and queues them for the output
 * DMA. A timed event runs work(), which feeds input through process_row() as long as an input is
 * busy, and only then lets deliver() copy queued rows to the output buffer. Row number, partial
 * input, carried errors and the queue are kept per image, in the slot that the MIP's image number
 * selects, so changing that number switches all of them at once. The tone and halftone settings
 * are loaded by begin_buffer() at the start of a link, before its first row.
 */
#include "machine/soc/image/pipr_block.h"

#include <algorithm>
#include <bit>

namespace machine {
namespace {

constexpr nanoseconds slice_time = 50us;
constexpr unsigned rows_per_slice = 16;

// Where the parts lie, from the block's base.
enum : std::uint32_t {
    input_0_base = 0x01000,
    input_1_base = 0x02000,
    contone_pad_base = 0x03000,
    text_pad_base = 0x04000,
    scaler_base = 0x05000,
    edger_base = 0x06000,
    tone_table_base = 0x08000,
    threshold_base = 0x10000,
    diffusion_base = 0x20000,
    accumulator_base = 0x40000,
    mip_base = 0x41000,
    yipi_base = 0x42000,
    output_base = 0x44000,
};

enum : std::uint32_t {
    reg_config = 0x00,  // in the block itself, and in most of its parts
    reg_interrupt_status = 0x08,
    input_line_bytes = 0x18,
    scaler_input_width = 0x00,
    scaler_output_width = 0x04,
    scaler_config = 0x08,
    tone_table_entries = 0x1000,
};

constexpr unsigned config_reset_bit = 0;
constexpr unsigned config_mip_input_bit = 2;  // the first of two
constexpr std::uint32_t mip_input_none = 3;
constexpr unsigned config_diffusion_bit = 20;
constexpr unsigned scaler_bypass_bit = 31;
constexpr unsigned tone_table_bypass_bit = 0;
constexpr unsigned link_start_of_image_bit = 16;

constexpr unsigned output_interrupt = 2;

}  // namespace

pipr_block::input_channel::input_channel(std::uint32_t base, interrupt_line interrupt,
                                         std::function<void()> on_buffer)
    : engine{"PIPR input", base, udma::plain_links, interrupt, std::move(on_buffer)},
      core{base + udma::size, udma::size}
{
}

pipr_block::pipr_block(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt},
      inputs_{{base + input_0_base, interrupts_.input(0), [this] { schedule(); }},
              {base + input_1_base, interrupts_.input(1), [this] { schedule(); }}},
      contone_pad_{base + contone_pad_base}, text_pad_{base + text_pad_base},
      scaler_{base + scaler_base}, tone_table_{base + tone_table_base, 2 * register_page},
      threshold_{base + threshold_base, 8 * register_page},
      diffusion_{base + diffusion_base, 3 * register_page}, yipi_{base + yipi_base},
      edger_{base + edger_base}, accumulator_{base + accumulator_base}, mip_{base + mip_base},
      output_{"PIPR output", raster_dma::output, interrupts_.input(output_interrupt),
              [this] { schedule(); }}
{
    attach(base, register_page, *this);
    // The output engine is built without an address, so its registers are attached here.
    attach(base + output_base, register_page, output_);
    // The reset leaves both in bypass.
    tone_table_.write(reg_config, 1u << tone_table_bypass_bit);
    mip_.write(reg_config, 1u << mip_registers::bypass_bit);
}

std::uint32_t pipr_block::read(std::uint32_t offset)
{
    if (offset == reg_interrupt_status)
        return interrupts_.status();
    return offset == reg_config ? config_ : 0;
}

void pipr_block::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset != reg_config)
        return;
    config_ = value;
    // A reset stops delivery until new input arrives, but leaves the images and their queued rows
    // alone.
    if (bit_field(value, config_reset_bit))
        was_fed_ = false;
}

void pipr_block::schedule()
{
    if (!slice_.pending())
        slice_.after(slice_time);
}

// One slice. When it has to wait for a DMA engine, that engine schedules the next.
void pipr_block::work()
{
    // Input waits too while the output has no buffer; the callback of the output engine schedules
    // the next slice.
    if (!output_.has_buffer())
        return;
    for (input_channel &input : inputs_) {
        // A busy input holds back delivery even between its buffers. consume() then does nothing,
        // and the engine's callback resumes the work. Input 0 goes first when both are busy.
        if (input.engine.is_busy()) {
            consume(input);
            return;
        }
    }
    if (was_fed_)
        deliver();
}

void pipr_block::consume(input_channel &input)
{
    udma &engine = input.engine;
    std::uint32_t line_bytes = input.core.read(input_line_bytes);
    if (line_bytes == 0) {
        report_misuse("PIPR", "started without a line width");
        return;
    }
    // Counts pieces, not whole rows: a row split over two buffers uses up two of the 16.
    for (unsigned rows = 0; rows < rows_per_slice && engine.has_buffer(); ++rows) {
        // Has to come before image() is used below, since the start of an image selects another
        // slot.
        if (engine.at_link_start())
            begin_buffer(engine);
        std::vector<std::byte> &packed = image().partial_row;
        std::span<std::byte> piece = engine.buffer();
        // The line width may have shrunk since the partial row was stored. Without this cut, the
        // subtraction below would wrap around.
        packed.resize(std::min<std::size_t>(packed.size(), line_bytes));
        // Takes no more than the row still lacks: with 100 bytes a line and 60 stored, at most 40
        // bytes.
        piece = piece.first(std::min(piece.size(), line_bytes - packed.size()));
        packed.insert(packed.end(), piece.begin(), piece.end());
        engine.advance(piece.size());
        if (packed.size() == line_bytes) {
            process_row(input, packed);
            packed.clear();
        }
        was_fed_ = true;
        schedule();
    }
}

void pipr_block::begin_buffer(const udma &engine)
{
    if (bit_field(engine.control(), link_start_of_image_bit)) {
        // The number is set first, because it decides which slot image() clears. With 8 slots,
        // image 9 takes over the slot of image 1.
        mip_.set_image(++images_started_);
        image() = {};
    }
    // In bypass a pixel goes unchanged into both bytes of its entry.
    bool is_bypassed = bit_field(tone_table_.read(reg_config), tone_table_bypass_bit);
    // Table writes made during a link show from the next link on. In bypass, 0x5A becomes 0x5A5A,
    // so halftone and accumulator both see the pixel's own value.
    for (unsigned i = 0; i < tones_.size(); ++i)
        tones_[i] = static_cast<std::uint16_t>(
            is_bypassed ? i * 0x101 : tone_table_.read(tone_table_entries + 4 * i));
    if (bit_field(config_, config_diffusion_bit))
        diffuser_ = error_diffusion{diffusion_};
    else
        screen_ = threshold_halftone{threshold_, output_.bits_per_pixel()};
}

// Takes one full input row through to the queue. Text fields 0 to 3 mean 1, 2, 4 and 8 bits a
// pixel. For the other input, bit_floor rounds down to such a depth: a field of 5 means 6 bits,
// which becomes 4.
void pipr_block::process_row(input_channel &input, std::span<const std::byte> packed)
{
    // The text pad has the logarithm of the depth, the input channel one less than the depth.
    unsigned depth = is_text(input)
                         ? 1u << bit_field(text_pad_.read(reg_config), 0, 2)
                         : std::bit_floor(bit_field(input.core.read(reg_config), 0, 3) + 1);
    unpack_row(packed, depth, row_);
    if (!bit_field(scaler_.read(scaler_config), scaler_bypass_bit))
        widen_row(row_, bit_field(scaler_.read(scaler_input_width), 0, 16),
                  bit_field(scaler_.read(scaler_output_width), 0, 16));

    std::size_t output_width = std::size_t{output_.line_bytes()} * 8 / output_.bits_per_pixel();
    // Cut before the tone table, so pixels that don't fit on the line are neither accumulated nor
    // halftoned.
    row_.resize(std::min(row_.size(), output_width));
    if (!is_text(input)) {
        // The tone table has 256 entries, so it needs pixels of 8 bits. Text skips this branch and
        // keeps its own depth.
        change_depth(row_, depth, 8);
        apply_tone_table();
        depth = halftone();
    }
    change_depth(row_, depth, output_.bits_per_pixel());
    // Padded only after halftoning, so the added zeros stay white and don't reach the accumulator.
    row_.resize(output_width);
    queue_row();
    // Raised last, because the halftones and the MIP use the number of the current row. Repeated
    // rows don't count.
    ++image().y;
}

// Splits each entry: for 0x8040 the pixel becomes 0x40 and 0x80 is added to the sum, which reaches
// the accumulator once a row.
void pipr_block::apply_tone_table()
{
    std::uint32_t sum = 0;
    const std::uint16_t *tones = tones_.data();
    for (std::uint8_t &pixel : row_) {
        std::uint16_t entry = tones[pixel];
        sum += entry >> 8;
        pixel = static_cast<std::uint8_t>(entry);
    }
    accumulator_.add(sum);
}

// Returns the depth of the dots.
unsigned pipr_block::halftone()
{
    if (bit_field(config_, config_diffusion_bit)) {
        // The errors come from the image's slot, so rows of different images can alternate without
        // mixing them.
        diffuser_.apply(row_, image().y, image().errors);
        return diffuser_.depth();
    }
    screen_.apply(row_, image().y);
    return screen_.depth();
}

void pipr_block::queue_row()
{
    unsigned depth = output_.bits_per_pixel();
    unsigned copies = 1;
    if (!mip_.is_bypassed() && bit_field(config_, config_mip_input_bit, 2) != mip_input_none) {
        // The MIP gives 0 to 3 copies, and 0 drops the row. In bypass, or without an input
        // selected, the row is queued once and its toner isn't counted.
        copies = mip_.row_copies(image().y);
        mip_.count_toner(copies * sum_of_levels(row_), depth);
    }
    std::vector<std::byte> &finished = image().finished;
    for (; copies > 0; --copies) {
        finished.resize(finished.size() + output_.line_bytes());
        pack_row(row_, depth, std::span{finished}.last(output_.line_bytes()));
    }
}

void pipr_block::deliver()
{
    std::vector<std::byte> &finished = image().finished;
    std::span<std::byte> room = output_.buffer();
    // The last buffer of an image is filled exactly: missing bytes become zero, which is white,
    // and surplus rows are dropped.
    if (output_.ends_image())
        finished.resize(room.size());
    std::size_t count = std::min(room.size(), finished.size());
    std::copy_n(finished.begin(), count, room.begin());
    finished.erase(finished.begin(), finished.begin() + static_cast<std::ptrdiff_t>(count));
    // Only a chain whose last buffer was filled ends the delivery. If rows ran short, was_fed_
    // stays set and delivery goes on after more input.
    if (count == room.size() && output_.ends_chain())
        was_fed_ = false;
    output_.advance(count);
}

}  // namespace machine
