// capture.h: records a cable's frames in the pcap format, for Wireshark or tcpdump.
#pragma once

#include "machine/core/clock.h"
#include "machine/network/cable.h"

namespace machine {

// `write` gets the file's header, unless the capture `continues` one, and then each frame's record.
// A frame's time is the board's plus `power_on`, which counts from 1970.
void capture(cable &watched, cable::frame_handler write, nanoseconds power_on = {},
             bool continues = false);

}  // namespace machine
