// capture.h: records frames in the pcap format, for Wireshark or tcpdump.
//
//     board.ethernet().observe(capture(link_type::ethernet, write));
#pragma once

#include "machine/core/clock.h"
#include "machine/network/cable.h"

namespace machine {

// A file holds frames of one kind, whose number stands in its header.
enum class link_type : std::uint32_t { ethernet = 1, wifi = 105 };

// Returns the observer that takes the frames. `write` gets the file's header at once, unless the
// capture `continues` an earlier file, and then each frame's record. A frame's time is the board's
// plus `power_on`, which counts from 1970.
cable::frame_handler capture(link_type link, cable::frame_handler write, nanoseconds power_on = {},
                             bool continues = false);

}  // namespace machine
