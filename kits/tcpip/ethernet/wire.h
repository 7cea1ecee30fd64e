// wire.h: frames as they come from the wire, and those that the kit builds without lwIP.
#pragma once

#include <algorithm>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "kits/tcpip/diagnostics.h"

namespace tcpip {

constexpr std::size_t longest_frame = 1514;
constexpr tm_mac_addr broadcast_mac = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// Gives a received frame to lwIP, to the kit's DHCP clients, or to the DHCP server's socket.
// Returns false when it is dropped.
bool take_frame(tm_interface &interface, byte_span received);
// Counts a frame, or an error when it is malformed.
void count_frame(tm_traffic &traffic, byte_span counted);

// An ARP request from `sender`, which is 0 in a probe.
void send_arp_request(tm_interface &interface, std::uint32_t sender, std::uint32_t target);
// A UDP datagram over IPv4 that needs no address, route or ARP entry.
void send_udp_frame(tm_interface &interface, const tm_mac_addr &next_hop, const tm_sockaddr &from,
                    const tm_sockaddr &to, byte_span payload);

// Addresses keep their byte order in memory.
template <typename Address>
Address read_address(byte_reader &in)
{
    std::array<std::uint8_t, sizeof(Address)> bytes{};
    std::ranges::copy(in.bytes(bytes.size()), bytes.begin());
    return std::bit_cast<Address>(bytes);
}

template <typename Address>
void write_address(byte_writer &out, const Address &address)
{
    out.bytes(std::bit_cast<std::array<std::uint8_t, sizeof address>>(address));
}

}  // namespace tcpip
