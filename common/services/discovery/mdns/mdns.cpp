// The responder first probes whether its names are free, three times 250 ms apart, and takes others
// when they aren't. Then it announces its records twice, and answers queries. A new name, a new
// link or a record of another host that contradicts one of ours makes it probe again.
//
// All that is for the main interface. Guests of the printer's own Wi-Fi network only get answers,
// with the names that are in use and the address that they reach.
#include "common/services/discovery/mdns/mdns.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "common/base/random/random.h"
#include "common/base/text/str.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/udp_service.h"
#include "common/services/discovery/mdns/mdns_answers.h"
#include "common/settings/oid/oid_names.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint16_t mdns_port = 5353;
constexpr tm_sockaddr groups[] = {
    {.ipv4 = tm_ipv4(224, 0, 0, 251), .port = mdns_port},
    {.family = TM_AF_INET6,
     .ipv6 = {0xFF, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFB},
     .port = mdns_port},
};

constexpr int probes = 3;
constexpr int announcements = 2;
constexpr std::uint32_t probe_interval_ms = 250;
constexpr std::uint32_t announce_interval_ms = 1000;
constexpr std::uint32_t lost_tie_wait_ms = 1000;
constexpr int most_quick_conflicts = 15;
constexpr std::uint32_t slow_probe_wait_ms = 5000;
constexpr std::uint32_t shared_answer_wait_ms = 20;
constexpr std::uint32_t answer_jitter_ms = 100;
constexpr std::uint32_t known_answers_wait_ms = 400;  // for the rest of a truncated query
constexpr std::uint32_t repeat_interval_ms = 1000;    // of one record on one side of the link

struct sent_record {
    dns_record record;
    std::uint32_t at_ms;
};

// The IPv4 and the IPv6 side of the link.
struct link_side {
    std::vector<dns_record> delayed_answers;
    std::vector<sent_record> recently_sent;
};

struct {
    udp_service service;
    net_mdns_oem_callbacks product;
    bool announces_again = false;

    host_identity self;
    mdns_names chosen;         // by the user
    unsigned host_number = 1;  // raised by each conflict, and shown from 2 on
    unsigned instance_number = 1;
    int conflicts = 0;  // since the last probing that succeeded

    mdns_zone zone;
    mdns_zone announced;  // what others may have in their caches
    int probes_left = 0;
    bool is_probing = false;
    int announcements_left = 0;
    std::optional<std::uint32_t> next_step_ms, answers_due_ms;
    link_side sides[std::size(groups)];
} mdns;

// The index in `groups` and mdns.sides.
std::size_t side_of(const tm_sockaddr &address)
{
    return address.family == TM_AF_INET6 ? 1 : 0;
}

std::uint32_t now_ms()
{
    return tx_time_get() * TX_MSEC_PER_TICK;
}

std::int32_t ms_until(std::uint32_t time_ms)
{
    return static_cast<std::int32_t>(time_ms - now_ms());
}

void arm_timer()
{
    std::optional<std::int32_t> soonest;
    for (auto due : {mdns.next_step_ms, mdns.answers_due_ms}) {
        if (due)
            soonest = std::min(soonest.value_or(INT32_MAX), ms_until(*due));
    }
    if (soonest)
        mdns.service.set_timer(std::max<std::int32_t>(*soonest, TX_MSEC_PER_TICK));
}

void schedule(std::optional<std::uint32_t> &due, std::uint32_t wait_ms)
{
    due = now_ms() + wait_ms;
    arm_timer();
}

// --- sending

void multicast(std::size_t side, const dns_message &message)
{
    mdns.service.multicast(groups[side], mdns.self, dns_write_message(message));
}

void multicast_everywhere(const std::vector<dns_record> &records)
{
    for (const dns_message &response : mdns_pack_responses({}, records)) {
        for (std::size_t side = 0; side < std::size(groups); ++side)
            multicast(side, response);
    }
}

// Leaves out the records that were sent there within `interval_ms`.
void multicast_answers(std::size_t side, std::vector<dns_record> answers, std::uint32_t interval_ms)
{
    std::vector<sent_record> &recent = mdns.sides[side].recently_sent;
    std::erase_if(recent, [](const sent_record &sent) {
        return now_ms() - sent.at_ms >= repeat_interval_ms;
    });
    std::erase_if(answers, [&](const dns_record &answer) {
        return std::ranges::any_of(recent, [&](const sent_record &sent) {
            return now_ms() - sent.at_ms < interval_ms && mdns_same_record(sent.record, answer);
        });
    });
    for (const dns_record &answer : answers)
        recent.push_back({answer, now_ms()});
    for (const dns_message &response : mdns_pack_responses(mdns.zone, answers))
        multicast(side, response);
}

// --- names

// The name with a number that is above 1, cut to fit a label.
std::string numbered(const std::string &name, unsigned number, const char *before,
                     const char *after)
{
    std::string suffix = number == 1 ? "" : before + std::to_string(number) + after;
    return std::string{str_cut_utf8(name, dns_longest_label - suffix.size())} + suffix;
}

mdns_names names_in_use()
{
    return {numbered(mdns.chosen.host, mdns.host_number, "-", ""),
            numbered(mdns.chosen.instance, mdns.instance_number, " (", ")")};
}

// Runs in the reader's thread, perhaps before the responder has seen a new setting.
int get_instance_name(oid_t, std::uint32_t, oid_reply &reply)
{
    std::string name = net_bonjour_name();
    return reply.put(name == mdns.chosen.instance ? names_in_use().instance : name);
}

constexpr oid_callback_entry_t mdns_oids[] = {
    {OID_NETWORK_BONJOUR_SERVICE_NAME_WITH_PREFIX, get_instance_name},
};

void publish_host_name(bool is_enabled)
{
    host_set_link_name(net_service::bonjour, is_enabled ? names_in_use().host + ".local" : "");
}

// The records that a probe proposes. Reverse names follow from addresses, which were checked
// already.
bool is_probed(const dns_record &record)
{
    return mdns_is_unique(record) && record.type != dns_ptr;
}

bool has_probed_name(const mdns_zone &zone, const dns_name &name)
{
    return std::ranges::any_of(
        zone, [&](const dns_record &own) { return is_probed(own) && own.name == name; });
}

std::vector<dns_name> probed_names()
{
    std::vector<dns_name> names;
    for (const dns_record &record : mdns.zone) {
        if (is_probed(record) && std::ranges::find(names, record.name) == names.end())
            names.push_back(record.name);
    }
    return names;
}

void start_probing(std::uint32_t wait_ms)
{
    mdns.is_probing = true;
    mdns.probes_left = probes;
    schedule(mdns.next_step_ms,
             mdns.conflicts > most_quick_conflicts ? slow_probe_wait_ms : wait_ms);
}

void send_probes()
{
    for (const dns_name &name : probed_names()) {
        dns_message probe{.questions = {{name, dns_any}}};
        for (dns_record record : mdns.zone) {
            record.dns_class = dns_class_internet;
            if (record.name == name)
                probe.authorities.push_back(record);
        }
        for (std::size_t side = 0; side < std::size(groups); ++side)
            multicast(side, probe);
    }
}

void take_next_step()
{
    if (mdns.probes_left > 0) {
        --mdns.probes_left;
        send_probes();
        return schedule(mdns.next_step_ms, probe_interval_ms);
    }
    if (std::exchange(mdns.is_probing, false)) {
        mdns.conflicts = 0;
        mdns.announcements_left = announcements;
    }
    mdns.announced = mdns.zone;
    multicast_everywhere(mdns.zone);
    if (--mdns.announcements_left > 0)
        schedule(mdns.next_step_ms, announce_interval_ms);
}

// Says goodbye to the announced records that `zone` doesn't have, and makes it the zone.
void replace_zone(mdns_zone zone)
{
    std::vector<dns_record> gone;
    std::erase_if(mdns.announced, [&](dns_record record) {
        if (mdns_contains(zone, record))
            return false;
        record.ttl = 0;
        record.dns_class = dns_class_internet;
        gone.push_back(record);
        return true;
    });
    multicast_everywhere(gone);
    for (link_side &each : mdns.sides)
        each.delayed_answers.clear();
    mdns.zone = std::move(zone);
}

void follow_changes(bool is_enabled, bool link_was_reset)
{
    host_identity before = std::exchange(mdns.self, current_host_identity());
    mdns_names chosen{mdns.self.name, net_bonjour_name()};
    if (chosen.host != mdns.chosen.host)
        mdns.host_number = 1;
    if (chosen.instance != mdns.chosen.instance)
        mdns.instance_number = 1;
    mdns.chosen = chosen;
    publish_host_name(is_enabled);

    mdns_zone zone =
        is_enabled ? mdns_build_zone(names_in_use(), mdns.self, mdns.product) : mdns_zone{};
    bool has_new_name = std::ranges::any_of(zone, [](const dns_record &record) {
        return is_probed(record) && !has_probed_name(mdns.zone, record.name);
    });
    bool has_new_network = link_was_reset || before.ipv4 != mdns.self.ipv4 ||
                           before.ipv6.empty() != mdns.self.ipv6.empty();
    bool has_news = std::exchange(mdns.announces_again, false) ||
                    !std::ranges::equal(zone, mdns.zone, mdns_same_record);
    replace_zone(std::move(zone));

    if (mdns.zone.empty()) {
        mdns.next_step_ms.reset();
    } else if (has_new_name || has_new_network) {
        start_probing(utils_rand() % probe_interval_ms);
    } else if (has_news && !mdns.is_probing) {
        mdns.announcements_left = announcements;
        schedule(mdns.next_step_ms, 0);
    }
}

void rename(bool host_is_taken, bool instance_is_taken)
{
    if (host_is_taken)
        ++mdns.host_number;
    if (instance_is_taken)
        ++mdns.instance_number;
    ++mdns.conflicts;
    publish_host_name(true);
    mdns_names names = names_in_use();
    LOG_LINE(net_log_mdns, LOG_NOTICE, "MDNS: name conflict, trying \"%s\" on %s.local\n",
             names.instance.c_str(), names.host.c_str());
    // A goodbye to a pointer would now remove the other host's service from the caches.
    std::erase_if(mdns.announced, [](const dns_record &record) { return !mdns_is_unique(record); });
    replace_zone(mdns_build_zone(names, mdns.self, mdns.product));
    start_probing(0);
}

// --- what others send

bool contradicts_zone(const dns_record &other)
{
    if (other.ttl == 0 || other.type == dns_nsec || mdns_contains(mdns.zone, other))
        return false;
    return std::ranges::any_of(mdns.zone, [&](const dns_record &own) {
        return is_probed(own) && own.name == other.name &&
               (mdns.is_probing || own.type == other.type);
    });
}

void take_response(const dns_message &response)
{
    dns_name host = mdns_host_name(names_in_use());
    bool host_is_taken = false, instance_is_taken = false;
    for (auto *section : {&response.answers, &response.additionals}) {
        for (const dns_record &record : *section) {
            if (!contradicts_zone(record))
                continue;
            if (record.name == host)
                host_is_taken = true;
            else
                instance_is_taken = true;
        }
    }
    if (!host_is_taken && !instance_is_taken)
        return;
    if (!mdns.is_probing) {
        ++mdns.conflicts;
        start_probing(utils_rand() % probe_interval_ms);
    } else if (mdns.probes_left < probes) {  // an earlier one isn't an answer to this name's probe
        rename(host_is_taken, instance_is_taken);
    }
}

// When two hosts probe for a name at once, the one whose records sort later may go on.
bool loses_tie(const dns_message &probe)
{
    auto sorted_records = [](const std::vector<dns_record> &records, const dns_name &name) {
        std::vector<std::tuple<std::uint16_t, std::string>> sorted;
        for (const dns_record &record : records) {
            if (record.name == name)
                sorted.emplace_back(record.type, record.data);
        }
        std::ranges::sort(sorted);
        return sorted;
    };
    return std::ranges::any_of(probed_names(), [&](const dns_name &name) {
        return sorted_records(mdns.zone, name) < sorted_records(probe.authorities, name);
    });
}

void answer_by_multicast(std::size_t side, const dns_message &query,
                         const std::vector<dns_record> &answers)
{
    bool is_truncated = query.flags & dns_flag_truncated;
    // A probe is answered even if the record was sent a moment ago: its sender would take the name.
    if (!is_truncated && std::ranges::all_of(answers, mdns_is_unique))
        return multicast_answers(side, answers, query.authorities.empty() ? repeat_interval_ms : 0);

    // Other hosts answer too, so each waits for a random time.
    std::vector<dns_record> &delayed = mdns.sides[side].delayed_answers;
    for (const dns_record &answer : answers) {
        if (!mdns_contains(delayed, answer))
            delayed.push_back(answer);
    }
    if (!mdns.answers_due_ms)
        schedule(mdns.answers_due_ms,
                 (is_truncated ? known_answers_wait_ms : shared_answer_wait_ms) +
                     utils_rand() % answer_jitter_ms);
}

bool wants_unicast(const dns_message &query, const udp_datagram &received)
{
    return received.info.is_unicast ||
           std::ranges::all_of(query.questions, [](const dns_question &question) {
               return question.dns_class & mdns_unicast_wanted;
           });
}

// Returns false when the answers must be multicast.
bool answer_by_unicast(const mdns_zone &zone, const dns_message &query,
                       const std::vector<dns_record> &answers, const udp_datagram &received)
{
    if (received.from.port != mdns_port) {
        mdns.service.send(received.from,
                          dns_write_message(mdns_legacy_response(zone, query, answers)));
        return true;
    }
    if (!wants_unicast(query, received))
        return false;
    for (dns_message &response : mdns_pack_responses(zone, answers)) {
        response.id = query.id;
        mdns.service.send(received.from, dns_write_message(response));
    }
    return true;
}

void take_query(const dns_message &query, const udp_datagram &received)
{
    if (mdns.is_probing && !query.authorities.empty() && loses_tie(query))
        return start_probing(lost_tie_wait_ms);

    std::size_t side = side_of(received.from);
    if (query.questions.empty())  // the rest of a truncated query
        std::erase_if(mdns.sides[side].delayed_answers,
                      [&](const dns_record &record) { return mdns_is_known(query, record); });
    // While it probes, the names aren't ours yet.
    std::vector<dns_record> answers =
        mdns_find_answers(mdns.is_probing ? mdns_zone{} : mdns.zone, query);
    if (!answers.empty() && !answer_by_unicast(mdns.zone, query, answers, received))
        answer_by_multicast(side, query, answers);
}

void take_query_of_guest(const dns_message &query, const udp_datagram &received,
                         const host_identity &self)
{
    const mdns_zone zone = mdns_build_zone(names_in_use(), self, mdns.product);
    const std::vector<dns_record> answers = mdns_find_answers(zone, query);
    if (answers.empty() || answer_by_unicast(zone, query, answers, received))
        return;
    for (const dns_message &response : mdns_pack_responses(zone, answers))
        mdns.service.multicast(groups[side_of(received.from)], self, dns_write_message(response));
}

// A multicast can't have crossed a router; a unicast can.
bool is_from_the_link(const udp_datagram &received, const host_identity &self)
{
    const tm_sockaddr &from = received.from;
    if (!received.info.is_unicast)
        return true;
    if (from.family == TM_AF_INET)
        return ((from.ipv4 ^ self.ipv4) & self.ipv4_mask) == 0;
    return std::ranges::any_of(self.ipv6, [&](const tm_in6_addr &own) {
        constexpr std::size_t prefix_bytes = 8;
        return std::equal(own.begin(), own.begin() + prefix_bytes, from.ipv6.begin());
    });
}

void take_datagram(const udp_datagram &received)
{
    const bool is_guest = received.info.interface != mdns.self.interface;
    const host_identity self = is_guest ? host_identity_on(received.info.interface) : mdns.self;
    std::optional<dns_message> message = dns_read_message(received.data);
    if (!message || message->flags & (dns_opcode_mask | dns_rcode_mask) ||
        !is_from_the_link(received, self))
        return;
    if (is_guest && !message->is_response())
        take_query_of_guest(*message, received, self);
    if (is_guest || mdns.zone.empty())
        return;
    if (!message->is_response())
        take_query(*message, received);
    else if (received.from.port == mdns_port)
        take_response(*message);
}

void do_what_is_due()
{
    auto take_if_due = [](std::optional<std::uint32_t> &due) {
        if (!due || ms_until(*due) > 0)
            return false;
        due.reset();
        return true;
    };
    if (take_if_due(mdns.next_step_ms))
        take_next_step();
    if (take_if_due(mdns.answers_due_ms)) {
        for (std::size_t side = 0; side < std::size(groups); ++side)
            multicast_answers(side, std::exchange(mdns.sides[side].delayed_answers, {}),
                              repeat_interval_ms);
    }
    arm_timer();
}

}  // namespace

void net_mdns_init()
{
    net_mdns_config(&mdns.product);
    oid_register(mdns_oids);
    mdns.service.start({.name = "mdns",
                        .is_enabled = [] { return net_service_is_enabled(net_service::bonjour); },
                        .port = mdns_port,
                        .groups = groups,
                        .serves_guests = true,
                        .hop_limit = 255,
                        .on_datagram = take_datagram,
                        .on_change = follow_changes,
                        .on_timer = do_what_is_due});
}

void mdns_force_reregistration()
{
    mdns.announces_again = true;
    mdns.service.update();
}

int net_mdns_var_restore_defaults()
{
    net_set_bonjour_name({});
    return net_service_set_enabled(net_service::bonjour, true);
}
