/*
 * Reads received frames as the chip does, to find a UDP port or to judge checksums. Both public
 * functions look at the Ethernet type, drop that header and let a parser check the IP header and
 * split off addresses, protocol and payload. These parts are views into the caller's frame, so
 * they mustn't outlive it. verify_checksums then has is_payload_good sum the payload, together
 * with the addresses where the protocol asks for that.
 */
#include "machine/soc/ethernet_frames.h"

#include <optional>

#include "machine/network/packets.h"

namespace machine {
namespace {

// Headers that IPv6 may put before that of the protocol.
enum ipv6_extension : std::uint8_t { hop_by_hop = 0, routing = 43, destination_options = 60 };

enum ipv4_offset : std::size_t {
    ipv4_length = 2,
    ipv4_fragment = 6,
    ipv4_protocol = 9,
    ipv4_addresses = 12,
};
constexpr std::size_t shortest_ipv4_header = 20;  // without options
// The fragment offset and the flag for more fragments. The flag that forbids fragmenting, 0x4000,
// is left out, since whole packets carry it too.
constexpr std::uint16_t ipv4_fragment_bits = 0x3FFF;

enum ipv6_offset : std::size_t {
    ipv6_length = 4,
    ipv6_next_header = 6,
    ipv6_addresses = 8,
    ipv6_payload = 40,
};

enum udp_offset : std::size_t { udp_destination = 2, udp_checksum = 6 };

struct received_packet {
    frame_view addresses;  // source and destination
    std::uint8_t protocol;
    frame_view payload;
    bool is_fragment = false;
};

// A big-endian field; 0 where the bytes end before it does.
std::uint16_t field16(frame_view bytes, std::size_t offset)
{
    return offset + 2 <= bytes.size() ? bytes[offset] << 8 | bytes[offset + 1] : 0;
}

// The one's complement sum of RFC 1071, before it is folded.
std::uint32_t sum_of(frame_view bytes)
{
    // An odd last byte counts as the high half of a pair: 12 34 56 gives 0x1234 + 0x5600 = 0x6834.
    // Even 64 KiB of 0xFF stay below 2^31, so no carry is lost.
    std::uint32_t sum = 0;
    std::size_t pairs = bytes.size() / 2;
    for (std::size_t i = 0; i < pairs; ++i)
        sum += bytes[2 * i] << 8 | bytes[2 * i + 1];
    return bytes.size() % 2 ? sum + (bytes.back() << 8) : sum;
}

// Over data with a right checksum, the sum folds to 0xFFFF.
bool is_valid_sum(std::uint32_t sum)
{
    // Folding keeps the remainder by 0xFFFF: 0x1FFFE folds to 1 + 0xFFFE = 0xFFFF and is valid. A
    // sum of 0 has remainder 0 too, but folds to 0, so it is ruled out first.
    return sum != 0 && sum % 0xFFFF == 0;
}

std::optional<received_packet> parse_ipv4(frame_view ip)
{
    if (ip.size() < shortest_ipv4_header || ip[0] >> 4 != 4)
        return std::nullopt;
    // The low four bits count words of 4 bytes, so 0x45 means a header of 20 bytes.
    std::size_t header = (ip[0] & 0xF) * 4;
    std::size_t length = field16(ip, ipv4_length);
    // The packet may be shorter than the bytes at hand, because short frames are padded. The
    // payload therefore ends at `length`, and the padding stays out of the sum.
    if (header < shortest_ipv4_header || length < header || length > ip.size() ||
        !is_valid_sum(sum_of(ip.first(header))))
        return std::nullopt;
    return received_packet{.addresses = ip.first(shortest_ipv4_header).subspan(ipv4_addresses),
                           .protocol = ip[ipv4_protocol],
                           .payload = ip.first(length).subspan(header),
                           .is_fragment = (field16(ip, ipv4_fragment) & ipv4_fragment_bits) != 0};
}

// A routing header is skipped like the others, so the sum takes the next hop's address where the
// sender took the last one's. The driver knows that.
std::optional<received_packet> parse_ipv6(frame_view ip)
{
    std::size_t length = field16(ip, ipv6_length);
    if (ip.size() < ipv6_payload + length || ip[0] >> 4 != 6)
        return std::nullopt;
    received_packet packet{.addresses = ip.first(ipv6_payload).subspan(ipv6_addresses),
                           .protocol = ip[ipv6_next_header],
                           .payload = ip.subspan(ipv6_payload, length)};
    // Each turn takes off at least 8 bytes, so the loop ends. The second byte counts units of 8
    // beyond the first one: 1 means 16 bytes.
    while (packet.protocol == hop_by_hop || packet.protocol == routing ||
           packet.protocol == destination_options) {
        if (packet.payload.size() < 2)
            return std::nullopt;
        std::size_t size = (packet.payload[1] + 1) * 8;
        if (size > packet.payload.size())
            return std::nullopt;
        packet.protocol = packet.payload[0];
        packet.payload = packet.payload.subspan(size);
    }
    return packet;
}

bool is_payload_good(const received_packet &packet, bool over_ipv4)
{
    const auto &[addresses, protocol, payload, is_fragment] = packet;
    // Over IPv4 a UDP checksum of 0 says that the sender made none. IPv6 has no such exception, so
    // there the 0 is summed like any other value.
    if (is_fragment ||
        (over_ipv4 && protocol == protocol_udp && field16(payload, udp_checksum) == 0))
        return true;
    if (over_ipv4 && protocol == protocol_icmp)
        return is_valid_sum(sum_of(payload));
    // IPv6 fragments end here as well: parse_ipv6 doesn't skip their header, so its number is
    // taken for the protocol.
    if (protocol != protocol_tcp && protocol != protocol_udp && protocol != protocol_icmp6)
        return true;
    auto length = static_cast<std::uint32_t>(payload.size());
    // The pseudo-header adds the addresses, the protocol and the length to the sum, which ICMP
    // over IPv4 above does without.
    return is_valid_sum(sum_of(addresses) + protocol + length + sum_of(payload));
}

}  // namespace

std::uint16_t udp4_destination_port(frame_view received)
{
    if (ethernet_type(received) != type_ipv4)
        return 0;
    auto packet = parse_ipv4(received.subspan(ethernet_header_size));
    return packet && packet->protocol == protocol_udp ? field16(packet->payload, udp_destination)
                                                      : 0;
}

checksum_verdict verify_checksums(frame_view received)
{
    std::uint16_t type = ethernet_type(received);
    if (type != type_ipv4 && type != type_ipv6)
        return checksum_verdict::good;
    frame_view ip = received.subspan(ethernet_header_size);
    auto packet = type == type_ipv4 ? parse_ipv4(ip) : parse_ipv6(ip);
    if (!packet)
        return checksum_verdict::bad_header;
    return is_payload_good(*packet, type == type_ipv4) ? checksum_verdict::good
                                                       : checksum_verdict::bad_payload;
}

}  // namespace machine
