/*
 * Follows a chain of links in guest memory and lends each link's memory to a block. A write to the
 * descriptor register loads the first link, advance() counts down its bytes, and finish_link()
 * returns it to the driver and either waits for an acknowledgement or goes on. While left_ counts
 * the whole link, rest_ covers only the stretch mapped now, which may end earlier at a region's
 * edge. A link that can't be read, isn't owned or has unmapped memory leaves the engine idle with
 * a cause raised.
 */
#include "machine/soc/image/udma.h"

#include <algorithm>
#include <cstring>

namespace machine {
namespace {

enum : std::uint32_t {
    reg_config = 0x00,
    reg_status = 0x04,
    reg_parameters = 0x08,
    reg_interrupt_enable = 0x0C,
    reg_interrupt_pending = 0x10,
    reg_interrupt_clear = 0x14,
    reg_interrupt_force = 0x18,
    reg_descriptor = 0x1C,
    reg_burst_address = 0x20,
    reg_burst_length = 0x24,
};

constexpr std::uint32_t config_enable = 1u << 0;
constexpr std::uint32_t status_busy = 1u << 0;
constexpr std::uint32_t status_buffers_empty = 1u << 2 | 1u << 4;
constexpr std::uint32_t parameters = 0x05;  // bursts of 16 beats on a bus of 64 bits
constexpr std::uint32_t burst_is_last = 1u << 8;

constexpr std::uint32_t cause_not_owned = 1u << 0;
constexpr std::uint32_t cause_done = 1u << 1;
constexpr std::uint32_t cause_out_of_range = 1u << 5;

constexpr std::uint32_t control_stop = 1u << 0;
constexpr std::uint32_t control_interrupt = 1u << 1;
constexpr std::uint32_t control_owned = 1u << 24;

// The first four words, up to the next link. The region fields of such a link stay 0.
constexpr std::uint32_t plain_link_size = 16;

}  // namespace

udma::udma(const char *name, std::uint32_t base, link_format format, interrupt_line interrupt,
           std::function<void()> on_buffer)
    : name_{name}, format_{format}, interrupt_{interrupt}, on_buffer_{std::move(on_buffer)}
{
    attach(base, size, *this);
}

std::uint32_t udma::read(std::uint32_t offset)
{
    switch (offset) {
    case reg_config:
        return config_;
    case reg_status:
        return is_busy() ? status_busy : status_buffers_empty;
    case reg_parameters:
        return parameters;
    case reg_interrupt_enable:
        return causes_enabled_;
    case reg_interrupt_pending:
        return causes_;
    case reg_descriptor:
        return link_address_;
    case reg_burst_address:
        return position_;
    case reg_burst_length:
        return link_.control & control_stop ? burst_is_last : 0;
    default:
        return 0;
    }
}

void udma::write(std::uint32_t offset, std::uint32_t value)
{
    switch (offset) {
    case reg_config:
        config_ = value;
        if (!(config_ & config_enable)) {
            phase_ = phase::idle;
            causes_ = 0;
        }
        break;
    case reg_interrupt_enable:
        causes_enabled_ = value;
        break;
    case reg_interrupt_clear:
        causes_ &= ~value;
        // Clearing other causes doesn't release the chain: the done bit itself must be gone.
        if (phase_ == phase::awaiting_acknowledge && !(causes_ & cause_done))
            go_on();
        break;
    case reg_interrupt_force:
        causes_ |= value;
        break;
    case reg_descriptor:
        // A refused chain is not loaded, and a chain at work carries on undisturbed.
        if (is_busy() || !(config_ & config_enable))
            report_misuse(name_, "given a chain while it is %s", is_busy() ? "busy" : "off");
        else
            load(value);
        break;
    }
    update_interrupt();
    // An acknowledgement may also have ended the chain, which the block may wait for.
    if (is_busy() || offset == reg_interrupt_clear)
        on_buffer_();
}

void udma::advance(std::size_t bytes)
{
    if (!has_buffer())
        return;
    rest_ = rest_.subspan(bytes);
    position_ += static_cast<std::uint32_t>(bytes);
    left_ -= static_cast<std::uint32_t>(bytes);
    // Tested before the region's end, so a link that exactly fills region 1 finishes without
    // mapping region 2.
    if (left_ == 0)
        finish_link();
    else if (rest_.empty())
        map(link_.second_start, left_);
}

void udma::finish_link()
{
    if (!has_buffer())
        return;
    // Ownership returns before the interrupt is raised, so the handler finds the link already
    // released.
    device_write(name_, link_address_, link_.control & ~control_owned, sizeof link_.control);
    bool interrupts = link_.control & control_interrupt;
    if (interrupts)
        raise(cause_done);
    // With the cause masked, no interrupt would prompt an acknowledgement, so the engine goes on
    // at once. Nor does it wait after the last link, which has no successor to hold back.
    if (interrupts && (causes_enabled_ & cause_done) && !(link_.control & control_stop))
        phase_ = phase::awaiting_acknowledge;
    else
        go_on();
}

void udma::load(std::uint32_t address)
{
    phase_ = phase::idle;
    link_address_ = address;
    link_ = {};
    std::span<std::byte> bytes =
        device_memory(name_, address, format_ == plain_links ? plain_link_size : sizeof link_);
    if (bytes.empty()) {
        raise(cause_out_of_range);
        return;
    }
    std::memcpy(&link_, bytes.data(), bytes.size());
    if (!(link_.control & control_owned)) {
        raise(cause_not_owned);
        return;
    }
    phase_ = phase::moving;
    left_ = link_.length;
    // The region's last byte is inclusive, hence the + 1. With address 0x1000, first_end 0x12FF
    // and length 0x500, 0x300 bytes are mapped here and advance() later maps the other 0x200 at
    // second_start.
    map(link_.address,
        format_ == plain_links ? left_ : std::min(left_, link_.first_end - link_.address + 1));
}

void udma::map(std::uint32_t address, std::uint32_t bytes)
{
    position_ = address;
    rest_ = bytes != 0 ? device_memory(name_, address, bytes) : std::span<std::byte>{};
    // A stretch must be available in full. Mapping 0 bytes passes this test, so an empty link
    // stays current until advance() or finish_link() is called.
    if (rest_.size() != bytes) {
        phase_ = phase::idle;
        raise(cause_out_of_range);
    }
}

void udma::go_on()
{
    if (link_.control & control_stop)
        phase_ = phase::idle;
    else
        load(link_.next);
}

void udma::raise(std::uint32_t causes)
{
    causes_ |= causes;
    update_interrupt();
}

void udma::update_interrupt()
{
    interrupt_.set(causes_ & causes_enabled_);
}

}  // namespace machine
