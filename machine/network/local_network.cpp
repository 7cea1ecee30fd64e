// local_network.cpp: decides what libslirp gets to see. Its own restricted mode would break the
// UDP forwards.
#include "machine/network/local_network.h"

#include <algorithm>
#include <utility>

namespace machine {
namespace {

constexpr mac_address slirp_mac = {0x52, 0x55, 10, 0, 2, 2};
// Services open their sockets when they are told of the address.
constexpr milliseconds services_start_time = 50ms;
constexpr std::uint8_t first_guest = 100;  // 10.0.2.100
constexpr std::size_t most_guests = 100;

}  // namespace

// libslirp's DHCP server would grant other addresses than the one that the forwards lead to.
local_network::local_network(cable &to_printer, reach allowed)
    : cable_{to_printer}, reach_{allowed},
      slirp_{[this](frame_view arriving) { pass_to_printer(arriving); }}
{
    dhcp_.address = ip(slirp_host::printer_address);
    dhcp_.mask = ip(slirp_host::mask);
    if (allowed == reach::anywhere) {
        dhcp_.router = host_;
        dhcp_.dns = {ip(slirp_host::dns_address)};
    }
}

void local_network::start(std::function<void()> on_reachable)
{
    on_reachable_ = std::move(on_reachable);
    slirp_.start();
    cable_.connect([this](frame_view sent) { take_from_printer(sent); });
}

// A client that is let in before the printer has its address would wait 6 s for its second SYN.
void local_network::admit_clients()
{
    slirp_.admit_clients(true);
    if (on_reachable_)
        std::exchange(on_reachable_, nullptr)();
}

void local_network::take_from_printer(frame_view sent)
{
    if (std::optional<arp_packet> arp = read_arp(sent)) {
        if (arp->sender.address == dhcp_.address && !std::exchange(printer_has_address_, true))
            admission_.after(services_start_time);
        return slirp_.send(sent);
    }
    std::optional<ip_packet> packet = read_ip(sent);
    if (!packet || is_ipv6(packet->to.address))
        return;
    if (packet->protocol != protocol_udp || packet->to.port != dhcp_server::port) {
        if (may_leave(*packet))
            slirp_.send(sent);
        return;
    }

    if (std::optional<datagram> asked = read_udp(*packet)) {
        if (is_guest(asked->from.mac))
            give_guest_address(*asked);
        else
            give_printer_address(*asked);
    }
}

// The lease has no end, so any DHCP message means that the printer is without an address.
void local_network::give_printer_address(const datagram &asked)
{
    printer_has_address_ = false;
    admission_.cancel();
    slirp_.admit_clients(false);
    if (auto answer = dhcp_.answer({slirp_mac, host_}, asked))
        cable_.deliver(write_frame(*answer));
}

void local_network::give_guest_address(const datagram &asked)
{
    auto guest = std::ranges::find(guests_, asked.from.mac);
    if (guest == guests_.end()) {
        if (guests_.size() == most_guests)
            guests_.clear();
        guest = guests_.insert(guests_.end(), asked.from.mac);
    }
    dhcp_server for_guest = dhcp_;
    for_guest.address.back() = static_cast<std::uint8_t>(first_guest + (guest - guests_.begin()));
    if (auto answer = for_guest.answer({slirp_mac, host_}, asked))
        cable_.deliver(write_frame(*answer));
}

bool local_network::may_leave(const ip_packet &packet) const
{
    // libslirp would send multicasts and broadcasts on the host's real network.
    if (is_group(packet.to.mac))
        return false;
    if (reach_ == reach::anywhere)
        return true;
    if (packet.to.address != host_)
        return false;
    switch (packet.protocol) {
    case protocol_tcp:
        return !packet.is_later_fragment && packet.payload.size() > tcp_flags_offset &&
               (packet.payload[tcp_flags_offset] & (tcp_syn | tcp_ack)) != tcp_syn;
    case protocol_udp:
        return packet.is_later_fragment || udp_client_ports_[packet.to.port];
    default:
        return packet.protocol == protocol_icmp;  // libslirp answers a ping itself
    }
}

void local_network::pass_to_printer(frame_view arriving)
{
    std::optional<ip_packet> packet = read_ip(arriving);
    if (packet && packet->protocol == protocol_udp)
        udp_client_ports_.set(packet->from.port);
    cable_.deliver(arriving);
}

}  // namespace machine
