#include "kits/tcpip/sockets/datagram_socket.h"

#include <algorithm>
#include <map>

#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/stack/interfaces.h"

namespace tcpip {
namespace {

// What fits a pbuf's 16-bit length together with all headers.
constexpr std::size_t longest_datagram = 65'000;
// Counted against the receive buffer for each datagram, so that empty ones fill it too.
constexpr std::size_t datagram_overhead = 64;

std::map<std::uint16_t, std::weak_ptr<udp_pcb>> ports;

std::shared_ptr<udp_pcb> open_port(std::uint16_t number, udp_recv_fn receiver)
{
    if (auto shared = ports[number].lock())
        return shared;
    udp_pcb *pcb = udp_new_ip_type(IPADDR_TYPE_ANY);
    udp_bind(pcb, IP_ANY_TYPE, number);
    udp_recv(pcb, receiver, nullptr);
    std::shared_ptr<udp_pcb> opened{pcb, [](udp_pcb *unused) {
                                        ports.erase(unused->local_port);
                                        udp_remove(unused);
                                    }};
    ports[number] = opened;
    return opened;
}

bool is_broadcast(const tm_sockaddr &address, const tm_interface &interface)
{
    return address.family == TM_AF_INET && ip4_addr_isbroadcast_u32(address.ipv4, &interface.lwip);
}

// How many of peer, own address and interface the socket is bound to.
int narrowness(const socket &bound)
{
    int bindings = 0;
    if (bound.remote)
        ++bindings;
    if (!is_wildcard(bound.local))
        ++bindings;
    if (bound.device)
        ++bindings;
    return bindings;
}

// The address for use on that interface.
ip_addr_t zoned(tm_sockaddr address, const tm_interface &interface)
{
    address.scope = tcpip_interface_index(&interface);
    return to_lwip(address);
}

}  // namespace

int send_datagram(const datagram_route &route, byte_span data)
{
    netif *lwip = &route.interface.lwip;
    if (!netif_is_up(lwip))
        return TM_ENETDOWN;
    pbuf_owner packet = make_pbuf(PBUF_TRANSPORT, data);
    if (!packet)
        return TM_ENOBUFS;

    udp_pcb sender{};  // unknown to lwIP's lists: it only carries these values
    sender.local_ip = sender.remote_ip = ip_addr_any_type;
    sender.local_port = route.from.port;
    sender.ttl = sender.mcast_ttl = route.hop_limit;
    sender.flags = route.loop_multicast ? UDP_FLAGS_MULTICAST_LOOP : 0;

    ip_addr_t from = zoned(route.from, route.interface), to = zoned(route.to, route.interface);
    if (is_wildcard(route.from) || is_multicast(route.from))
        return result_of(udp_sendto_if(&sender, packet.get(), &to, route.to.port, lwip));
    if (from.type != to.type)
        return TM_EAFNOSUPPORT;
    return result_of(udp_sendto_if_src(&sender, packet.get(), &to, route.to.port, lwip, &from));
}

int datagram_socket::bind(const tm_sockaddr &address)
{
    int result = claim(address);
    if (result == 0)
        port_ = open_port(local.port, receive_from_lwip);
    return result;
}

int datagram_socket::connect(const tm_sockaddr &address)
{
    remote = address;
    return port_ ? 0 : bind({});
}

void datagram_socket::close(bool)
{
    while (!memberships_.empty())
        leave(memberships_.back().group, memberships_.back().interface);
    port_.reset();
}

// --- sending

tm_interface *datagram_socket::route(const tm_sockaddr &to) const
{
    bool is_for_one_link =
        is_multicast(to) || (to.family == TM_AF_INET6 && tm_is_link_local(to.ipv6));
    if (!is_for_one_link)
        return route_to(to, device);
    if (device)
        return device;
    if (to.scope != 0)
        return tcpip_interface_by_index(to.scope);
    if (is_multicast(to) && options[TM_IP_MULTICAST_IF])
        return tcpip_interface_by_index(static_cast<unsigned>(options[TM_IP_MULTICAST_IF]));
    tm_interface *own = owner_of(to_lwip(local));
    return own ? own : default_multicast_interface(to.family);
}

int datagram_socket::send(byte_span data, const tm_sockaddr *to)
{
    if (!to && !remote)
        return -TM_EDESTADDRREQ;
    const tm_sockaddr &peer = to ? *to : *remote;
    if (is_wildcard(peer) || peer.port == 0)
        return -TM_EADDRNOTAVAIL;
    if (data.size() > longest_datagram)
        return -TM_EMSGSIZE;
    tm_interface *interface = route(peer);
    if (!interface)
        return -TM_ENETUNREACH;
    if (is_broadcast(peer, *interface) && !options[TM_SO_BROADCAST])
        return -TM_EPERM;
    if (interface->port.is_congested())
        return -TM_ENOBUFS;
    if (!port_) {
        if (int result = bind({}); result < 0)
            return result;
    }

    int hop_limit = options[is_multicast(peer) ? TM_IP_MULTICAST_TTL : TM_IP_TTL];
    bool loops =
        options[TM_IP_MULTICAST_LOOP] && tcpip_interface_index(interface) != loopback_index;
    int error = send_datagram({.interface = *interface,
                               .from = local,
                               .to = peer,
                               .hop_limit = static_cast<std::uint8_t>(hop_limit),
                               .loop_multicast = loops},
                              data);
    return error ? -error : static_cast<int>(data.size());
}

// --- receiving

void datagram_socket::receive_from_lwip(void *, udp_pcb *port, pbuf *packet,
                                        const ip_addr_t *source, u16_t source_port)
{
    pbuf_owner owned{packet};
    std::vector<std::uint8_t> data(packet->tot_len);
    pbuf_copy_partial(packet, data.data(), packet->tot_len, 0);
    distribute(interface_of(ip_current_input_netif()), from_lwip(*source, source_port),
               from_lwip(*ip_current_dest_addr(), port->local_port),
               ip_current_is_v6() ? IP6H_HOPLIM(ip6_current_header())
                                  : IPH_TTL(ip4_current_header()),
               std::move(data));
}

// A multicast or broadcast goes to every socket that wants it. A unicast goes to one: the one
// that is bound most narrowly.
void datagram_socket::distribute(const tm_interface &interface, const tm_sockaddr &from,
                                 const tm_sockaddr &to, std::uint8_t hop_limit,
                                 std::vector<std::uint8_t> data)
{
    datagram arrived{.data = std::move(data),
                     .from = from,
                     .info = {.destination = to,
                              .interface = tcpip_interface_index(&interface),
                              .hop_limit = hop_limit,
                              .is_unicast = !is_multicast(to) && !is_broadcast(to, interface)}};

    datagram_socket *best = nullptr;
    for (const socket_ptr &any : all_sockets()) {
        if (!any || any->type != TM_SOCK_DGRAM || any->local.port != to.port)
            continue;
        auto &candidate = static_cast<datagram_socket &>(*any);
        if (!candidate.wants(arrived, interface))
            continue;
        if (!arrived.info.is_unicast)
            candidate.enqueue(arrived);
        else if (!best || narrowness(candidate) > narrowness(*best))
            best = &candidate;
    }
    if (best)
        best->enqueue(arrived);
}

bool datagram_socket::wants(const datagram &arrived, const tm_interface &interface) const
{
    if (remote && !(same_host(*remote, arrived.from) && remote->port == arrived.from.port))
        return false;
    return serves(arrived.info.destination, &interface);
}

void datagram_socket::enqueue(const datagram &arrived)
{
    if (!queue_.empty() && queued_bytes_ >= static_cast<std::size_t>(options[TM_SO_RCVBUF]))
        return;
    queued_bytes_ += arrived.data.size() + datagram_overhead;
    queue_.push_back(arrived);
    report(*this, TM_CB_RECV);
}

int datagram_socket::receive(std::span<std::uint8_t> buffer, bool peek, tm_sockaddr &from,
                             tm_packet_info &info)
{
    if (queue_.empty())
        return -TM_EWOULDBLOCK;
    const datagram &oldest = queue_.front();
    std::size_t length = std::min(buffer.size(), oldest.data.size());
    std::copy_n(oldest.data.begin(), length, buffer.begin());
    from = oldest.from;
    info = oldest.info;
    if (!peek) {
        queued_bytes_ -= oldest.data.size() + datagram_overhead;
        queue_.pop_front();
    }
    return static_cast<int>(length);
}

int datagram_socket::conditions() const
{
    return TM_CB_WRITE_READY | (queue_.empty() ? 0 : TM_CB_RECV);
}

std::size_t datagram_socket::bytes_to_read() const
{
    return queue_.empty() ? 0 : queue_.front().data.size();
}

// --- multicast groups

auto datagram_socket::find_membership(const tm_sockaddr &group, const tm_interface *interface) const
    -> std::vector<membership>::const_iterator
{
    return std::ranges::find_if(memberships_, [&](const membership &joined) {
        return joined.interface == interface && same_host(joined.group, group);
    });
}

int datagram_socket::join(const tm_sockaddr &group, tm_interface *interface)
{
    if (!interface || !is_multicast(group))
        return -TM_EADDRNOTAVAIL;
    if (find_membership(group, interface) != memberships_.end())
        return -TM_EADDRINUSE;
    ip_addr_t address = zoned(group, *interface);
    err_t error = IP_IS_V6_VAL(address)
                      ? mld6_joingroup_netif(&interface->lwip, ip_2_ip6(&address))
                      : igmp_joingroup_netif(&interface->lwip, ip_2_ip4(&address));
    if (error == ERR_OK)
        memberships_.push_back({group, interface});
    return -result_of(error);
}

int datagram_socket::leave(const tm_sockaddr &group, tm_interface *interface)
{
    auto joined = find_membership(group, interface);
    if (joined == memberships_.end())
        return -TM_EADDRNOTAVAIL;
    ip_addr_t address = zoned(group, *interface);
    memberships_.erase(joined);
    if (IP_IS_V6_VAL(address))
        mld6_leavegroup_netif(&interface->lwip, ip_2_ip6(&address));
    else
        igmp_leavegroup_netif(&interface->lwip, ip_2_ip4(&address));
    return 0;
}

}  // namespace tcpip
