// ethernet_phy.h: the chip's 10/100 Ethernet PHY, between the MAC and the cable.
//
// It has the registers of IEEE 802.3 clause 22 and a few of its maker's. The far end accepts any
// speed and duplex. Negotiation takes 30 ms, where a real one takes seconds.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <functional>

#include "machine/core/clock.h"
#include "machine/network/cable.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class ethernet_phy {
public:
    static constexpr unsigned mdio_address = 0;
    static constexpr unsigned register_count = 32;

    ethernet_phy(cable &wire, interrupt_line interrupt);

    // --- management
    std::uint16_t read(unsigned number);
    void write(unsigned number, std::uint16_t value);

    // --- frames, as in cable.h
    bool has_link() const { return link_; }
    bool is_100_mbit() const;
    void transmit(frame_view sent);
    void on_arrival(std::function<void()> action) { arrived_ = std::move(action); }
    const frame *waiting() const;
    frame take();

private:
    void write_control(std::uint16_t value);
    void retrain();
    void set_link(bool up);
    void update_interrupt();
    void receive_from_cable();
    bool loops_to_mac() const;
    bool loops_to_line() const;
    bool is_full_duplex() const;

    cable &wire_;
    interrupt_line interrupt_;
    std::array<std::uint16_t, register_count> registers_{};
    bool link_ = false;
    bool link_was_lost_ = true;  // since the status was last read
    std::deque<frame> looped_;   // back to the MAC, in its loopback
    std::function<void()> arrived_ = [] {};
    event reset_ends_;
    event link_comes_{[this] { set_link(true); }};
    event cable_delivers_{[this] { receive_from_cable(); }};
};

}  // namespace machine
