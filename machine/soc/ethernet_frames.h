// ethernet_frames.h: what the chip's hardware reads in a received frame.
#pragma once

#include <cstdint>

#include "machine/network/cable.h"

namespace machine {

constexpr std::size_t ethernet_address_size = 6;

constexpr std::uint16_t ethertype_ipv4 = 0x0800;
constexpr std::uint16_t ethertype_arp = 0x0806;
constexpr std::uint16_t ethertype_ipv6 = 0x86DD;

// A big-endian field; 0 where the bytes end before it does.
inline std::uint16_t field16(frame_view bytes, std::size_t offset)
{
    return offset + 2 <= bytes.size() ? bytes[offset] << 8 | bytes[offset + 1] : 0;
}

inline std::uint16_t ethertype_of(frame_view received)
{
    return field16(received, 2 * ethernet_address_size);
}

// These two need a whole header.
inline bool is_group_addressed(frame_view received)
{
    return received[0] & 1;
}
bool is_broadcast(frame_view received);

// The destination port of a UDP datagram over IPv4, else 0.
std::uint16_t udp4_destination_port(frame_view received);

// The receive checksum engine. It checks the IPv4 header, and TCP, UDP and ICMP over both IP
// versions. Fragments and other protocols pass as good. A header that is malformed or cut off is
// bad in either version.
enum class checksum_verdict { good, bad_header, bad_payload };
checksum_verdict verify_checksums(frame_view received);

}  // namespace machine
