/*
 * Trades frames with the selected device, one at a time, between a transmit and a receive FIFO. A
 * write to the data register queues a frame, begin_next() sets a timer for as long as its bits
 * take, and exchange() then swaps it for the device's answer and begins the next. Whatever changes
 * the FIFOs or registers ends in update(), which works out the interrupt and the DMA requests from
 * the present state.
 */
#include "machine/soc/spi_master.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace machine {
namespace {

constexpr std::size_t fifo_depth = 8;
constexpr nanoseconds bus_clock = 5ns;

enum spi_register : std::uint32_t {
    control = 0x00,
    enable_register = 0x08,
    slave_select = 0x10,
    baud_divisor = 0x14,
    transmit_threshold = 0x18,
    transmit_level = 0x20,
    receive_level = 0x24,
    status_register = 0x28,
    interrupt_mask = 0x2C,
    interrupt_status = 0x30,
    raw_interrupt_status = 0x34,
    clear_overflow = 0x38,
    clear_interrupts = 0x48,
    dma_control = 0x4C,
    data = 0x60,
};

// Fields of the control register.
constexpr std::uint32_t frame_size = 0xF;  // in bits, less one
constexpr std::uint32_t loopback = 1u << 11;

// Bits of the interrupt registers.
constexpr std::uint32_t transmit_empty = 1u << 0;
constexpr std::uint32_t transmit_overflow = 1u << 1;

// Bits of the status register.
constexpr std::uint32_t status_busy = 1u << 0;
constexpr std::uint32_t status_transmit_has_room = 1u << 1;
constexpr std::uint32_t status_transmit_is_empty = 1u << 2;
constexpr std::uint32_t status_received = 1u << 3;

// Bits of the DMA control register.
constexpr std::uint32_t dma_receives = 1u << 0;
constexpr std::uint32_t dma_transmits = 1u << 1;

unsigned bits_per_frame(std::uint32_t control_value)
{
    return (control_value & frame_size) + 1;
}

}  // namespace

void spi_master::select(std::uint32_t slaves)
{
    slaves_ = slaves;
    // Writing the same value again also deselects the device and selects it anew, which ends one
    // transfer and begins another.
    if (selected_)
        selected_->deselect();
    // The lowest set bit picks the device: 0x4 gives number 2. Zero needs its own case, because
    // countr_zero() gives 32 for it and the remainder would pick device 0.
    selected_ = slaves ? devices_[std::countr_zero(slaves) % devices_.size()] : nullptr;
    if (selected_)
        selected_->select();
    // Frames queued while no slave was selected have waited for this.
    begin_next();
}

void spi_master::enable(bool on)
{
    enabled_ = on;
    if (on)
        return;
    // The event has to go along with the queue, or exchange() would take the front of an empty
    // one.
    exchanged_.cancel();
    sending_.clear();
    received_.clear();
    overflowed_ = false;
}

void spi_master::transmit(std::uint32_t frame)
{
    // The frame under way stays in the queue until exchange() removes it, so it counts among the
    // eight.
    if (sending_.size() >= fifo_depth) {
        overflowed_ = true;
        report_misuse("spi", "a frame was written to a full FIFO and is lost");
        return;
    }
    sending_.push_back(static_cast<std::uint16_t>(frame));
    begin_next();
}

void spi_master::begin_next()
{
    // One frame is under way at a time; exchange() calls this again for the next. With 8 bits and
    // a divisor of 10, a frame takes 8 x 10 x 5 ns = 400 ns. Divisors 0 and 1 count as 2, so the
    // time is never zero.
    if (enabled_ && slaves_ && !sending_.empty() && !exchanged_.pending())
        exchanged_.after(bits_per_frame(control_) * std::max(divisor_, 2u) * bus_clock);
}

std::uint16_t spi_master::ask_device(std::uint16_t frame)
{
    if (selected_)
        return selected_->exchange(frame);
    // The flag is never cleared, so a missing device is reported once and not for each frame. The
    // silence that is returned still fills the receive FIFO, and the firmware gets as many frames
    // as it sent.
    if (!missing_device_reported_)
        report_misuse("spi", "there is no device at slave select 0x%x", slaves_);
    missing_device_reported_ = true;
    return spi_silence;
}

void spi_master::exchange()
{
    // Frames of 8 bits give 0xFF, frames of 16 bits 0xFFFF. The mask applies to both directions.
    std::uint32_t frame_mask = (1u << bits_per_frame(control_)) - 1;
    auto frame = static_cast<std::uint16_t>(sending_.front() & frame_mask);
    sending_.pop_front();
    std::uint16_t answer = control_ & loopback ? frame : ask_device(frame);
    if (received_.size() < fifo_depth)
        received_.push_back(answer & frame_mask);
    else
        report_misuse("spi", "a frame came while the FIFO was full and is lost");
    begin_next();
    update();
}

std::uint32_t spi_master::take_received()
{
    if (received_.empty())
        return 0;
    std::uint16_t frame = received_.front();
    received_.pop_front();
    return frame;
}

std::uint32_t spi_master::raw_interrupts() const
{
    if (!enabled_)
        return 0;
    // This bit follows the level of the queue: with a threshold of 2 it is set at 0, 1 or 2 frames
    // and goes away when a third is queued. Of the two, just the overflow is remembered until it
    // is cleared.
    return (sending_.size() <= transmit_threshold_ ? transmit_empty : 0) |
           (overflowed_ ? transmit_overflow : 0);
}

std::uint32_t spi_master::status() const
{
    return (exchanged_.pending() ? status_busy : 0) |
           (sending_.size() < fifo_depth ? status_transmit_has_room : 0) |
           (sending_.empty() ? status_transmit_is_empty : 0) |
           (received_.empty() ? 0 : status_received);
}

void spi_master::update() const
{
    interrupt_.set((raw_interrupts() & interrupt_mask_) != 0);
    // Both requests carry a number of frames. With three queued and two received, the transmit
    // side asks for 8 - 5 = 3. The two FIFOs together can hold more than eight, and without the
    // inner minimum the unsigned difference would wrap around.
    receive_dma_.set(dma_control_ & dma_receives ? received_.size() : 0);
    // No more than the receive FIFO has room for may be under way.
    transmit_dma_.set(enabled_ && (dma_control_ & dma_transmits)
                          ? fifo_depth - std::min(fifo_depth, sending_.size() + received_.size())
                          : 0);
}

std::uint32_t spi_master::read(std::uint32_t offset)
{
    switch (offset) {
    case control:
        return control_;
    case enable_register:
        return enabled_;
    case slave_select:
        return slaves_;
    case baud_divisor:
        return divisor_;
    case transmit_threshold:
        return transmit_threshold_;
    case transmit_level:
        return static_cast<std::uint32_t>(sending_.size());
    case receive_level:
        return static_cast<std::uint32_t>(received_.size());
    case status_register:
        return status();
    case interrupt_mask:
        return interrupt_mask_;
    case interrupt_status:
        return raw_interrupts() & interrupt_mask_;
    case raw_interrupt_status:
        return raw_interrupts();
    case clear_overflow:
    case clear_interrupts: {
        // The read itself clears the overflow, and its value tells whether there was one.
        bool had_overflowed = std::exchange(overflowed_, false);
        update();
        return had_overflowed;
    }
    case dma_control:
        return dma_control_;
    case data: {
        std::uint32_t frame = take_received();
        update();
        return frame;
    }
    default:
        return 0;
    }
}

void spi_master::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case control:
        control_ = value;
        break;
    case enable_register:
        enable(value & 1);
        break;
    case slave_select:
        select(value);
        break;
    case baud_divisor:
        divisor_ = value;
        break;
    case transmit_threshold:
        transmit_threshold_ = value;
        break;
    case interrupt_mask:
        interrupt_mask_ = value;
        break;
    case dma_control:
        dma_control_ = value;
        break;
    case data:
        transmit(value);
        break;
    }
    update();
}

}  // namespace machine
