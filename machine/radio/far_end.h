// far_end.h: a radio at the other end of a byte stream: a real Linux, or another printer's air.
//
// It hears every channel. In both directions each frame is its length, its frequency in MHz (16
// bits each, least significant byte first) and the whole 802.11 frame.
#pragma once

#include <set>

#include "machine/radio/air.h"

namespace machine {

class far_end : public radio {
public:
    far_end(air &around, std::function<void(bytes message)> send);
    ~far_end() override;

    // Bytes have come from the stream. False when they aren't this protocol.
    [[nodiscard]] bool receive(frame_view arrived);

    unsigned channel() const override { return any_channel; }
    // The addresses that it has sent from lately.
    bool owns(const mac_address &address) const override { return senders_.contains(address); }
    void hear(const air_frame &heard) override;

private:
    void transmit(frame_view mpdu, unsigned channel);

    air &air_;
    std::function<void(bytes)> send_;
    bytes unread_;
    std::set<mac_address> senders_;
};

}  // namespace machine
