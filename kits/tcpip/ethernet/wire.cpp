// wire.cpp: screens frames before lwIP sees them. Debian's lwIP is built as a router: it would
// forward between the interfaces. It also aborts on UDP-Lite, and drops DHCP offers while it has no
// address.
#include "kits/tcpip/ethernet/wire.h"

#include "kits/tcpip/sockets/datagram_socket.h"
#include "kits/tcpip/sockets/socket.h"
#include "kits/tcpip/stack/interfaces.h"

#include <lwip/prot/iana.h>
#include <lwip/prot/icmp6.h>
#include <netif/ethernet.h>

namespace tcpip {
namespace {

// Parses each received frame into one header record and uses it to decide who gets the frame: the
// conflict detector, a DHCP client, a DHCP server's socket, lwIP or nobody. The parsers note
// failure in the shared reader, and read_headers() turns that into an empty result, so the code
// behind it works on complete headers. Traffic counting goes through the same parser. The senders
// at the end write whole frames by hand and queue them on the interface's port, so they work
// without an address in lwIP.
constexpr std::uint8_t ipv4_without_options = 0x45;
constexpr std::uint8_t hop_limit = 64;

// With types other than IPv4 and IPv6, `protocol` stays 0 and `payload` is all that follows the
// Ethernet header.
struct headers {
    tm_mac_addr to_mac, from_mac;
    std::uint16_t type;
    // Only with IPv4 and IPv6:
    tm_sockaddr from, to;
    std::uint8_t protocol = 0;  // behind one extension header at most
    bool is_fragment = false;
    byte_span payload;
};

// The lowest bit of the first byte marks multicast addresses and also the broadcast address: 0x33
// and 0xFF have it, 0x52 hasn't.
bool is_group(const tm_mac_addr &address)
{
    return address[0] & 1;
}

void read_ipv4(byte_reader &in, headers &read)
{
    // The low half counts words of 4 bytes: 0x45 gives 20, and 0x46 gives 24, of which 4 are
    // options to skip.
    std::size_t header_size = (in.u8() & 0x0F) * 4u;
    in.skip(1);  // type of service
    std::size_t size = in.be16();
    in.skip(2);  // identification
    // Either part alone marks a fragment: the first has only the flag, the last only an offset.
    // The don't-fragment bit isn't in the mask.
    read.is_fragment = in.be16() & (IP_MF | IP_OFFMASK);
    in.skip(1);  // time to live
    read.protocol = in.u8();
    in.skip(2);  // checksum
    read.from.ipv4 = read_address<std::uint32_t>(in);
    read.to.ipv4 = read_address<std::uint32_t>(in);
    // Both subtractions below are unsigned and would wrap around without this check.
    if (header_size < IP_HLEN || size < header_size)
        return in.fail();
    in.skip(header_size - IP_HLEN);
    // Cutting at the packet's own size leaves out Ethernet padding: of 46 bytes behind the
    // Ethernet header, a size of 28 with a 20-byte header keeps 8.
    read.payload = in.bytes(size - header_size);
}

void read_ipv6(byte_reader &in, headers &read)
{
    in.skip(4);  // version, class and flow
    std::size_t size = in.be16();
    read.protocol = in.u8();
    in.skip(1);  // hop limit
    read.from = {.family = TM_AF_INET6, .ipv6 = read_address<tm_in6_addr>(in)};
    read.to = {.family = TM_AF_INET6, .ipv6 = read_address<tm_in6_addr>(in)};
    // The payload gets its own reader, which ends where the packet does and not at the padding.
    // Its failure has to be carried over to `in` at the end.
    byte_reader rest = in.nested(size);

    read.is_fragment = read.protocol == IP6_NEXTH_FRAGMENT;
    if (read.is_fragment) {
        // The next protocol is the first byte of the fragment header, so one byte less remains to
        // be skipped.
        read.protocol = rest.u8();
        rest.skip(IP6_FRAG_HLEN - 1);
    } else if (read.protocol == IP6_NEXTH_HOPBYHOP) {
        // Only MLD needs this header. Behind it, a SYN would escape the limits of tcp_limits.h.
        read.protocol = rest.u8() == IP6_NEXTH_ICMP6 ? IP6_NEXTH_ICMP6 : IP6_NEXTH_NONE;
        // Two of the first 8 bytes have been read by then, hence 6: a size of 0 ends the header
        // after 8 bytes, a size of 1 skips 14 and ends it after 16.
        rest.skip(rest.u8() * 8u + 6);  // the size counts units of 8 bytes behind the first
    }
    read.payload = rest.rest();
    if (rest.failed())
        in.fail();
}

std::optional<headers> read_headers(byte_span frame_bytes)
{
    byte_reader in{frame_bytes};
    // Braces guarantee evaluation from left to right, which the reads depend on. Parentheses would
    // not.
    headers read{read_address<tm_mac_addr>(in), read_address<tm_mac_addr>(in), in.be16()};
    if (read.type == ETHTYPE_IP)
        read_ipv4(in, read);
    else if (read.type == ETHTYPE_IPV6)
        read_ipv6(in, read);
    else
        read.payload = in.rest();
    return in.failed() ? std::nullopt : std::optional{read};
}

// The data of an intact UDP datagram for that port.
std::optional<byte_span> datagram_for(std::uint16_t port, const headers &read)
{
    byte_reader in{read.payload};
    in.skip(2);  // source port
    std::uint16_t to_port = in.be16();
    std::size_t size = in.be16();
    bool has_checksum = in.be16() != 0;
    // A fragment can't be checked or delivered by itself, so it is refused here even if its ports
    // match.
    if (read.protocol != IP_PROTO_UDP || read.is_fragment || to_port != port ||
        size != read.payload.size())
        return std::nullopt;
    // ip_chksum_pseudo() works on pbufs, hence the copy. Summed together with its checksum field,
    // an intact datagram gives 0. In IPv4, a field of 0 says that the sender made no checksum.
    pbuf_owner copy = make_pbuf(PBUF_RAW, read.payload);
    ip_addr_t from = to_lwip(read.from), to = to_lwip(read.to);
    if (in.failed() || !copy ||
        (has_checksum &&
         ip_chksum_pseudo(copy.get(), IP_PROTO_UDP, copy->tot_len, &from, &to) != 0))
        return std::nullopt;
    return in.rest();
}

bool give_to_lwip(tm_interface &interface, byte_span received)
{
    // ethernet_input() takes over the pbuf and frees it, so the owner must let go of it first.
    pbuf_owner packet = make_pbuf(PBUF_RAW, received);
    return packet && ethernet_input(packet.release(), &interface.lwip) == ERR_OK;
}

bool take_arp(tm_interface &interface, const headers &read, byte_span received)
{
    byte_reader in{read.payload};
    in.skip(14);  // types, lengths, operation, sender's MAC address
    auto sender = read_address<std::uint32_t>(in);
    in.skip(ETH_HWADDR_LEN);
    auto target = read_address<std::uint32_t>(in);
    if (in.failed())
        return false;
    // The detector must see the packet before the test below, which keeps claims to the own
    // address out of lwIP's ARP cache. Such a claim still counts as taken.
    interface.conflicts.inspect(sender, target);
    // Probes carry sender 0. Without the first test they would match an interface that has no
    // address yet.
    bool claims_own_address = sender != 0 && sender == ipv4_address_of(interface);
    return claims_own_address || give_to_lwip(interface, received);
}

// lwIP drops what comes from a host that has no address yet.
void take_dhcp_request(const tm_interface &interface, const headers &read, byte_span request)
{
    // The sender is given as the client port without an address, because the caller has checked
    // that the source is the wildcard.
    datagram_socket::distribute(interface, {.port = LWIP_IANA_PORT_DHCP_CLIENT},
                                {.ipv4 = read.to.ipv4, .port = LWIP_IANA_PORT_DHCP_SERVER},
                                hop_limit, {request.begin(), request.end()});
}

bool take_ipv4(tm_interface &interface, const headers &read, byte_span received)
{
    // DHCP comes before the address checks, since the client needs its replies while `own` is
    // still 0.
    if (auto reply = datagram_for(LWIP_IANA_PORT_DHCP_CLIENT, read)) {
        interface.dhcp.receive(*reply, read.from_mac);
        return true;
    }
    if (auto request = datagram_for(LWIP_IANA_PORT_DHCP_SERVER, read);
        request && is_wildcard(read.from)) {
        take_dhcp_request(interface, read, *request);
        return true;
    }
    std::uint32_t own = ipv4_address_of(interface);
    ip4_addr_t from{read.from.ipv4};
    bool is_for_us = read.to.ipv4 == own || is_multicast(read.to) ||
                     ip4_addr_isbroadcast_u32(read.to.ipv4, &interface.lwip);
    bool claims_to_be_ours = from.addr == own || ip4_addr_isloopback(&from);
    if (own == 0 || !is_for_us || claims_to_be_ours || read.protocol == IP_PROTO_UDPLITE)
        return false;
    return give_to_lwip(interface, received);
}

bool take_ipv6(tm_interface &interface, const headers &read, byte_span received)
{
    bool is_icmp = read.protocol == IP6_NEXTH_ICMP6;
    // Packets whose hop-by-hop header hid something other than ICMPv6 end here, as read_ipv6() has
    // set their protocol to IP6_NEXTH_NONE.
    if (!is_icmp && read.protocol != IP6_NEXTH_TCP && read.protocol != IP6_NEXTH_UDP)
        return false;
    if (!interface.ipv6.is_open() || !(is_multicast(read.to) || interface.ipv6.owns(read.to.ipv6)))
        return false;
    // A neighbour advertisement from an own address is how a duplicate shows.
    bool is_advertisement = is_icmp && byte_reader{read.payload}.u8() == ICMP6_TYPE_NA;
    if (read.from.ipv6 == TM_IN6ADDR_LOOPBACK ||
        (interface.ipv6.owns(read.from.ipv6) && !is_advertisement))
        return false;

    if (auto reply = datagram_for(dhcp6_client::client_port, read)) {
        interface.dhcp6.receive(*reply, read.from.ipv6);
        return true;
    }
    bool taken = give_to_lwip(interface, received);
    // ICMPv6 can change lwIP's addresses, through router advertisements or a detected duplicate,
    // so this has to come after lwIP has handled the packet.
    if (is_icmp)
        interface.ipv6.follow_lwip();
    return taken;
}

void write_ethernet_header(byte_writer &out, const tm_interface &interface, const tm_mac_addr &to,
                           std::uint16_t type)
{
    out.bytes(to);
    out.bytes(interface.lwip.hwaddr);
    out.be16(type);
}

}  // namespace

bool take_frame(tm_interface &interface, byte_span received)
{
    std::optional<headers> read = read_headers(received);
    tm_mac_addr own = tcpip_interface_mac(&interface);
    // Frames with the own source address are dropped, or an echoed ARP packet of ours would look
    // to the conflict detector like another station's claim. Group frames pass here, and the IP
    // functions check their destination.
    if (!read || received.size() > longest_frame || read->from_mac == own ||
        (read->to_mac != own && !is_group(read->to_mac)))
        return false;
    switch (read->type) {
    case ETHTYPE_ARP:
        return take_arp(interface, *read, received);
    case ETHTYPE_IP:
        return take_ipv4(interface, *read, received);
    case ETHTYPE_IPV6:
        return take_ipv6(interface, *read, received);
    default:
        return false;
    }
}

void count_frame(tm_traffic &traffic, byte_span counted)
{
    // Octets include malformed frames, which otherwise count only as errors.
    traffic.octets += static_cast<std::uint32_t>(counted.size());
    std::optional<headers> read = read_headers(counted);
    if (!read) {
        ++traffic.errors;
        return;
    }
    if (is_group(read->to_mac))
        ++traffic.non_unicasts;
    else
        ++traffic.unicasts;
    if (read->type == ETHTYPE_IP || read->type == ETHTYPE_IPV6)
        ++traffic.ip;
    // Fragments count one by one, by the protocol they carry. Frames that aren't IP have protocol
    // 0 and match none of these.
    if (read->protocol == IP_PROTO_ICMP || read->protocol == IP6_NEXTH_ICMP6)
        ++traffic.icmp;
    if (read->protocol == IP_PROTO_TCP)
        ++traffic.tcp;
    if (read->protocol == IP_PROTO_UDP)
        ++traffic.udp;
}

void send_arp_request(tm_interface &interface, std::uint32_t sender, std::uint32_t target)
{
    frame request(SIZEOF_ETH_HDR + SIZEOF_ETHARP_HDR);
    byte_writer out{request};
    write_ethernet_header(out, interface, broadcast_mac, ETHTYPE_ARP);
    out.be16(LWIP_IANA_HWTYPE_ETHERNET);
    out.be16(ETHTYPE_IP);
    out.u8(ETH_HWADDR_LEN);
    out.u8(sizeof sender);
    out.be16(ARP_REQUEST);
    out.bytes(interface.lwip.hwaddr);
    write_address(out, sender);
    // The target's MAC address is what the request asks for, so there is none to give.
    out.fill(ETH_HWADDR_LEN);
    write_address(out, target);
    interface.port.send(std::move(request));
}

void send_udp_frame(tm_interface &interface, const tm_mac_addr &next_hop, const tm_sockaddr &from,
                    const tm_sockaddr &to, byte_span payload)
{
    // The payload must fit into one frame, as nothing here splits it: 1514 - 14 - 20 - 8 leaves
    // 1472 bytes.
    auto udp_size = static_cast<std::uint16_t>(UDP_HLEN + payload.size());
    frame datagram(SIZEOF_ETH_HDR + IP_HLEN + udp_size);
    byte_writer out{datagram};
    write_ethernet_header(out, interface, next_hop, ETHTYPE_IP);
    // Version 4 and a header of 5 words, which are the 20 bytes of IP_HLEN.
    out.u8(ipv4_without_options);
    out.u8(0);  // type of service
    out.be16(IP_HLEN + udp_size);
    out.be32(0);  // identification, fragment offset
    out.u8(hop_limit);
    out.u8(IP_PROTO_UDP);
    // The checksum covers the addresses behind it, so its place is kept and filled once they are
    // written. Until then it must hold 0, as the new vector does, because the sum includes these
    // two bytes.
    byte_writer checksum = out.reserve(2);
    write_address(out, from.ipv4);
    write_address(out, to.ipv4);
    // inet_chksum() returns the bytes in the packet's order, as a little-endian host reads them.
    checksum.le16(inet_chksum(&datagram[SIZEOF_ETH_HDR], IP_HLEN));
    out.be16(from.port);
    out.be16(to.port);
    out.be16(udp_size);
    out.be16(0);  // no checksum
    out.bytes(payload);
    interface.port.send(std::move(datagram));
}

}  // namespace tcpip
