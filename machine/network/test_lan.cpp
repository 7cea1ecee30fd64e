/*
 * Plays the switch and the server at the far end of the printer's cable. Frames from the printer
 * enter through take_from_printer, which notes UDP datagrams, passes frames on to the peer and
 * hands those meant for the server to the ARP, UDP or ICMP handler. What goes back to the printer,
 * whether from a handler, the peer or a test, leaves through send. Losses in both directions come
 * from one generator with a fixed seed, so they depend on the order of the frames.
 */
#include "machine/network/test_lan.h"

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

// Types of ICMP messages.
constexpr std::uint8_t echo_reply = 0;
constexpr std::uint8_t echo_request = 8;

// Types of ICMPv6 messages, and what is in those about neighbours.
constexpr std::uint8_t router_solicitation = 133;
constexpr std::uint8_t neighbour_solicitation = 135;
constexpr std::uint8_t neighbour_advertisement = 136;
constexpr std::uint8_t flag_solicited = 0x40;
constexpr std::uint8_t flag_override = 0x20;
constexpr std::size_t target_offset = 8;
constexpr std::uint8_t option_target_mac = 2;

}  // namespace

test_lan::test_lan(cable &printer_cable) : printer_cable_{printer_cable}
{
    dhcp.address = ip("192.168.7.20");
    dhcp.mask = ip("255.255.255.0");
    dhcp.router = server.address;
    dhcp.dns = {server.address};
    dhcp.domain_name = "lan.test";
    dhcp.lease_s = 86'400;
    // The callbacks here and below hold this, so the object must stay where it is.
    dhcp.on_message = [this](const auto &message) { dhcp_messages.push_back(message); };
    peer_cable_.connect([this](frame_view sent) { send(sent); });
    printer_cable_.connect([this](frame_view sent) { take_from_printer(sent); });
}

bool test_lan::is_lost()
{
    // The dice roll from 1 to 2147483646: a loss of 0 drops nothing, and 0.25 drops rolls up to
    // 536870911.
    return static_cast<double>(dice_()) < loss * static_cast<double>(dice_.max());
}

void test_lan::send(frame_view sent)
{
    if (!is_lost())
        printer_cable_.deliver(sent);
}

void test_lan::claim(const ip_address &address)
{
    // The unspecified address makes this go to all nodes. For IPv4, an ARP request for the
    // sender's own address does the same job. Neither adds the address to occupied.
    if (is_ipv6(address))
        advertise_neighbour(address, {.address = ip("::")});
    else
        send(write_frame(arp_packet{.sender = {server.mac, address}, .target = {{}, address}}));
}

bool test_lan::answers_for(const ip_address &address) const
{
    return address == server.address || address == server6.address || occupied.contains(address);
}

void test_lan::take_from_printer(frame_view sent)
{
    // A lost frame leaves no trace, not even in printer_mac_ or datagrams.
    if (sent.size() < 2 * mac_size || is_lost())
        return;
    printer_mac_ = ethernet_source(sent);
    std::optional<ip_packet> packet = read_ip(sent);
    std::optional<datagram> udp = packet ? read_udp(*packet) : std::nullopt;
    if (udp)
        datagrams.push_back(*udp);

    // The peer shares the printer's stack, whose sockets would get their own broadcasts back.
    mac_address to = ethernet_destination(sent);
    // A DHCP broadcast thus reaches only the server, an ARP broadcast both, and a frame to another
    // station's MAC only the peer.
    bool is_for_server = to == server.mac;
    if (!is_for_server && !(udp && is_group(to)))
        peer_cable_.deliver(sent);
    if (!is_for_server && !is_group(to))
        return;

    if (std::optional<arp_packet> arp = read_arp(sent))
        serve_arp(*arp);
    else if (udp)
        serve_udp(*udp);
    else if (packet && (packet->protocol == protocol_icmp || packet->protocol == protocol_icmp6))
        serve_icmp(*packet);
}

void test_lan::serve_arp(const arp_packet &asked)
{
    if (!asked.is_reply && answers_for(asked.target.address))
        send(write_frame(arp_packet{.is_reply = true,
                                    .sender = {server.mac, asked.target.address},
                                    .target = asked.sender}));
}

void test_lan::serve_icmp(const ip_packet &asked)
{
    byte_reader in{asked.payload};
    std::uint8_t type = in.u8();
    // One chain serves both protocols, since their types differ here: 8 for IPv4's ping, 133 and
    // 135 for ICMPv6.
    if (type == echo_request && answers_for(asked.to.address)) {
        ip_packet echo{.from = asked.to,
                       .to = asked.from,
                       .protocol = protocol_icmp,
                       .payload = asked.payload};
        echo.payload[0] = echo_reply;
        send(write_frame(echo));
    } else if (type == router_solicitation && router.advertises) {
        advertise_router();
    } else if (type == neighbour_solicitation) {
        // The type has been read already, so 8 - 1 = 7 bytes lie before the target.
        in.skip(target_offset - sizeof type);
        ip_address target = copy_of(in.bytes(server6.address.size()));
        if (answers_for(target))
            advertise_neighbour(target, asked.from);
    }
}

// The answer to a station that has no address yet goes to all nodes.
void test_lan::advertise_neighbour(const ip_address &address, const endpoint &to)
{
    bool to_all = to.address == ip("::");
    // This gives 0x60 to a station that asked from an address, but 0x20 to all nodes, where an
    // advertisement must not count as solicited.
    std::uint8_t flags = flag_override | (to_all ? 0 : flag_solicited);
    bytes message{neighbour_advertisement, 0, 0, 0, flags, 0, 0, 0};
    append(message, address);
    append(message, bytes{option_target_mac, 1});  // the option has 1 x 8 bytes
    append(message, server.mac);
    endpoint all_nodes{multicast_mac(ip("ff02::1")), ip("ff02::1")};
    send(write_frame(
        ip_packet{{server.mac, address}, to_all ? all_nodes : to, protocol_icmp6, message}));
}

void test_lan::serve_udp(const datagram &asked)
{
    // Stays empty for other ports, and then nothing is sent.
    std::optional<datagram> answer;
    if (asked.to.port == dhcp_server::port)
        answer = dhcp.answer(server, asked);
    else if (asked.to.port == dhcp6_server::port)
        answer = dhcp6.answer(server6, asked);
    else if (asked.to.port == dns_server::port && answers_for(asked.to.address))
        answer = dns.answer(asked);
    if (answer)
        send(*answer);
}

}  // namespace machine
