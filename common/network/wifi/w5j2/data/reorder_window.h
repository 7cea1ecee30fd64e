// reorder_window.h: puts the frames of a block acknowledgement session back into their order.
//
// The window holds frames until those before them have come, or have been given up.
#pragma once

#include <deque>
#include <vector>

#include "common/network/wifi/w5j2/commands/core.h"

// Sequence numbers have 12 bits, and begin anew after the last one.
constexpr std::uint16_t wlan_sequence_mask = 0x0FFF;
constexpr unsigned wlan_half_of_sequence = 0x0800;
// How many numbers after `from` it is to `to`. When that is more than half of them, `to` is the
// older one.
constexpr unsigned wlan_sequence_distance(unsigned from, unsigned to)
{
    return (to - from) & wlan_sequence_mask;
}

class wlan_reorder_window {
public:
    // The functions append frames here that nobody has to wait for any longer, the oldest first.
    using frames = std::vector<dlan_buffer>;

    wlan_reorder_window(std::uint16_t start, std::uint16_t size) : start_{start}, slots_(size) {}

    // Moves on when the frame lies after the window. Returns false, and leaves the frame alone,
    // when it is too old or already there.
    bool put(std::uint16_t sequence, dlan_buffer &frame, frames &due);
    // Counts a frame as delivered that the module has taken for itself.
    void skip(std::uint16_t sequence, frames &due);
    // Gives up what is missing before this number.
    void move_to(std::uint16_t sequence, frames &due);
    // Gives up what is missing before the last frame.
    void give_up_missing(frames &due);

    std::uint16_t start() const { return start_; }  // the first number that hasn't come
    std::size_t size() const { return slots_.size(); }
    bool is_empty() const;

private:
    struct slot {
        dlan_buffer frame;      // null for one that was skipped
        bool is_taken = false;  // the frame has come
    };

    // The free slot of this number, after the window has moved there. Null when there is none.
    slot *move_to_slot(std::uint16_t sequence, frames &due);
    void release_first(frames &due);
    void advance(std::size_t count, frames &due);

    std::uint16_t start_;
    std::deque<slot> slots_;
};
