// low_power_receiver.h: how the low-power processor screens Ethernet frames while the core sleeps.
//
// The driver points the MAC at a ring in on-chip memory, and leaves the printer's IPv4 address
// behind it. A frame that is kept goes into that ring, and the MAC's interrupt wakes the core.
#pragma once

#include <cstdint>

#include "machine/network/cable.h"

namespace machine {

constexpr std::uint32_t low_power_ring = 0xFF20B000;

// For a frame that the MAC's address filter has passed. Keeps unicasts, joined groups, and those
// broadcasts that concern the printer: ARP for its address, NetBIOS name queries, DHCP replies.
bool low_power_receiver_keeps(frame_view received);
// Counts a frame in on-chip memory. The MAC calls it once it has taken the frame off the cable.
void low_power_receiver_count(bool kept);

}  // namespace machine
