#include "kits/tcpip/sockets/tcp_limits.h"

#include "kits/tcpip/sockets/stream_socket.h"
#include "kits/tcpip/stack/interfaces.h"

namespace tcpip {
namespace {

// Ends the longest idle connections of a kind until a further one is within the limit. `list` is
// lwIP's own pointer to the first connection, which changes when that one ends.
void make_room(tcp_pcb *const &list, bool (*is_of_kind)(const tcp_pcb &))
{
    for (;;) {
        unsigned count = 0;
        tcp_pcb *oldest = nullptr;
        for (tcp_pcb *pcb = list; pcb; pcb = pcb->next) {
            if (!is_of_kind(*pcb))
                continue;
            ++count;
            if (!oldest || tcp_ticks - pcb->tmr >= tcp_ticks - oldest->tmr)
                oldest = pcb;
        }
        if (count < most_socketless_connections)
            return;
        // A half-open one ends without a reset, since its peer's address may be forged.
        tcp_abandon(oldest, oldest->state != SYN_RCVD);
    }
}

tcp_pcb *find_connection(tcp_pcb *list, const tm_sockaddr &own, const tm_sockaddr &peer)
{
    for (tcp_pcb *pcb = list; pcb; pcb = pcb->next) {
        if (pcb->remote_port == peer.port && pcb->local_port == own.port &&
            from_lwip(pcb->local_ip, own.port) == own &&
            from_lwip(pcb->remote_ip, peer.port) == peer)
            return pcb;
    }
    return nullptr;
}

// True also when nobody listens, so that lwIP refuses the client.
bool make_room_in_backlog(const tm_sockaddr &own, const tm_interface &interface)
{
    for (tcp_pcb_listen *pcb = tcp_listen_pcbs.listen_pcbs; pcb; pcb = pcb->next) {
        auto &listener = *static_cast<stream_socket *>(pcb->callback_arg);
        if (listener.local.port == own.port && listener.serves(own, &interface))
            return listener.make_room_for_client();
    }
    return true;
}

bool admit_client(const tm_sockaddr &own, const tm_sockaddr &peer)
{
    if (!make_room_in_backlog(own, interface_of(ip_current_input_netif())))
        return false;
    // A client that uses its port again must not wait two minutes.
    if (tcp_pcb *earlier = find_connection(tcp_tw_pcbs, own, peer))
        tcp_abort(earlier);
    make_room_for_connection();
    return true;
}

// Sequence numbers that are half their range apart are neither before nor after each other, and
// lwIP aborts the program over such a segment.
bool is_ambiguous(u32_t sequence, const tcp_pcb &connection)
{
    constexpr u32_t half_range = 0x80000000, margin = 2 * TCP_WND;
    u32_t distance = sequence - connection.rcv_nxt;
    return distance >= half_range - margin && distance <= half_range + margin;
}

// Returns whether it has consumed the packet.
u8_t inspect_segment(void *, raw_pcb *, pbuf *packet, const ip_addr_t *source)
{
    tcp_hdr header;
    if (pbuf_copy_partial(packet, &header, sizeof header, ip_current_header_tot_len()) !=
        sizeof header)
        return false;
    tm_sockaddr own = from_lwip(*ip_current_dest_addr(), lwip_ntohs(header.dest));
    tm_sockaddr peer = from_lwip(*source, lwip_ntohs(header.src));

    bool passes = true;
    if (const tcp_pcb *connection = find_connection(tcp_active_pcbs, own, peer))
        passes =
            connection->state == SYN_SENT || !is_ambiguous(lwip_ntohl(header.seqno), *connection);
    else if ((TCPH_FLAGS(&header) & (TCP_SYN | TCP_ACK | TCP_RST)) == TCP_SYN)
        passes = admit_client(own, peer);
    if (!passes)
        pbuf_free(packet);
    return !passes;
}

}  // namespace

void start_tcp_limits()
{
    raw_recv(raw_new_ip_type(IPADDR_TYPE_ANY, IP_PROTO_TCP), inspect_segment, nullptr);
}

void make_room_for_connection()
{
    make_room(tcp_tw_pcbs, [](const tcp_pcb &) { return true; });
    make_room(tcp_active_pcbs, [](const tcp_pcb &pcb) { return pcb.state == SYN_RCVD; });
    make_room(tcp_active_pcbs, [](const tcp_pcb &pcb) { return !pcb.callback_arg; });
}

bool tcp_port_is_in_use(std::uint16_t port)
{
    for (const tcp_pcb *list : {tcp_active_pcbs, tcp_tw_pcbs}) {
        for (const tcp_pcb *pcb = list; pcb; pcb = pcb->next) {
            if (pcb->local_port == port)
                return true;
        }
    }
    return false;
}

}  // namespace tcpip
