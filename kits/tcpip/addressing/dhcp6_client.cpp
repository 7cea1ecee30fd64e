#include "kits/tcpip/addressing/dhcp6_client.h"

#include <algorithm>

#include "kits/tcpip/sockets/datagram_socket.h"
#include "kits/tcpip/stack/interfaces.h"

namespace tcpip {
namespace {

// The group ff02::1:2.
constexpr tm_sockaddr all_servers{.family = TM_AF_INET6,
                                  .ipv6 = {0xFF, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 2},
                                  .port = 547};
constexpr std::uint32_t transaction_mask = 0xFFFFFF;
constexpr std::size_t most_addresses = 4;

constexpr unsigned solicits_before_report = 5;
constexpr unsigned most_requests = 10;
constexpr unsigned most_doublings = 12;  // of the wait for an answer
// Against servers that would keep the client spinning.
constexpr std::uint64_t restart_delay_ms = 1000;
constexpr std::uint64_t shortest_lease_time_s = 2;

// RFC 8415, section 7.6.
struct exchange {
    dhcp6_type type;
    std::uint64_t first_wait_ms;
    std::uint64_t longest_wait_ms;
    bool names_server = false;  // or else any server may answer
};
constexpr exchange solicit{
    .type = dhcp6_type::solicit, .first_wait_ms = 1000, .longest_wait_ms = 3'600'000};
constexpr exchange request{.type = dhcp6_type::request,
                           .first_wait_ms = 1000,
                           .longest_wait_ms = 30'000,
                           .names_server = true};
constexpr exchange renew{.type = dhcp6_type::renew,
                         .first_wait_ms = 10'000,
                         .longest_wait_ms = 600'000,
                         .names_server = true};
constexpr exchange rebind{
    .type = dhcp6_type::rebind, .first_wait_ms = 10'000, .longest_wait_ms = 600'000};

void set_time(deadline &time, std::uint64_t seconds)
{
    time.set_in(std::max(seconds, shortest_lease_time_s) * ms_per_second);
}

}  // namespace

void dhcp6_client::start()
{
    if (state_ == state::stopped)
        state_ = state::starting;
}

void dhcp6_client::abandon()
{
    state_ = state::stopped;
    next_send_ = renew_ = rebind_ = expire_ = {};
    entry_ = {};
    interface_.ipv6.remove_leased();
}

void dhcp6_client::start_over()
{
    abandon();
    state_ = state::starting;
    next_send_.set_in(restart_delay_ms);
}

void dhcp6_client::release()
{
    bool had_lease = has_lease();
    if (had_lease)
        give_back(dhcp6_type::release, addresses());
    abandon();
    if (had_lease)
        interface_.ipv6.report(TM_6_DEV_ADDR_ALL_RELEASED);
    report(TM_6_DHCP_EVENT_STOPPED);
}

void dhcp6_client::decline(const tm_in6_addr &address)
{
    give_back(dhcp6_type::decline, {address});
    std::erase_if(entry_.addresses, [&](const auto &leased) { return leased.address == address; });
    if (!entry_.addresses.empty())
        return;
    abandon();
    interface_.ipv6.report(TM_6_DEV_ADDR_ALL_DECLINED);
}

std::optional<tm_6_boot_entry> dhcp6_client::lease() const
{
    return has_lease() ? std::optional{entry_} : std::nullopt;
}

std::vector<tm_in6_addr> dhcp6_client::addresses() const
{
    std::vector<tm_in6_addr> all;
    for (const tm_6_boot_entry::leased &leased : entry_.addresses)
        all.push_back(leased.address);
    return all;
}

// --- sending

void dhcp6_client::begin_exchange(state next)
{
    state_ = next;
    transaction_ = random_word() & transaction_mask;
    began_ms_ = now_ms();
    sends_ = 0;
    transmit();
}

void dhcp6_client::transmit()
{
    const exchange &running = state_ == state::soliciting   ? solicit
                              : state_ == state::requesting ? request
                              : state_ == state::renewing   ? renew
                                                            : rebind;
    send({.type = running.type,
          .transaction = transaction_,
          .elapsed_ms = now_ms() - began_ms_,
          .server = running.names_server ? server_ : duid{},
          .addresses = addresses(),
          .fqdn = interface_.fqdn,
          .wishes = wishes});
    std::uint64_t wait_ms = std::min(running.first_wait_ms << std::min(sends_, most_doublings),
                                     running.longest_wait_ms);
    std::uint64_t jitter_ms = random_word() % (wait_ms / 10);
    next_send_.set_in(wait_ms + jitter_ms);
    ++sends_;
}

void dhcp6_client::retransmit()
{
    if (state_ == state::requesting && sends_ == most_requests) {
        report(TM_6_DHCP_EVENT_NO_SERVER);
        return start_over();
    }
    if (state_ == state::soliciting && sends_ == solicits_before_report)
        report(TM_6_DHCP_EVENT_SOLICIT_TIMEOUT);
    transmit();
}

void dhcp6_client::give_back(dhcp6_type how, std::vector<tm_in6_addr> given)
{
    send({.type = how,
          .transaction = random_word() & transaction_mask,
          .server = server_,
          .addresses = std::move(given)});
}

void dhcp6_client::send(dhcp6_request message)
{
    if (!interface_.ipv6.link_local_is_ready())
        return;
    message.client = duid_of(tcpip_interface_mac(&interface_));
    tm_sockaddr own{.family = TM_AF_INET6,
                    .ipv6 = interface_.ipv6.find(TM_6_MHOME_LINK_LOCAL)->address,
                    .port = client_port};
    send_datagram({.interface = interface_, .from = own, .to = all_servers, .hop_limit = 1},
                  write_dhcp6_request(message));
}

void dhcp6_client::tick()
{
    if (state_ == state::starting) {
        if (next_send_.left_ms() == 0 && interface_.ipv6.link_local_is_ready())
            begin_exchange(state::soliciting);
    } else if (expire_.expires()) {
        start_over();
    } else if (renew_.expires()) {
        begin_exchange(state::renewing);
    } else if (rebind_.expires()) {
        begin_exchange(state::rebinding);
    } else if (next_send_.expires()) {
        retransmit();
    }
}

// --- receiving

void dhcp6_client::receive(byte_span message, const tm_in6_addr &sender)
{
    std::optional<dhcp6_reply> reply = read_dhcp6_reply(message);
    if (state_ < state::soliciting || state_ == state::bound || !reply ||
        reply->transaction != transaction_ ||
        reply->client != duid_of(tcpip_interface_mac(&interface_)))
        return;
    reply->entry.server = sender;
    auto &offered = reply->entry.addresses;
    if (!reply->succeeded)
        offered.clear();
    offered.resize(std::min(offered.size(), most_addresses));

    if (state_ != state::soliciting) {
        if (reply->type == dhcp6_type::reply)
            take_reply(*reply);
    } else if (reply->type == dhcp6_type::advertise && !offered.empty()) {
        server_ = reply->server;
        entry_ = reply->entry;
        begin_exchange(state::requesting);
    }
}

void dhcp6_client::take_reply(const dhcp6_reply &reply)
{
    tm_6_boot_entry usable = reply.entry;
    usable.addresses.clear();
    for (const tm_6_boot_entry::leased &leased : reply.entry.addresses) {
        if (interface_.ipv6.add_or_update_leased(leased))
            usable.addresses.push_back(leased);
    }
    if (usable.addresses.empty()) {
        report(TM_6_DHCP_EVENT_NO_SERVER);
        return start_over();
    }
    report(has_lease() ? TM_6_DHCP_EVENT_LEASE_RENEWED : TM_6_DHCP_EVENT_INFO_RECEIVED);
    state_ = state::bound;
    server_ = reply.server;
    entry_ = usable;
    next_send_.clear();
    set_lease_times(reply);
}

// An infinite lifetime counts as its 136 years.
void dhcp6_client::set_lease_times(const dhcp6_reply &reply)
{
    using leased = tm_6_boot_entry::leased;
    std::uint64_t valid_s = std::ranges::max(entry_.addresses, {}, &leased::valid).valid;
    std::uint64_t preferred_s =
        std::ranges::min(entry_.addresses, {}, &leased::preferred).preferred;
    if (preferred_s == 0)
        preferred_s = valid_s;
    bool times_are_given = reply.renew_s != 0 && reply.renew_s <= reply.rebind_s;
    set_time(renew_, times_are_given ? reply.renew_s : preferred_s / 2);
    set_time(rebind_, times_are_given ? reply.rebind_s : preferred_s * 4 / 5);
    set_time(expire_, valid_s);
}

void dhcp6_client::report(tm_6_dhcp_event event)
{
    if (callback)
        interface_.port.reports.post(this, std::bind_front(callback, &interface_, event));
}

}  // namespace tcpip
