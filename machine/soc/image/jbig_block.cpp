/*
 * Runs a JBIG coder between two DMA engines, in slices of simulated time. A rising start bit makes
 * start() build a coder from the registers. Each slice first empties produced_ into the output
 * buffer, and only then lets the coder go on. A slice that has to wait schedules nothing, and the
 * engines' callbacks wake the block again. A run ends in stop_with(), which drops the coder and
 * raises the core's interrupt through set_status().
 */
#include "machine/soc/image/jbig_block.h"
#include "machine/soc/image/block_parts.h"

#include <algorithm>

namespace machine {
namespace {

constexpr nanoseconds slice_time = 20us;

enum : std::uint32_t {
    reg_config = 0x00,
    reg_status = 0x04,
    reg_width = 0x08,
    reg_height = 0x0C,
    reg_control = 0x10,
    reg_stripe_rows = 0x24,
};

constexpr std::uint32_t config_decode = 1u << 10;
constexpr std::uint32_t config_encode = 1u << 11;
constexpr std::uint32_t config_typical_prediction = 1u << 13;
constexpr std::uint32_t config_three_lines = 1u << 14;

constexpr std::uint32_t status_decoded = 1u << 3;
constexpr std::uint32_t status_encoded = 1u << 4;
constexpr std::uint32_t status_interrupt = 1u << 15;
constexpr std::uint32_t status_bad_parameters = 1u << 16;
constexpr std::uint32_t status_bad_data = 1u << 17;
constexpr std::uint32_t status_truncated = 1u << 18;

constexpr std::uint32_t control_start = 1u << 0;
constexpr std::uint32_t control_reset = 1u << 15;

}  // namespace

jbig_block::jbig_block(std::uint32_t base, kind abilities, interrupt_line core,
                       interrupt_line input, interrupt_line output)
    : kind_{abilities}, interrupt_{core},
      input_{"JBIG input", raster_dma::input, input, [this] { schedule(); }},
      output_{"JBIG output", raster_dma::output, output, [this] { schedule(); }}
{
    attach(base, register_page, *this);
    attach(base + register_page, register_page, input_);
    attach(base + 2 * register_page, register_page, output_);
}

std::uint32_t jbig_block::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_config:
        return config_;
    case reg_status:
        return status_;
    case reg_width:
        return width_;
    case reg_height:
        return height_;
    case reg_control:
        return control_;
    case reg_stripe_rows:
        return stripe_rows_;
    default:
        return 0;
    }
}

void jbig_block::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case reg_config:
        config_ = value;
        break;
    case reg_status:
        set_status(status_ & value);  // zeros clear their bits
        break;
    case reg_width:
        width_ = value;
        break;
    case reg_height:
        height_ = value;
        break;
    case reg_control:
        set_control(value);
        break;
    case reg_stripe_rows:
        stripe_rows_ = value;
        break;
    }
}

void jbig_block::set_control(std::uint32_t value)
{
    // Only a change from 0 to 1 starts the core, so writing the same value again does nothing.
    // With the reset bit also set, the reset wins and nothing starts.
    bool starts = value & ~control_ & control_start;
    control_ = value;
    if (value & control_reset) {
        coder_.reset();
        produced_.clear();
        image_done_ = false;
        set_status(0);
    } else if (starts) {
        start();
    }
}

void jbig_block::start()
{
    jbig_image image{.width = width_,
                     .height = height_,
                     .stripe_rows = stripe_rows_,
                     .two_line_template = !(config_ & config_three_lines),
                     .typical_prediction = (config_ & config_typical_prediction) != 0,
                     .output_row_bytes = output_.line_bytes()};
    // Decoding wins when both mode bits are set. For an impossible image the coder is null, which
    // ends in status bit 16.
    if (config_ & config_decode)
        coder_ = make_jbig_decoder(image);
    else if ((config_ & config_encode) && kind_ == codec)
        coder_ = make_jbig_encoder(image);

    if (coder_)
        schedule();
    else
        stop_with(status_bad_parameters);
}

void jbig_block::schedule()
{
    if (!slice_.pending())
        slice_.after(slice_time);
}

// One slice. When it has to wait for a DMA engine, that engine schedules the next.
void jbig_block::work()
{
    // code() sees the final state only once drain() has emptied produced_, so the core can't
    // report an image whose last bytes still wait.
    if (coder_ && drain())
        code();
    // Buffers behind the end of the image are released unread, until a reset clears the flag.
    if (image_done_)
        input_.advance(input_.buffer().size());
}

void jbig_block::code()
{
    using enum jbig_coder::state;
    jbig_coder::state state = coder_->current_state();
    // A working coder runs even without input, as a decoder may have rows left in data that it
    // already took.
    if (state == working || (state == needs_input && input_.has_buffer())) {
        input_.advance(coder_->run(input_.buffer(), produced_));
        schedule();
    } else if (state == complete) {
        output_.end_short();
        image_done_ = true;
        stop_with(config_ & config_decode ? status_decoded : status_encoded);
    } else if (state == failed) {
        stop_with(status_bad_data);
    } else if (input_.has_finished_image()) {
        // Here the coder wants input, no buffer is left and the engine has seen the image's end.
        // Without that end, the block just waits.
        stop_with(status_truncated);
    }
}

// Moves what was produced to the output buffer. Returns true when nothing is left.
bool jbig_block::drain()
{
    // With 10000 bytes waiting and room for 4096, 5904 stay behind and the result is false, which
    // holds the coder back.
    std::span<std::byte> room = output_.buffer();
    std::size_t count = std::min(room.size(), produced_.size());
    std::copy_n(produced_.begin(), count, room.begin());
    produced_.erase(produced_.begin(), produced_.begin() + static_cast<std::ptrdiff_t>(count));
    output_.advance(count);
    return produced_.empty();
}

void jbig_block::stop_with(std::uint32_t status)
{
    coder_.reset();
    set_status(status_ | status | status_interrupt);
}

// Nothing else changes status_, so the line follows bit 15. From 0x8008, a register write of
// 0x7FFF leaves 0x0008 and lowers the line.
void jbig_block::set_status(std::uint32_t status)
{
    status_ = status;
    interrupt_.set(status_ & status_interrupt);
}

}  // namespace machine
