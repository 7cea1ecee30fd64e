// Before it uses a name, the responder asks for that name three times. Its own answers are marked
// as tentative meanwhile. If another host answers, it keeps silent, and asks again when that answer
// has expired.
#include "common/services/discovery/llmnr/llmnr.h"

#include <algorithm>

#include "common/network/dns/dns_message.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/host_identity.h"
#include "common/network/sockets/udp_service.h"

namespace {

constexpr std::uint16_t llmnr_port = 5355;
constexpr std::uint16_t flag_conflict = 0x0400;
constexpr std::uint16_t flag_tentative = 0x0100;
constexpr std::uint32_t ttl_seconds = 30;

constexpr int checks = 3;
constexpr std::uint32_t check_interval_ms = 1000;
constexpr std::uint32_t conflict_wait_ms = ttl_seconds * 1000;

constexpr tm_sockaddr groups[] = {
    {.ipv4 = tm_ipv4(224, 0, 0, 252), .port = llmnr_port},
    {.family = TM_AF_INET6,
     .ipv6 = {0xFF, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 3},
     .port = llmnr_port},
};

enum class name_state { tentative, unique, taken };

struct {
    udp_service service;
    host_identity self;  // empty while the service is off
    name_state state = name_state::tentative;
    int checks_left = 0;
    std::uint16_t query_id = 0;
} llmnr;

dns_name own_name()
{
    return {llmnr.self.name, {}};
}

void set_state(name_state state)
{
    llmnr.state = state;
    host_set_link_name(net_service::llmnr, state == name_state::taken ? "" : llmnr.self.name);
}

// --- checking that the name is unique

void take_next_step()
{
    if (llmnr.checks_left == 0)
        return set_state(name_state::unique);
    --llmnr.checks_left;
    dns_message query{.id = llmnr.query_id, .questions = {{own_name(), dns_any}}};
    for (const tm_sockaddr &group : groups)
        llmnr.service.multicast(group, llmnr.self, dns_write_message(query));
    llmnr.service.set_timer(check_interval_ms);
}

void start_checking(name_state meanwhile)
{
    set_state(meanwhile);
    llmnr.checks_left = checks;
    ++llmnr.query_id;
    if (meanwhile == name_state::taken)
        llmnr.service.set_timer(conflict_wait_ms);
    else
        take_next_step();
}

// Of two hosts that check the same name, the one with the lower address keeps it. That is decided
// over IPv4 alone where there is an address, since IPv6 might favour the other host.
bool loses_tie(const tm_sockaddr &rival)
{
    const host_identity &self = llmnr.self;
    if (rival.family == TM_AF_INET)
        return dns_address_data(rival.ipv4) < dns_address_data(self.ipv4);
    return self.ipv4 == 0 && !self.ipv6.empty() && rival.ipv6 < self.ipv6.front();
}

void take_response(const dns_message &response, const tm_sockaddr &from)
{
    if (llmnr.state == name_state::unique || response.id != llmnr.query_id ||
        (response.flags & flag_tentative && !loses_tie(from)))
        return;
    if (llmnr.state != name_state::taken)
        NET_LOG(LOG_WARNING, "LLMNR: the name %s is in use\n", llmnr.self.name.c_str());
    start_checking(name_state::taken);
}

void follow_changes(bool is_enabled, bool link_was_reset)
{
    host_identity self = is_enabled ? current_host_identity() : host_identity{};
    if (self == llmnr.self && !link_was_reset)
        return;
    llmnr.self = self;
    start_checking(name_state::tentative);
}

// --- answers

// A type that the printer has no record of gets an answer without records.
void answer(const dns_message &query, const udp_datagram &received)
{
    const host_identity self = host_identity_on(received.info.interface);
    const dns_question &question = query.questions[0];
    dns_message response{query.id, dns_flag_response, {question}};
    if (llmnr.state == name_state::tentative)
        response.flags |= flag_tentative;
    auto add = [&](dns_type type, const auto &address) {
        if (question.type == type || question.type == dns_any)
            response.answers.push_back(
                {question.name, type, dns_class_internet, ttl_seconds, dns_address_data(address)});
    };
    if (self.ipv4 != 0)
        add(dns_a, self.ipv4);
    for (const tm_in6_addr &address : self.ipv6)
        add(dns_aaaa, address);
    llmnr.service.send(received.from, dns_write_message(response));
}

bool is_about_own_name(const dns_message &message)
{
    return (message.flags & dns_opcode_mask) == 0 && message.questions.size() == 1 &&
           message.questions[0].dns_class == dns_class_internet &&
           message.questions[0].name == own_name();
}

bool is_own_address(const tm_sockaddr &address)
{
    return address.family == TM_AF_INET ? address.ipv4 == llmnr.self.ipv4
                                        : std::ranges::count(llmnr.self.ipv6, address.ipv6) > 0;
}

void take_datagram(const udp_datagram &received)
{
    std::optional<dns_message> message = dns_read_message(received.data);
    if (!message || !is_about_own_name(*message) || is_own_address(received.from))
        return;
    if (message->is_response())
        return take_response(*message, received.from);
    if (received.info.is_unicast || llmnr.state == name_state::taken || !message->answers.empty() ||
        !message->authorities.empty())
        return;
    if (!(message->flags & flag_conflict))
        answer(*message, received);
    else if (llmnr.state == name_state::unique)  // a client has had answers from two hosts
        start_checking(name_state::tentative);
}

}  // namespace

void net_llmnr_init()
{
    llmnr.service.start({.name = "llmnr",
                         .is_enabled = [] { return net_service_is_enabled(net_service::llmnr); },
                         .port = llmnr_port,
                         .groups = groups,
                         .serves_guests = true,
                         .hop_limit = 255,
                         .on_datagram = take_datagram,
                         .on_change = follow_changes,
                         .on_timer = take_next_step});
}
