#include "machine/soc/ethernet_phy.h"

#include <utility>

namespace machine {
namespace {

enum phy_register : unsigned {
    control = 0,
    status = 1,
    id_high = 2,
    id_low = 3,
    specific_status = 17,
    interrupt_enable = 18,
    interrupt_status = 19,
    specific_control2 = 28,
};

enum control_bit : std::uint16_t {
    full_duplex = 1 << 8,
    restart_negotiation = 1 << 9,
    power_down = 1 << 11,
    negotiate = 1 << 12,
    speed_100 = 1 << 13,
    mac_loopback = 1 << 14,
    reset = 1 << 15,
};

constexpr std::uint16_t status_abilities = 0x7809;  // 10 and 100, half and full, negotiation
constexpr std::uint16_t status_link = 1 << 2;
constexpr std::uint16_t status_negotiated = 1 << 5;

constexpr std::uint16_t specific_resolved = 1 << 11;
constexpr std::uint16_t specific_full_duplex = 1 << 13;
constexpr std::uint16_t specific_100_mbit = 1 << 14;

constexpr std::uint16_t interrupt_link_changed = 1 << 10;
constexpr std::uint16_t line_loopback = 1 << 4;

constexpr std::uint32_t identifier = 0x2D4C'8611;  // OUI 0x0B5321, model 0x21, revision 1

constexpr microseconds reset_time = 500us;
constexpr milliseconds training_time = 30ms;

}  // namespace

ethernet_phy::ethernet_phy(cable &wire, interrupt_line interrupt)
    : wire_{wire}, interrupt_{interrupt}, reset_ends_{[this] { registers_[control] &= ~reset; }}
{
    registers_[control] = negotiate | speed_100 | full_duplex;
    wire_.on_link_change([this] { retrain(); });
    // The far end may deliver while it is taking a frame, so the line loopback can't answer at
    // once.
    wire_.on_arrival([this] { cable_delivers_.after(0ns); });
}

std::uint16_t ethernet_phy::read(unsigned number)
{
    switch (number) {
    case status: {
        bool held = link_ && !link_was_lost_;
        link_was_lost_ = false;
        bool negotiated = link_ && registers_[control] & negotiate;
        return status_abilities | (held ? status_link : 0) | (negotiated ? status_negotiated : 0);
    }
    case id_high:
        return identifier >> 16;
    case id_low:
        return identifier & 0xFFFF;
    case specific_status:
        return (link_ ? specific_resolved : 0) | (is_100_mbit() ? specific_100_mbit : 0) |
               (is_full_duplex() ? specific_full_duplex : 0);
    case interrupt_status: {
        std::uint16_t events = std::exchange(registers_[interrupt_status], 0);
        update_interrupt();
        return events;
    }
    default:
        return registers_[number];
    }
}

void ethernet_phy::write(unsigned number, std::uint16_t value)
{
    if (number == control)
        write_control(value);
    else if (number != interrupt_status)
        registers_[number] = value;
    update_interrupt();
}

// A reset keeps the settings: it is how new ones take effect.
void ethernet_phy::write_control(std::uint16_t value)
{
    std::uint16_t changed = registers_[control] ^ value;
    registers_[control] = value & ~restart_negotiation;
    if (value & reset)
        reset_ends_.after(reset_time);
    if (value & (reset | restart_negotiation) || changed & (power_down | mac_loopback))
        retrain();
}

void ethernet_phy::retrain()
{
    set_link(false);
    looped_.clear();
    link_comes_.cancel();
    if (!(registers_[control] & power_down) && (wire_.has_link() || loops_to_mac()))
        link_comes_.after(training_time);
    cable_delivers_.after(0ns);
}

void ethernet_phy::set_link(bool up)
{
    if (up == link_)
        return;
    link_ = up;
    link_was_lost_ = link_was_lost_ || !up;
    registers_[interrupt_status] |= interrupt_link_changed;
    update_interrupt();
}

void ethernet_phy::update_interrupt()
{
    interrupt_.set(registers_[interrupt_status] & registers_[interrupt_enable]);
}

bool ethernet_phy::is_100_mbit() const
{
    return registers_[control] & (negotiate | speed_100);
}

bool ethernet_phy::is_full_duplex() const
{
    return registers_[control] & (negotiate | full_duplex);
}

bool ethernet_phy::loops_to_mac() const
{
    return registers_[control] & mac_loopback;
}

bool ethernet_phy::loops_to_line() const
{
    return registers_[specific_control2] & line_loopback;
}

void ethernet_phy::transmit(frame_view sent)
{
    if (!link_ || loops_to_line())
        return;
    if (!loops_to_mac()) {
        wire_.transmit(sent);
        return;
    }
    looped_.emplace_back(sent.begin(), sent.end());
    arrived_();
}

void ethernet_phy::receive_from_cable()
{
    if (link_ && !loops_to_mac() && !loops_to_line()) {
        arrived_();
        return;
    }
    while (wire_.waiting()) {
        frame arrived = wire_.take();
        if (link_ && loops_to_line())
            wire_.transmit(arrived);
    }
}

const frame *ethernet_phy::waiting() const
{
    if (!looped_.empty())
        return &looped_.front();
    return link_ && !loops_to_mac() && !loops_to_line() ? wire_.waiting() : nullptr;
}

frame ethernet_phy::take()
{
    if (looped_.empty())
        return wire_.take();
    frame oldest = std::move(looped_.front());
    looped_.pop_front();
    return oldest;
}

}  // namespace machine
