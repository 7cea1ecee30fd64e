// ethernet_frames.h: what the chip's hardware reads in a received frame.
#pragma once

#include <cstdint>

#include "machine/network/cable.h"

namespace machine {

// The destination port of a UDP datagram over IPv4, else 0.
std::uint16_t udp4_destination_port(frame_view received);

// The receive checksum engine. It checks the IPv4 header, and TCP, UDP and ICMP over both IP
// versions. Fragments and other protocols pass as good. A header that is malformed or cut off is
// bad in either version.
enum class checksum_verdict { good, bad_header, bad_payload };
checksum_verdict verify_checksums(frame_view received);

}  // namespace machine
