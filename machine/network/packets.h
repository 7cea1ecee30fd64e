// packets.h: reads and writes the frames that the networks at the cable's far end deal with.
#pragma once

#include <array>
#include <optional>

#include "machine/network/cable.h"

class byte_reader;

namespace machine {

using bytes = std::vector<std::uint8_t>;
using mac_address = std::array<std::uint8_t, 6>;
using ip_address = bytes;  // 4 or 16 of them

constexpr std::size_t mac_size = sizeof(mac_address);
constexpr mac_address broadcast_mac = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

// Types of Ethernet frames.
constexpr std::uint16_t type_ipv4 = 0x0800;
constexpr std::uint16_t type_arp = 0x0806;
constexpr std::uint16_t type_ipv6 = 0x86DD;

constexpr std::uint8_t protocol_icmp = 1;
constexpr std::uint8_t protocol_tcp = 6;
constexpr std::uint8_t protocol_udp = 17;
constexpr std::uint8_t protocol_icmp6 = 58;

constexpr std::uint8_t tcp_syn = 0x02;
constexpr std::uint8_t tcp_ack = 0x10;
constexpr std::size_t tcp_flags_offset = 13;

// A new locally administered address.
mac_address random_mac();
// Whether this is a multicast or broadcast address.
bool is_group(const mac_address &address);

// Reads a text like "10.0.2.15" or "fe80::1". Empty when it is malformed.
ip_address ip(const char *text);
bool is_ipv6(const ip_address &address);
// Where frames for a multicast group go.
mac_address multicast_mac(const ip_address &group);

struct endpoint {
    mac_address mac{};
    ip_address address;
    std::uint16_t port = 0;
};

struct arp_packet {
    bool is_reply = false;
    endpoint sender, target;
};

struct ip_packet {
    endpoint from, to;  // read_ip() sets the ports of TCP and UDP; write_frame() ignores them
    std::uint8_t protocol = 0;
    bytes payload;  // with its protocol's header
    bool is_later_fragment = false;
};

struct datagram {
    endpoint from, to;
    bytes data;
};

mac_address read_mac(byte_reader &in);
// These give zeros for a frame that is too short.
mac_address ethernet_destination(frame_view ethernet);
mac_address ethernet_source(frame_view ethernet);
std::uint16_t ethernet_type(frame_view ethernet);

// These don't check checksums.
std::optional<arp_packet> read_arp(frame_view received);
std::optional<ip_packet> read_ip(frame_view received);
std::optional<datagram> read_udp(const ip_packet &packet);

frame write_frame(const arp_packet &packet);
// Fills in the checksum of ICMP, TCP or UDP in the payload.
frame write_frame(ip_packet packet);
frame write_frame(const datagram &sent);

// For building messages. append_be16() takes the lower 16 bits.
void append(bytes &to, frame_view more);
void append_be16(bytes &to, std::size_t value);
void append_be32(bytes &to, std::uint32_t value);
bytes copy_of(frame_view view);

}  // namespace machine
