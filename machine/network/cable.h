// cable.h: what lies between a network port of the board and the network at its far end.
//
// The cable carries Ethernet frames without their checksum. It takes no time: the port's model
// spends the wire time. Frames for the port wait in the cable until the port takes them, as in a
// switch with flow control. All of this runs on the core's host thread.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <span>
#include <vector>

namespace machine {

using frame = std::vector<std::uint8_t>;
using frame_view = std::span<const std::uint8_t>;

constexpr std::size_t ethernet_header_size = 14;  // two addresses and the type

class cable {
public:
    using frame_handler = std::function<void(frame_view)>;

    // --- the port's end

    // Whether the cable is plugged in and has a network at its far end.
    bool has_link() const { return plugged_ && far_end_; }
    void on_link_change(std::function<void()> action) { link_changed_ = std::move(action); }

    // The port has sent a frame. Without a link it is lost.
    void transmit(frame_view sent);

    // Called when a frame has joined those that wait, possibly within transmit().
    void on_arrival(std::function<void()> action) { arrived_ = std::move(action); }
    // The oldest waiting frame, or null. It has 60 bytes at least, and may be too long.
    const frame *waiting() const { return waiting_.empty() ? nullptr : &waiting_.front(); }
    // Removes that frame. A port that is switched off takes its frames too, and drops them.
    frame take();

    // --- the far end

    // `network` gets what the port transmits. A null one ends the link.
    void connect(frame_handler network);
    // Sends a frame to the port. It is lost without a link, or when thousands are waiting.
    void deliver(frame_view arriving);

    // --- the operator

    void plug() { set_plugged(true); }
    // The waiting frames are lost.
    void unplug() { set_plugged(false); }

    // `observer` sees every frame, in both directions, as it passes the port.
    void observe(frame_handler observer) { observers_.push_back(std::move(observer)); }

private:
    void set_plugged(bool plugged);
    void show(frame_view passing) const;

    bool plugged_ = true;
    frame_handler far_end_;
    std::deque<frame> waiting_;
    std::function<void()> link_changed_ = [] {};
    std::function<void()> arrived_ = [] {};
    std::vector<frame_handler> observers_;
};

}  // namespace machine
