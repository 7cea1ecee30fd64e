#include "kits/tcpip/addressing/dhcp_client.h"

#include "kits/tcpip/ethernet/wire.h"
#include "kits/tcpip/stack/interfaces.h"

#include <lwip/prot/iana.h>

namespace tcpip {
namespace {

constexpr std::uint64_t longest_wait_ms = 64'000;
constexpr unsigned most_doublings = 6;  // of the wait for an answer
constexpr std::uint32_t jitter_ms = 1024;
constexpr std::uint64_t shortest_renewal_wait_ms = 60'000;

// The server's time if it lies before `limit_ms`, or else the usual one.
std::uint64_t time_before(std::uint64_t limit_ms, std::uint32_t given_s, std::uint64_t usual_ms)
{
    std::uint64_t given_ms = given_s * ms_per_second;
    return given_ms != 0 && given_ms < limit_ms ? given_ms : std::min(usual_ms, limit_ms);
}

}  // namespace

int dhcp_client::start(protocol chosen, tm_boot_callback callback)
{
    if (!tcpip_interface_is_open(&interface_))
        return TM_ENETDOWN;
    if (state_ != state::stopped)
        return TM_EALREADY;
    protocol_ = chosen;
    callback_ = callback;
    begin_exchange(state::selecting);
    return TM_EINPROGRESS;
}

void dhcp_client::stop()
{
    state_ = state::stopped;
    retransmit_ = renew_ = rebind_ = expire_ = {};
    interface_.port.reports.cancel(this);
}

void dhcp_client::release()
{
    if (has_lease() && protocol_ == protocol::dhcp)
        send({.type = dhcp_type::release,
              .transaction = random_word(),
              .mac = tcpip_interface_mac(&interface_),
              .own_address = entry_.address,
              .server = entry_.server},
             receiver::server);
    stop();
}

std::optional<tm_boot_entry> dhcp_client::lease(protocol asked) const
{
    return has_lease() && speaks(asked) ? std::optional{entry_} : std::nullopt;
}

// --- sending

void dhcp_client::begin_exchange(state next)
{
    state_ = next;
    if (next != state::requesting) {  // a request goes on with the offer's transaction
        transaction_ = random_word();
        began_ms_ = now_ms();
    }
    sends_ = 0;
    transmit();
}

void dhcp_client::transmit()
{
    std::uint64_t seconds = (now_ms() - began_ms_) / ms_per_second;
    dhcp_request request{.type = dhcp_type::request,
                         .transaction = transaction_,
                         .seconds =
                             static_cast<std::uint16_t>(std::min<std::uint64_t>(seconds, 0xFFFF)),
                         .mac = tcpip_interface_mac(&interface_),
                         .fqdn = interface_.fqdn,
                         .options = settings.options};
    if (state_ == state::selecting) {
        request.type = protocol_ == protocol::bootp ? dhcp_type::bootp : dhcp_type::discover;
        request.requested_address = settings.requested_address;
    } else if (state_ == state::requesting) {
        request.requested_address = entry_.address;
        request.server = entry_.server;
    } else {
        request.own_address = entry_.address;
    }
    send(request, state_ == state::renewing ? receiver::server : receiver::everybody);
    retransmit_.set_in(retransmission_delay_ms());
    ++sends_;
}

void dhcp_client::send(const dhcp_request &request, receiver to)
{
    bool to_server = to == receiver::server;
    send_udp_frame(interface_, to_server ? server_mac_ : broadcast_mac,
                   {.ipv4 = request.own_address, .port = LWIP_IANA_PORT_DHCP_CLIENT},
                   {.ipv4 = to_server ? entry_.server : TM_INADDR_BROADCAST,
                    .port = LWIP_IANA_PORT_DHCP_SERVER},
                   write_dhcp_request(request));
}

std::uint64_t dhcp_client::retransmission_delay_ms() const
{
    if (has_lease()) {
        const deadline &next_stage = state_ == state::renewing ? rebind_ : expire_;
        return std::max(next_stage.left_ms() / 2, shortest_renewal_wait_ms);
    }
    std::uint64_t wait_ms = settings.first_wait_s * ms_per_second
                            << std::min(sends_, most_doublings);
    return std::min(wait_ms, longest_wait_ms) + random_word() % jitter_ms;
}

void dhcp_client::tick()
{
    if (expire_.expires()) {
        give_up(TM_ETIMEDOUT);
    } else if (renew_.expires()) {
        begin_exchange(state::renewing);
    } else if (rebind_.expires()) {
        begin_exchange(state::rebinding);
    } else if (retransmit_.expires()) {
        if (has_lease() || sends_ < settings.most_sends)
            transmit();
        else
            give_up(TM_ETIMEDOUT);
    }
}

// --- receiving

void dhcp_client::receive(byte_span message, const tm_mac_addr &sender)
{
    std::optional<dhcp_reply> reply = read_dhcp_reply(message);
    if (state_ == state::stopped || state_ == state::bound || !reply ||
        reply->transaction != transaction_ || reply->mac != tcpip_interface_mac(&interface_))
        return;
    if (reply->type != dhcp_type::nak && !tm_is_host_address(reply->entry.address))
        return;

    if (protocol_ == protocol::bootp) {
        reply->entry.lease_ms = TM_INFINITE_LEASE;
        if (is_in_arp_cache(interface_, reply->entry.address))
            give_up(TM_EADDRINUSE);
        else
            bind(*reply);
    } else if (state_ != state::selecting) {
        take_answer(*reply, sender);
    } else if (reply->type == dhcp_type::offer) {
        entry_ = reply->entry;
        begin_exchange(state::requesting);
    }
}

// The answer to a request.
void dhcp_client::take_answer(const dhcp_reply &reply, const tm_mac_addr &sender)
{
    if (reply.type != dhcp_type::ack && reply.type != dhcp_type::nak)
        return;
    if (state_ == state::requesting && reply.entry.server != entry_.server)
        return;
    // A renewal can't change the address: the caller has to start over.
    if (reply.type == dhcp_type::nak || (has_lease() && reply.entry.address != entry_.address))
        return give_up(TM_EPERM);
    server_mac_ = sender;
    bind(reply);
}

void dhcp_client::bind(const dhcp_reply &reply)
{
    state_ = state::bound;
    entry_ = reply.entry;
    retransmit_ = renew_ = rebind_ = expire_ = {};
    if (std::uint64_t lease_ms = entry_.lease_ms; lease_ms != TM_INFINITE_LEASE) {
        std::uint64_t rebind_ms = time_before(lease_ms, reply.rebind_s, lease_ms * 7 / 8);
        renew_.set_in(time_before(rebind_ms, reply.renew_s, lease_ms / 2));
        rebind_.set_in(rebind_ms);
        expire_.set_in(lease_ms);
    }
    report(TM_ENOERROR);
}

void dhcp_client::give_up(int result)
{
    stop();
    report(result);
}

void dhcp_client::report(int result)
{
    if (callback_)
        interface_.port.reports.post(this, std::bind_front(callback_, &interface_, result));
}

}  // namespace tcpip
