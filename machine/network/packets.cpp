/*
 * Converts between raw Ethernet frames and structures for ARP, IPv4, IPv6 and UDP. Reading goes in
 * layers: read_ip() takes a frame apart, and read_udp() takes the datagram out of its payload.
 * read_arp() and read_ip() consume fields strictly in wire order and check once, at the end,
 * whether the reader ran out. Writing runs the other way: a datagram becomes an ip_packet, whose
 * checksum is filled in before the headers are put in front.
 */
#include "machine/network/packets.h"

#include <algorithm>
#include <arpa/inet.h>

#include "common/base/bytes/byte_reader.h"
#include "machine/core/entropy.h"

namespace machine {
namespace {

constexpr std::size_t ipv4_size = 4;
constexpr std::size_t ipv6_size = 16;
constexpr std::size_t ipv4_header_size = 20;
constexpr std::size_t ipv4_checksum_offset = 10;
constexpr std::uint16_t fragment_offset_mask = 0x1FFF;
constexpr std::size_t udp_header_size = 8;
constexpr std::uint16_t arp_request = 1;
constexpr std::uint16_t arp_reply = 2;
constexpr std::uint8_t hop_limit = 255;  // neighbour discovery and mDNS demand it

constexpr struct {
    std::uint8_t protocol;
    std::size_t offset;
} checksum_fields[] = {
    {protocol_icmp, 2}, {protocol_icmp6, 2}, {protocol_udp, 6}, {protocol_tcp, 16}};

void read_ipv4(byte_reader &in, ip_packet &packet)
{
    // The low four bits count 32-bit words: 0x45 gives 5 * 4 = 20 bytes, a header without options.
    std::size_t header_size = (in.u8() & 0x0F) * 4u;
    in.skip(1);  // type of service
    std::size_t size = in.be16();
    in.skip(2);  // identification
    // The mask removes the flags, so a first fragment, at offset 0, gives false even when more
    // follow.
    packet.is_later_fragment = in.be16() & fragment_offset_mask;
    in.skip(1);  // time to live
    packet.protocol = in.u8();
    in.skip(2);  // checksum
    packet.from.address = copy_of(in.bytes(ipv4_size));
    packet.to.address = copy_of(in.bytes(ipv4_size));
    // Sizes that are too small wrap around, and fail the reader.
    in.skip(header_size - ipv4_header_size);
    // Goes by the header's size, which leaves out Ethernet padding: in a 60-byte frame with size
    // 40 and a 20-byte header, the payload is 20 bytes and 6 stay unread.
    packet.payload = copy_of(in.bytes(size - header_size));
}

// Extension headers aren't followed: the number of the first becomes the protocol, and the header
// stays in the payload.
void read_ipv6(byte_reader &in, ip_packet &packet)
{
    in.skip(4);  // version, class and flow
    std::size_t size = in.be16();
    packet.protocol = in.u8();
    in.skip(1);  // hop limit
    packet.from.address = copy_of(in.bytes(ipv6_size));
    packet.to.address = copy_of(in.bytes(ipv6_size));
    packet.payload = copy_of(in.bytes(size));
}

// The Internet checksum over `prefix`, which has an even size, and `data`; stored in `data`.
void store_checksum(bytes prefix, bytes &data, std::size_t offset)
{
    // The field itself must count as zero in the sum.
    data[offset] = data[offset + 1] = 0;
    append(prefix, data);
    prefix.push_back(0);  // completes the last word when the size is odd
    std::uint32_t sum = 0;
    for (byte_reader in{prefix}; in.left() >= 2;)
        sum += in.be16();
    // Folds the carries back in. One round can leave another carry: 0x1FFFF becomes 0x10000, then
    // 1.
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    if (sum != 0xFFFF)  // to UDP, a checksum of 0 means none
        sum = ~sum;
    data[offset] = static_cast<std::uint8_t>(sum >> 8);
    data[offset + 1] = static_cast<std::uint8_t>(sum);
}

bytes addresses_of(const ip_packet &packet)
{
    bytes both = packet.from.address;
    append(both, packet.to.address);
    return both;
}

void store_payload_checksum(ip_packet &packet)
{
    bytes pseudo_header;
    // ICMP for IPv4 sums only its own message; the other protocols in the table add addresses,
    // protocol and length. For lengths below 65536 these words also serve IPv6, whose wider fields
    // only add zeros.
    if (packet.protocol != protocol_icmp) {
        pseudo_header = addresses_of(packet);
        append_be16(pseudo_header, packet.protocol);
        append_be16(pseudo_header, packet.payload.size());
    }
    for (auto [protocol, offset] : checksum_fields) {
        if (protocol == packet.protocol && offset + 2 <= packet.payload.size())
            store_checksum(pseudo_header, packet.payload, offset);
    }
}

bytes ipv4_header(const ip_packet &packet)
{
    bytes header{0x45, 0};  // version 4, five words
    append_be16(header, ipv4_header_size + packet.payload.size());
    // Identification and fragment are 0, and the checksum comes last.
    append(header, bytes{0, 0, 0, 0, hop_limit, packet.protocol, 0, 0});
    append(header, addresses_of(packet));
    // Needs the finished header, as the sum covers the addresses too.
    store_checksum({}, header, ipv4_checksum_offset);
    return header;
}

bytes ipv6_header(const ip_packet &packet)
{
    bytes header{0x60, 0, 0, 0};  // version 6
    append_be16(header, packet.payload.size());
    append(header, bytes{packet.protocol, hop_limit});
    append(header, addresses_of(packet));
    return header;
}

frame ethernet_header(const mac_address &to, const mac_address &from, std::uint16_t type)
{
    frame header = copy_of(to);
    append(header, from);
    append_be16(header, type);
    return header;
}

}  // namespace

mac_address random_mac()
{
    constexpr std::uint8_t locally_administered = 0x02;
    mac_address address;
    std::ranges::generate(address, [] { return static_cast<std::uint8_t>(random_word()); });
    // Replaces the whole byte, which also clears the group bit, so is_group() is false for the
    // result.
    address[0] = locally_administered;
    return address;
}

bool is_group(const mac_address &address)
{
    return address[0] & 1;
}

ip_address ip(const char *text)
{
    bool has_colon = std::string_view{text}.find(':') != std::string_view::npos;
    ip_address address(has_colon ? ipv6_size : ipv4_size);
    if (inet_pton(has_colon ? AF_INET6 : AF_INET, text, address.data()) != 1)
        address.clear();
    return address;
}

bool is_ipv6(const ip_address &address)
{
    return address.size() == ipv6_size;
}

mac_address multicast_mac(const ip_address &group)
{
    if (is_ipv6(group))
        return {0x33, 0x33, group[12], group[13], group[14], group[15]};
    return {0x01, 0x00, 0x5E, static_cast<std::uint8_t>(group[1] & 0x7F), group[2], group[3]};
}

mac_address read_mac(byte_reader &in)
{
    mac_address mac{};
    std::ranges::copy(in.bytes(mac.size()), mac.begin());
    return mac;
}

mac_address ethernet_destination(frame_view ethernet)
{
    byte_reader in{ethernet};
    return read_mac(in);
}

mac_address ethernet_source(frame_view ethernet)
{
    byte_reader in{ethernet};
    in.skip(mac_size);
    return read_mac(in);
}

std::uint16_t ethernet_type(frame_view ethernet)
{
    byte_reader in{ethernet};
    in.skip(2 * mac_size);
    return in.be16();
}

std::optional<arp_packet> read_arp(frame_view received)
{
    byte_reader in{received};
    in.skip(2 * mac_size);
    if (in.be16() != type_arp)
        return std::nullopt;
    in.skip(6);  // types and lengths
    arp_packet packet{.is_reply = in.be16() == arp_reply};
    // Braces evaluate from left to right, so the MAC is read before the address. Function
    // arguments in parentheses would not guarantee that order.
    packet.sender = {read_mac(in), copy_of(in.bytes(ipv4_size))};
    packet.target = {read_mac(in), copy_of(in.bytes(ipv4_size))};
    return in.failed() ? std::nullopt : std::optional{packet};
}

std::optional<ip_packet> read_ip(frame_view received)
{
    byte_reader in{received};
    ip_packet packet;
    packet.to.mac = read_mac(in);
    packet.from.mac = read_mac(in);
    std::uint16_t type = in.be16();
    if (type != type_ipv4 && type != type_ipv6)
        return std::nullopt;
    if (type == type_ipv4)
        read_ipv4(in, packet);
    else
        read_ipv6(in, packet);
    if (in.failed())
        return std::nullopt;
    bool has_ports = packet.protocol == protocol_tcp || packet.protocol == protocol_udp;
    // Only the first fragment carries the ports. A separate reader leaves the payload whole, and
    // its failure doesn't discard the packet.
    if (has_ports && !packet.is_later_fragment) {
        byte_reader ports{packet.payload};
        packet.from.port = ports.be16();
        packet.to.port = ports.be16();
    }
    return packet;
}

std::optional<datagram> read_udp(const ip_packet &packet)
{
    // subspan() below needs at least 8 bytes; with exactly 8, the data is empty.
    if (packet.protocol != protocol_udp || packet.is_later_fragment ||
        packet.payload.size() < udp_header_size)
        return std::nullopt;
    return datagram{packet.from, packet.to,
                    copy_of(frame_view{packet.payload}.subspan(udp_header_size))};
}

frame write_frame(const arp_packet &packet)
{
    // A request is broadcast, as it asks for a MAC still unknown; a reply goes straight to its
    // target.
    frame written = ethernet_header(packet.is_reply ? packet.target.mac : broadcast_mac,
                                    packet.sender.mac, type_arp);
    append_be16(written, 1);  // Ethernet
    append_be16(written, type_ipv4);
    append(written, bytes{mac_size, ipv4_size});
    append_be16(written, packet.is_reply ? arp_reply : arp_request);
    for (const endpoint &end : {packet.sender, packet.target}) {
        append(written, end.mac);
        append(written, end.address);
    }
    return written;
}

// `packet` is a copy, so the caller's payload stays as it was. The destination alone selects the
// IP version, so both addresses must be of the same family.
frame write_frame(ip_packet packet)
{
    bool is_v6 = is_ipv6(packet.to.address);
    store_payload_checksum(packet);
    frame written = ethernet_header(packet.to.mac, packet.from.mac, is_v6 ? type_ipv6 : type_ipv4);
    append(written, is_v6 ? ipv6_header(packet) : ipv4_header(packet));
    append(written, packet.payload);
    return written;
}

frame write_frame(const datagram &sent)
{
    bytes payload;
    append_be16(payload, sent.from.port);
    append_be16(payload, sent.to.port);
    append_be16(payload, udp_header_size + sent.data.size());
    // Holds the place of the checksum, which the overload for IP packets fills in.
    append_be16(payload, 0);
    append(payload, sent.data);
    return write_frame(ip_packet{sent.from, sent.to, protocol_udp, std::move(payload)});
}

// `more` must not view `to` itself: growing the vector can move the bytes being read.
void append(bytes &to, frame_view more)
{
    to.insert(to.end(), more.begin(), more.end());
}

void append_be16(bytes &to, std::size_t value)
{
    to.push_back(static_cast<std::uint8_t>(value >> 8));
    to.push_back(static_cast<std::uint8_t>(value));
}

// 0x01020304 is appended as 01 02 03 04; the second call drops the upper half.
void append_be32(bytes &to, std::uint32_t value)
{
    append_be16(to, value >> 16);
    append_be16(to, value);
}

bytes copy_of(frame_view view)
{
    return {view.begin(), view.end()};
}

}  // namespace machine
