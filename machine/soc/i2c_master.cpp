#include "machine/soc/i2c_master.h"

#include <algorithm>

namespace machine {
namespace {

constexpr std::size_t fifo_depth = 8;
constexpr nanoseconds bus_clock = 5ns;
constexpr int bits_per_byte = 9;  // with the acknowledge bit

enum i2c_register : std::uint32_t {
    control = 0x00,
    target = 0x04,
    data_command = 0x10,
    clock_counts = 0x14,
    clock_counts_end = 0x24,
    interrupt_status = 0x2C,
    interrupt_mask = 0x30,
    raw_interrupt_status = 0x34,
    transmit_threshold = 0x3C,
    clear_interrupts = 0x40,
    clear_abort = 0x54,
    enable_register = 0x6C,
    status_register = 0x70,
    transmit_level = 0x74,
    receive_level = 0x78,
    abort_source = 0x80,
    dma_control = 0x88,
    enable_status = 0x9C,
    component_version = 0xF8,
};

// Bits of a command in the FIFO, above the byte to send.
constexpr std::uint32_t read_command = 0x100;
constexpr std::uint32_t stop_command = 0x200;

// Bits of the interrupt registers.
constexpr std::uint32_t transmit_empty = 1u << 4;
constexpr std::uint32_t aborted = 1u << 6;

// Bits of the abort source.
constexpr std::uint32_t address_refused = 1u << 0;
constexpr std::uint32_t data_refused = 1u << 3;

// Bits of the status register.
constexpr std::uint32_t status_active = 1u << 0;
constexpr std::uint32_t status_transmit_has_room = 1u << 1;
constexpr std::uint32_t status_transmit_is_empty = 1u << 2;
constexpr std::uint32_t status_received = 1u << 3;
constexpr std::uint32_t status_master_active = 1u << 5;

// Bits of the DMA control register.
constexpr std::uint32_t dma_receives = 1u << 0;
constexpr std::uint32_t dma_transmits = 1u << 1;

// The speed in the control register, two bits.
constexpr unsigned speed_shift = 1;
constexpr std::uint32_t standard_speed = 1;

}  // namespace

nanoseconds i2c_master::byte_time() const
{
    bool fast = (control_ >> speed_shift & 3) != standard_speed;
    const std::uint32_t *counts = clock_counts_ + (fast ? 2 : 0);
    return (counts[0] + counts[1]) * bits_per_byte * bus_clock;
}

void i2c_master::take_command(std::uint32_t command)
{
    if (!enabled_) {
        report_misuse("i2c", "a command was given to the disabled controller");
        return;
    }
    if (abort_source_)
        return;  // the FIFO stays empty until the firmware has seen the abort
    if (commands_.size() >= fifo_depth) {
        report_misuse("i2c", "a command was written to a full FIFO and is lost");
        return;
    }
    commands_.push_back(command);
    begin_next();
}

bool i2c_master::sends_address() const
{
    bool reading = current_ & read_command;
    return !talks_to_ || reading != reading_;
}

void i2c_master::begin_next()
{
    if (commands_.empty() || byte_done_.pending() || clock_held_)
        return;
    current_ = commands_.front();
    commands_.pop_front();
    byte_done_.after(byte_time() * (sends_address() ? 2 : 1));
}

// The byte has passed over the bus, after the address where one was due.
void i2c_master::carry_out()
{
    bool reading = current_ & read_command;
    if (sends_address() && !start(reading)) {
        abort(address_refused);
        return;
    }
    if (reading)
        received_.push_back(talks_to_->read());
    else if (!talks_to_->write(static_cast<std::uint8_t>(current_))) {
        abort(data_refused);
        return;
    }
    if (received_.size() > fifo_depth) {
        report_misuse("i2c", "a byte came while the FIFO was full and is lost");
        received_.pop_back();
    }
    if (version_ == version_1_15 ? current_ & stop_command : commands_.empty())
        stop();
    begin_next();
    update();
}

bool i2c_master::start(bool reading)
{
    unsigned address = target_ & 0x3FF;
    auto found = std::ranges::find_if(devices_, [&](auto *each) { return each->has(address); });
    if (found == devices_.end() && !missed_[address]) {
        missed_.set(address);
        report_misuse("i2c", "there is no device at address 0x%02x", address);
    }
    if (found == devices_.end() || !(*found)->start(address, reading))
        return false;
    talks_to_ = *found;
    reading_ = reading;
    return true;
}

void i2c_master::stop()
{
    if (talks_to_)
        talks_to_->stop();
    talks_to_ = nullptr;
}

void i2c_master::abort(std::uint32_t source)
{
    stop();
    commands_.clear();
    abort_source_ = source;
    update();
}

void i2c_master::enable(bool on)
{
    enabled_ = on;
    if (on)
        return;
    stop();
    byte_done_.cancel();
    commands_.clear();
    received_.clear();
}

std::uint32_t i2c_master::raw_interrupts() const
{
    return (enabled_ && commands_.size() <= transmit_threshold_ ? transmit_empty : 0) |
           (abort_source_ ? aborted : 0);
}

std::uint32_t i2c_master::status() const
{
    bool active = talks_to_ || byte_done_.pending() || !commands_.empty();
    return (commands_.size() < fifo_depth ? status_transmit_has_room : 0) |
           (commands_.empty() ? status_transmit_is_empty : 0) |
           (received_.empty() ? 0 : status_received) |
           (active ? status_active | status_master_active : 0);
}

std::uint32_t i2c_master::take_received()
{
    if (received_.empty())
        return 0;
    std::uint8_t byte = received_.front();
    received_.pop_front();
    return byte;
}

void i2c_master::update() const
{
    interrupt_.set((raw_interrupts() & interrupt_mask_) != 0);
    receive_dma_.set(dma_control_ & dma_receives ? received_.size() : 0);
    transmit_dma_.set(enabled_ && (dma_control_ & dma_transmits) ? fifo_depth - commands_.size()
                                                                 : 0);
}

std::uint32_t i2c_master::read(std::uint32_t offset)
{
    if (offset >= clock_counts && offset < clock_counts_end)
        return clock_counts_[(offset - clock_counts) / 4];
    switch (offset) {
    case control:
        return control_;
    case target:
        return target_;
    case data_command: {
        std::uint32_t byte = take_received();
        update();
        return byte;
    }
    case interrupt_status:
        return raw_interrupts() & interrupt_mask_;
    case interrupt_mask:
        return interrupt_mask_;
    case raw_interrupt_status:
        return raw_interrupts();
    case clear_interrupts:
    case clear_abort:
        abort_source_ = 0;
        update();
        return 0;
    case enable_register:
    case enable_status:
        return enabled_;
    case status_register:
        return status();
    case transmit_level:
        return static_cast<std::uint32_t>(commands_.size());
    case receive_level:
        return static_cast<std::uint32_t>(received_.size());
    case abort_source:
        return abort_source_;
    case dma_control:
        return dma_control_;
    case component_version:
        return version_;
    default:
        return 0;
    }
}

void i2c_master::write(std::uint32_t offset, std::uint32_t value)
{
    if (offset >= clock_counts && offset < clock_counts_end)
        clock_counts_[(offset - clock_counts) / 4] = value & 0xFFFF;
    switch (offset) {
    case control:
        control_ = value;
        break;
    case target:
        target_ = value;
        break;
    case data_command:
        take_command(value);
        break;
    case interrupt_mask:
        interrupt_mask_ = value;
        break;
    case transmit_threshold:
        transmit_threshold_ = value;
        break;
    case enable_register:
        enable(value & 1);
        break;
    case dma_control:
        dma_control_ = value;
        break;
    }
    update();
}

}  // namespace machine
