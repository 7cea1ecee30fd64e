/*
 * Answers SNMP requests one datagram at a time. take_datagram decodes each one and checks its
 * community, answer builds the reply from a view of the registered groups, and encode makes it fit
 * the configured size before it is sent. Configuration, groups and counters share the one `agent`
 * object, which net_snmp_init has to fill before the service starts.
 */
#include "common/services/snmp/snmp.h"

#include <algorithm>

#include "common/network/sockets/udp_service.h"
#include "common/services/snmp/mib.h"

namespace {

// Bounds the work for a bulk request. No response has room for so many.
constexpr std::size_t most_bindings = 128;

struct {
    udp_service service;
    net_snmp_config config;
    std::vector<mib_group> groups;

    std::uint32_t received = 0;
    std::uint32_t sent = 0;
    std::uint32_t bad_communities = 0;
    std::uint32_t unreadable = 0;
} agent;

// MIB-II's group "snmp".
void read_own_counters(mib_writer &out)
{
    // The objects keep their numbers from MIB-II, which leaves gaps at 3 and 5.
    out.scalars({}, {{1, mib_counter(agent.received)},
                     {2, mib_counter(agent.sent)},
                     {4, mib_counter(agent.bad_communities)},
                     {6, mib_counter(agent.unreadable)}});
}

bool is_exception(const snmp_binding &binding)
{
    // Depends on the order of snmp_type: what compares at or above no_such_object counts as an
    // exception.
    return binding.value.type >= snmp_type::no_such_object;
}

snmp_message response_to(const snmp_message &request, std::vector<snmp_binding> bindings,
                         std::int32_t error = snmp_no_error, std::int32_t index = 0)
{
    return {
        request.version, request.community,  snmp_operation::response, request.request_id, error,
        index,           std::move(bindings)};
}

snmp_message answer_get(const snmp_message &request, mib_view &view)
{
    std::vector<snmp_binding> found;
    for (const snmp_binding &asked : request.bindings) {
        found.push_back(request.operation == snmp_operation::get ? view.get(asked.name)
                                                                 : view.get_next(asked.name));
        // Version 1 has no exception values, so the first name that fails turns the whole reply
        // into an error with the request's own bindings. The index counts from 1: when the second
        // name fails, `found` already holds 2 entries.
        if (request.version == snmp_version::v1 && is_exception(found.back()))
            return response_to(request, request.bindings, snmp_no_such_name,
                               static_cast<std::int32_t>(found.size()));
    }
    return response_to(request, found);
}

snmp_message answer_get_bulk(const snmp_message &request, mib_view &view)
{
    auto count = static_cast<std::int32_t>(request.bindings.size());
    // A bulk request carries its two counts in the error fields. Clamping keeps first_repeater
    // within the bindings: of 3 names, -1 gives 0 and 10 gives 3. Negative repetitions run no
    // round.
    const std::int32_t non_repeaters = std::clamp(request.error_status, 0, count),
                       repetitions = request.error_index;
    auto first_repeater = request.bindings.begin() + non_repeaters;
    std::vector<snmp_binding> found, repeaters{first_repeater, request.bindings.end()};
    for (auto asked = request.bindings.begin(); asked != first_repeater; ++asked)
        found.push_back(view.get_next(asked->name));
    // The limit is checked between rounds, so a round is finished once begun: 3 repeaters alone
    // stop at 129 bindings. Without repeaters all_of is true at once, and the loop doesn't run.
    for (std::int32_t round = 0; round < repetitions && found.size() < most_bindings &&
                                 !std::ranges::all_of(repeaters, is_exception);
         ++round) {
        for (snmp_binding &repeater : repeaters) {
            // Each round goes on from the name that the last one found.
            repeater = view.get_next(repeater.name);
            found.push_back(repeater);
        }
    }
    return response_to(request, found);
}

std::optional<snmp_message> answer(const snmp_message &request)
{
    mib_view view{agent.groups};
    constexpr std::int32_t first_binding = 1;
    bool is_v1 = request.version == snmp_version::v1;
    if (request.operation == snmp_operation::get || request.operation == snmp_operation::get_next)
        return answer_get(request, view);
    if (request.operation == snmp_operation::get_bulk && !is_v1)
        return answer_get_bulk(request, view);
    if (request.operation == snmp_operation::set)
        return response_to(request, request.bindings, is_v1 ? snmp_no_such_name : snmp_not_writable,
                           first_binding);
    // Other operations, and a bulk request in version 1, get no reply at all.
    return std::nullopt;
}

// A bulk response is shortened until it fits; any other becomes an error.
std::vector<std::uint8_t> encode(snmp_message response, const snmp_message &request)
{
    // Ends because bindings shrink to none, as in 128, 96, 72 and at last 1 to 0, after which a
    // bulk response becomes an error too. An error that doesn't fit either is returned as no
    // bytes.
    for (;;) {
        std::vector<std::uint8_t> bytes = snmp_encode(response, agent.config.longest_response);
        if (!bytes.empty() || response.error_status == snmp_too_big)
            return bytes;
        if (request.operation == snmp_operation::get_bulk && !response.bindings.empty())
            response.bindings.resize(response.bindings.size() * 3 / 4);
        else if (request.version == snmp_version::v1)
            response = response_to(request, request.bindings, snmp_too_big);
        else
            response = response_to(request, {}, snmp_too_big);
    }
}

void take_datagram(const udp_datagram &received)
{
    ++agent.received;
    std::optional<snmp_message> request = snmp_decode(received.data);
    if (!request) {
        ++agent.unreadable;
        return;
    }
    if (!net_snmp_community_matches(request->community)) {
        ++agent.bad_communities;
        return;
    }
    std::optional<snmp_message> response = answer(*request);
    std::vector<std::uint8_t> bytes =
        response ? encode(*response, *request) : std::vector<std::uint8_t>{};
    // Nothing is sent or counted when there is no answer, or when even the error had no room.
    if (bytes.empty())
        return;
    ++agent.sent;
    agent.service.send(received.from, bytes);
}

}  // namespace

void net_snmp_init()
{
    // The configuration comes first, since the groups and the port depend on it. The service comes
    // last, since take_datagram uses both.
    net_snmp_oem_config(&agent.config);
    agent.groups = mib2_groups(agent.config.enterprise);
    agent.groups.push_back({{1, 3, 6, 1, 2, 1, 11}, read_own_counters});
    std::ranges::copy(printer_groups(agent.config.enterprise), std::back_inserter(agent.groups));
    agent.service.start({.name = "snmp",
                         .is_enabled = [] { return net_service_is_enabled(net_service::snmp); },
                         .port = agent.config.port,
                         .on_datagram = take_datagram});
}
