/*
 * Pings IPv4 hosts once a second and reports round-trip times through a callback. Opening a ping
 * sends the first request, and send_due_pings() sends the later ones as their deadlines expire.
 * lwIP shows incoming ICMP packets to look_for_reply(), which matches them to a session and only
 * queues count_reply(). That runs in settle(), where it may ask the kernel for the time and call
 * the user. Sessions are found by identifier at each step, because one may be closed between any
 * two of them.
 */
#include "kits/tcpip/tools/ping.h"

#include <algorithm>
#include <map>

#include "common/base/bytes/byte_writer.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/diagnostics.h"
#include "kits/tcpip/resolver.h"
#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/stack/interfaces.h"

#include <lwip/prot/icmp.h>

namespace {

constexpr std::size_t data_size = 56;
constexpr std::uint64_t interval_ms = 1000;

struct session {
    ip_addr_t host;
    tm_ping_callback callback;
    tm_ping_statistics statistics;
    tcpip::deadline next;
    std::uint32_t sent_tick = 0;
    bool awaits_reply = false;
    // The sum has 64 bits so that the average stays right in a long run.
    std::uint64_t total_ms = 0;
};

struct {
    raw_pcb *pcb = nullptr;
    std::map<std::uint16_t, session> sessions;  // by the identifier in their packets
    std::uint16_t next_identifier = 0;
} ping;

// `tick` is the current time. The callers ask the kernel for it before they use a session, because
// another thread may run in that call and close the session.
void send_request(std::uint16_t identifier, session &pinging, std::uint32_t tick)
{
    ++pinging.statistics.sent;
    std::array<std::uint8_t, sizeof(icmp_echo_hdr) + data_size> request{};
    byte_writer out{request};
    out.u8(ICMP_ECHO);
    out.u8(0);
    // Filled last, because the sum is taken over the whole request while these two bytes are 0.
    byte_writer checksum = out.reserve(2);
    out.be16(identifier);
    // Keeps the low 16 bits, so request 65537 carries 1. look_for_reply() cuts the count the same
    // way.
    out.be16(static_cast<std::uint16_t>(pinging.statistics.sent));
    // inet_chksum() returns the bytes in the packet's order, as a little-endian host reads them.
    checksum.le16(inet_chksum(request.data(), request.size()));

    pinging.sent_tick = tick;
    pinging.awaits_reply = true;
    // Set whether or not a packet can be allocated: a request that fails counts as sent, and the
    // next one follows after the usual interval.
    pinging.next.set_in(interval_ms);
    if (tcpip::pbuf_owner packet = tcpip::make_pbuf(PBUF_IP, request))
        raw_sendto(ping.pcb, packet.get(), &pinging.host);
}

void count_reply(std::uint16_t identifier)
{
    std::uint32_t tick = tx_time_get();
    // The session may have been closed since the reply was queued.
    auto found = ping.sessions.find(identifier);
    if (found == ping.sessions.end())
        return;
    session &pinging = found->second;
    tm_ping_statistics &times = pinging.statistics;
    // Unsigned, so it holds across a wrap of the tick: sent at 0xFFFFFFFF and answered at 2 makes
    // 3 ticks.
    times.last_ms = (tick - pinging.sent_tick) * TX_MSEC_PER_TICK;
    // `received` does not yet count this reply, so 0 means there is no earlier minimum to compare
    // with.
    times.min_ms = times.received == 0 ? times.last_ms : std::min(times.min_ms, times.last_ms);
    times.max_ms = std::max(times.max_ms, times.last_ms);
    pinging.total_ms += times.last_ms;
    ++times.received;
    // Rounds down: 10 ms and 15 ms give 12. The count was raised just before, so it is not 0.
    times.average_ms = static_cast<std::uint32_t>(pinging.total_ms / times.received);
    if (pinging.callback)
        pinging.callback(tm_ping_statistics{times});  // a copy, since it may close the session
}

// Leaves every packet to lwIP.
u8_t look_for_reply(void *, raw_pcb *, pbuf *packet, const ip_addr_t *source)
{
    icmp_echo_hdr reply;
    // A raw callback sees the packet from its IP header on, so the ICMP header lies behind that. A
    // packet too short for it is passed over.
    if (pbuf_copy_partial(packet, &reply, sizeof reply, ip_current_header_tot_len()) !=
        sizeof reply)
        return false;
    auto found = ping.sessions.find(lwip_ntohs(reply.id));
    if (reply.type != ICMP_ER || found == ping.sessions.end())
        return false;
    session &pinging = found->second;
    // Only the first answer to the latest request counts. A later answer to an older one would be
    // measured against the wrong `sent_tick`.
    if (pinging.awaits_reply && ip_addr_cmp(source, &pinging.host) &&
        lwip_ntohs(reply.seqno) == static_cast<std::uint16_t>(pinging.statistics.sent)) {
        pinging.awaits_reply = false;
        tcpip::when_settling(std::bind_front(count_reply, found->first));
    }
    return false;
}

}  // namespace

void tcpip::send_due_pings()
{
    if (ping.sessions.empty())
        return;
    // Read once before the loop: a kernel call inside it could let another thread erase the
    // session being visited.
    std::uint32_t tick = tx_time_get();
    for (auto &[identifier, pinging] : ping.sessions) {
        if (pinging.next.expires())
            send_request(identifier, pinging, tick);
    }
}

int tfPingOpenStart(const char *host, tm_ping_callback callback)
{
    tm_sockaddr address{.ipv4 = inet_addr_or_zero(host)};
    if (address.ipv4 == 0) {
        if (int error = tfDnsGetHostByName(host, &address.ipv4))
            return tcpip::fail_call(error);
    }
    // Checked before a session exists, so a failure leaves nothing to close.
    if (!tcpip::route_to(address))
        return tcpip::fail_call(TM_ENETUNREACH);
    // One raw pcb serves all sessions and stays when they close.
    if (!ping.pcb) {
        ping.pcb = raw_new(IP_PROTO_ICMP);
        raw_recv(ping.pcb, look_for_reply, nullptr);
    }

    // Runs settle() on return, after the request is queued, so that it goes out at once.
    tcpip::settle_on_return settle;
    std::uint32_t tick = tx_time_get();
    std::uint16_t identifier = ping.next_identifier++;
    session &started = ping.sessions[identifier];
    started = {.host = tcpip::to_lwip(address), .callback = callback};
    send_request(identifier, started, tick);
    return identifier;
}

int tfPingClose(int number)
{
    // Negative numbers are refused before the cast, which would turn -1 into 65535.
    return number >= 0 && ping.sessions.erase(static_cast<std::uint16_t>(number)) ? TM_ENOERROR
                                                                                  : TM_ENOENT;
}
