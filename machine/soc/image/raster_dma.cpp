/*
 * Steps through a chain of descriptors in guest memory and lends their buffers to a block one at a
 * time. A write to the first descriptor register loads a descriptor, the block uses up its buffer
 * through advance() or end_short(), and finish() then gives the descriptor back and waits, stops
 * or loads the next, depending on the kind of chain. The phase and the enable bit together decide
 * whether there is a buffer. The engine must be enabled before it is given a chain, because
 * enabling it resets the phase.
 */
#include "machine/soc/image/raster_dma.h"

#include <algorithm>
#include <cstring>

namespace machine {
namespace {

enum : std::uint32_t {
    reg_config = 0x00,
    reg_status = 0x04,
    reg_line_bytes = 0x08,
    reg_interrupt_enable = 0x0C,
    reg_interrupt_status = 0x10,
    reg_interrupt_acknowledge = 0x14,
    reg_first_descriptor = 0x1C,
    reg_current_descriptor = 0x20,
    reg_transfer_length = 0x24,
    reg_transfer_address = 0x28,
    reg_input_reset = 0x30,
    reg_output_reset = 0x34,
};

constexpr unsigned config_width_shift = 8;
constexpr std::uint32_t config_enable = 1u << 16;
constexpr std::uint32_t status_busy = 1u << 0;
constexpr std::uint32_t status_idle = 0x56;  // the whole status of an idle engine

constexpr std::uint32_t cause_not_owned = 1u << 0;
constexpr std::uint32_t cause_done = 1u << 1;
constexpr std::uint32_t cause_ended_short = 1u << 7;
constexpr std::uint32_t cause_stopped = 1u << 8;

constexpr std::uint32_t control_last = 1u << 0;
constexpr std::uint32_t control_interrupt = 1u << 1;
constexpr std::uint32_t control_end_of_image = 1u << 7;
constexpr std::uint32_t control_owned = 1u << 16;

}  // namespace

raster_dma::raster_dma(const char *name, direction way, interrupt_line interrupt,
                       std::function<void()> on_buffer, chain kind)
    : name_{name}, direction_{way}, chain_{kind}, interrupt_{interrupt},
      on_buffer_{std::move(on_buffer)}
{
}

std::uint32_t raster_dma::read(std::uint32_t offset)
{
    auto left = static_cast<std::uint32_t>(rest_.size());
    switch (offset) {
    case reg_config:
        return config_;
    case reg_status:
        return has_buffer() ? status_busy : status_idle;
    case reg_line_bytes:
        return line_bytes_;
    case reg_interrupt_enable:
        return causes_enabled_;
    case reg_interrupt_status:
        return causes_;
    case reg_current_descriptor:
        return descriptor_address_;
    case reg_transfer_length:
        return left;
    case reg_transfer_address:
        // The address of the next byte to move: a buffer of 0x100 bytes at 0x1000 with 0x40 left
        // gives 0x10C0.
        return current_.address + current_.length - left;
    default:
        return 0;
    }
}

void raster_dma::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case reg_config:
        // True only when the bit goes from 0 to 1. Writing the register again with the bit still
        // set keeps the chain.
        if (value & ~config_ & config_enable)
            phase_ = phase::idle;
        config_ = value;
        break;
    case reg_line_bytes:
        line_bytes_ = value;
        break;
    case reg_interrupt_enable:
        causes_enabled_ = value;
        break;
    case reg_interrupt_acknowledge:
        acknowledge(value);
        break;
    case reg_first_descriptor:
        if (phase_ != phase::idle && phase_ != phase::stopped)
            report_misuse(name_, "given a chain while it works on another");
        load(value);
        break;
    case reg_input_reset:
    case reg_output_reset:
        if ((value & 1) && offset == (direction_ == input ? reg_input_reset : reg_output_reset))
            reset();
        break;
    }
    update_interrupt();
    look_again();
    // Any register write that leaves a buffer gets here, not just one that loads a descriptor, so
    // the callback must cope with repeated calls for the same buffer.
    if (has_buffer())
        on_buffer_();
}

bool raster_dma::is_enabled() const
{
    return config_ & config_enable;
}

bool raster_dma::has_buffer() const
{
    return phase_ == phase::moving && is_enabled();
}

bool raster_dma::ends_image() const
{
    return current_.control & control_end_of_image;
}

bool raster_dma::ends_chain() const
{
    return current_.control & control_last;
}

// Pixels wider than a byte pass as bytes.
unsigned raster_dma::bits_per_pixel() const
{
    // A width field of 2 gives 1 << 2 = 4 bits, and fields 3 to 7 all give 8.
    return 1u << std::min(config_ >> config_width_shift & 7, 3u);
}

void raster_dma::advance(std::size_t bytes)
{
    // `bytes` must not exceed what buffer() returned, since subspan() doesn't check it.
    rest_ = rest_.subspan(bytes);
    if (has_buffer() && rest_.empty())
        finish(cause_done);
}

void raster_dma::end_short()
{
    // A buffer of which nothing was used is kept, and the next image starts in it.
    if (has_buffer() && rest_.size() < current_.length)
        finish(cause_ended_short);
}

void raster_dma::load(std::uint32_t address)
{
    // Idle first, so that each early return below leaves the engine without a buffer.
    phase_ = phase::idle;
    descriptor_address_ = address;
    std::span<std::byte> bytes = device_memory(name_, address, sizeof current_);
    if (bytes.empty())
        return;
    std::memcpy(&current_, bytes.data(), sizeof current_);
    if (chain_ != chain::endless && !(current_.control & control_owned)) {
        raise(cause_not_owned);
        return;
    }
    // A descriptor of length 0 becomes current with an empty buffer. It is finished by the next
    // advance(), even one of 0 bytes.
    rest_ = current_.length != 0 ? device_memory(name_, current_.address, current_.length)
                                 : std::span<std::byte>{};
    phase_ = phase::moving;
}

// The driver may have changed it since the descriptor was loaded.
std::uint32_t raster_dma::read_control() const
{
    // A control word that can't be read counts as the end of the chain.
    return device_read(name_, descriptor_address_, sizeof current_.control).value_or(control_last);
}

void raster_dma::look_again()
{
    // Only the control word is read afresh. The next address is the one loaded with the
    // descriptor, so the driver must have set it by then.
    if (phase_ == phase::stopped && is_enabled() && !(read_control() & control_last))
        load(current_.next);
}

void raster_dma::finish(std::uint32_t cause)
{
    if (chain_ == chain::endless)
        return load(current_.next);
    // Without this, the write below would put back the old control word and undo what the driver
    // changed in it, such as a cleared end-of-chain bit.
    if (chain_ == chain::growing)
        current_.control = read_control();
    has_finished_image_ |= ends_image();
    device_write(name_, descriptor_address_, current_.control & ~control_owned,
                 sizeof current_.control);
    if (chain_ == chain::acknowledged) {
        phase_ = phase::awaiting_acknowledge;
        return raise(cause);
    }
    // Kept in a variable because load() replaces current_. The descriptor is written back before
    // that for the same reason.
    bool interrupts = current_.control & control_interrupt;
    if (ends_chain())
        phase_ = phase::stopped;
    else
        load(current_.next);
    if (interrupts)
        raise(cause);
}

void raster_dma::acknowledge(std::uint32_t causes)
{
    causes_ &= ~causes;
    // Both causes of a finished descriptor must be clear before the chain goes on. Acknowledging
    // only another cause leaves the engine waiting.
    if (phase_ != phase::awaiting_acknowledge || (causes_ & (cause_done | cause_ended_short)))
        return;
    if (ends_chain())
        phase_ = phase::idle;
    else
        load(current_.next);
}

void raster_dma::reset()
{
    // The configuration, the enabled causes and the pending causes outlast a reset.
    phase_ = phase::idle;
    rest_ = {};
    has_finished_image_ = false;
    if (direction_ == output)
        raise(cause_stopped);  // which the driver waits for
}

void raster_dma::raise(std::uint32_t causes)
{
    causes_ |= causes;
    update_interrupt();
}

void raster_dma::update_interrupt()
{
    interrupt_.set(causes_ & causes_enabled_);
}

}  // namespace machine
