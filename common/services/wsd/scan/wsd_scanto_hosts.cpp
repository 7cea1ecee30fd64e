// wsd_scanto_hosts.cpp: which computers and destinations there are, and who follows them.
#include <algorithm>
#include <cstdio>

#include "common/services/wsd/scan/wsd_scan_ticket.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr wsd_handle host_list = 0;  // in place of a host: the hosts themselves are followed

struct browse_t {
    wsd_handle browse;
    wsd_handle host;  // whose services are followed, or host_list
    wsd_browse_callback callback;
    const char *context;
};

// The functions in this namespace that use it expect the caller to hold the lock. Hosts, services
// and browses draw their handles from the one counter, so a host's handle isn't also that of a
// service or a browse. It is incremented before use, which leaves 0 free for host_list and for
// "none".
struct {
    tx_mutex lock{.name = "wscn_scan_dest_list"};
    std::vector<wsd_scan_dest_t> destinations;  // by name
    std::vector<wsd_scanto_host_t> hosts;       // newest first
    std::vector<browse_t> browses;
    wsd_handle last_handle = 0;
    std::uint32_t last_token = 0;
} known;

// What is between "//" and the port. An IPv6 address stands in brackets.
std::string get_host(std::string_view address)
{
    address.remove_prefix(std::min(address.find("//") + 2, address.size()));
    // The path is cut off first, so that a colon or bracket in it can't be mistaken for part of
    // the host.
    address = address.substr(0, address.find('/'));
    // The colons inside an IPv6 address would end the search for the port too early, so a closing
    // bracket takes precedence. The brackets stay in the result.
    std::size_t bracket = address.find(']');
    return std::string{bracket == address.npos ? address.substr(0, address.find(':'))
                                               : address.substr(0, bracket + 1)};
}

void report(wsd_handle followed_host, wsd_handle handle, wsd_browse operation)
{
    // The callbacks run with the lock held and in the middle of this loop. One that started or
    // stopped a browse would change the vector being walked.
    for (const browse_t &browse : known.browses) {
        if (browse.host == followed_host)
            browse.callback(handle, operation, browse.context);
    }
}

wsd_handle find_or_add_host(const std::string &ip_addr)
{
    auto found = std::ranges::find(known.hosts, ip_addr, &wsd_scanto_host_t::ip_addr);
    if (found != known.hosts.end())
        return found->host;
    wsd_handle host = ++known.last_handle;
    // Inserted at the front, which keeps the newest first. The host has no destination yet when it
    // is reported, so add() has to follow with one.
    known.hosts.insert(known.hosts.begin(), {host, ip_addr});
    report(host_list, host, wsd_browse::added);
    return host;
}

// A computer that names a destination again replaces it.
void add(wsd_scan_dest_t destination)
{
    // Has to come first, as the comparison below goes by the host's handle.
    destination.host = find_or_add_host(get_host(destination.address));
    auto same = std::ranges::find_if(known.destinations, [&](const wsd_scan_dest_t &each) {
        return each.host == destination.host && each.scan_dest == destination.scan_dest &&
               each.client_context == destination.client_context;
    });
    if (same != known.destinations.end()) {
        // The handle is kept, so whoever holds it can go on using it, and nothing is reported. The
        // name is the same, so the order holds too. The entry now belongs to the new subscription,
        // and the end of the old one no longer removes it.
        destination.service = same->service;
        *same = std::move(destination);
        return;
    }
    destination.service = ++known.last_handle;
    report(destination.host, destination.service, wsd_browse::added);
    // Finds the first name that isn't less than the new one, so the list stays sorted without
    // another pass. Among equal names the newest comes first.
    auto place = std::ranges::lower_bound(known.destinations, destination.scan_dest, {},
                                          &wsd_scan_dest_t::scan_dest);
    known.destinations.insert(place, std::move(destination));
}

void remove(std::vector<wsd_scan_dest_t>::iterator destination)
{
    // Copied because erasing makes the iterator invalid, while both handles are still needed for
    // the reports.
    const wsd_handle service = destination->service, host = destination->host;
    known.destinations.erase(destination);
    // A host lives only as long as it has a destination. If it comes back later it gets a new
    // handle, so browses of the old one hear nothing more.
    if (std::ranges::find(known.destinations, host, &wsd_scan_dest_t::host) ==
        known.destinations.end()) {
        std::erase_if(known.hosts, [=](const auto &each) { return each.host == host; });
        report(host_list, host, wsd_browse::removed);
    }
    report(host, service, wsd_browse::removed);
}

wsd_handle start_browse(wsd_handle host, wsd_browse_callback callback, const char *context,
                        const std::vector<wsd_handle> &present)
{
    wsd_handle browse = ++known.last_handle;
    // The caller holds the lock from gathering `present` until the end, so no change can fall
    // between the first reports and the later ones. The callback runs before the caller has the
    // browse's handle.
    known.browses.push_back({browse, host, callback, context});
    // Handles differ from each other, so only the last one matches back(): 4, 7 and 9 are reported
    // as added, added and added_last. With an empty list there is no call at all, and so no
    // added_last.
    for (wsd_handle handle : present)
        callback(handle, handle == present.back() ? wsd_browse::added_last : wsd_browse::added,
                 context);
    return browse;
}

}  // namespace

std::vector<wsd_scan_dest_t> wsd_scanto_list_destinations()
{
    mutex_guard guard{known.lock};
    return known.destinations;
}

std::optional<wsd_scan_dest_t> wsd_scanto_find_destination(wsd_handle service)
{
    mutex_guard guard{known.lock};
    auto found = std::ranges::find(known.destinations, service, &wsd_scan_dest_t::service);
    return found == known.destinations.end() ? std::nullopt : std::optional{*found};
}

std::vector<wsd_scanto_host_t> wsd_scanto_list_hosts()
{
    mutex_guard guard{known.lock};
    return known.hosts;
}

std::string wsd_scanto_get_host_name(wsd_handle host)
{
    mutex_guard guard{known.lock};
    // The first match in the order of names decides. In "Scan to PC7" the "to " is found at 5, and
    // the text from 8 on is "PC7".
    for (const wsd_scan_dest_t &each : known.destinations) {
        std::size_t place = each.scan_dest.find("to ");
        if (each.host == host && place != each.scan_dest.npos)
            return each.scan_dest.substr(place + 3);
    }
    return {};
}

// --- following the list

wsd_handle wsd_scanto_host_browse_start(wsd_browse_callback callback, const char *context)
{
    mutex_guard guard{known.lock};
    std::vector<wsd_handle> present;
    for (const wsd_scanto_host_t &each : known.hosts)
        present.push_back(each.host);
    return start_browse(host_list, callback, context, present);
}

wsd_handle wsd_scanto_service_browse_start(wsd_handle host, wsd_browse_callback callback,
                                           const char *context)
{
    mutex_guard guard{known.lock};
    std::vector<wsd_handle> present;
    for (const wsd_scan_dest_t &each : known.destinations) {
        if (each.host == host)
            present.push_back(each.service);
    }
    // remove() drops a host along with its last destination, so a host without any is an unknown
    // one.
    if (present.empty()) {
        WSD_LOG(LOG_INFO, "WSD-SCANTO: %s: host_handle is invalid\n", __func__);
        return 0;
    }
    return start_browse(host, callback, context, present);
}

int wsd_scanto_browse_stop(wsd_handle browse)
{
    mutex_guard guard{known.lock};
    // The number of erased browses serves as the condition: 1 gives 0, and none gives -1.
    return std::erase_if(known.browses, [=](const auto &each) { return each.browse == browse; })
               ? 0
               : -1;
}

// --- subscriptions

void wsd_scanto_subscribe(const event_subscription &subscription, const xml_element_t &request,
                          xml_writer &answer)
{
    const xml_element_t *wanted = request.child({wsd_scan_namespace, "ScanDestinations"});
    if (!wanted)
        return;
    // Held for the whole list, so other threads see either none of the new destinations or all of
    // them.
    mutex_guard guard{known.lock};
    answer.element("wscn:DestinationResponses", {{"xmlns:wscn", wsd_scan_namespace}}, [&] {
        for (const auto &each : wanted->children) {
            if (!each->is({wsd_scan_namespace, "ScanDestination"}))
                continue;
            std::string context{each->child_text({wsd_scan_namespace, "ClientContext"})};
            char token[24];
            // The token goes into the answer only; the destination doesn't keep it.
            std::snprintf(token, sizeof token, "Token: %010u", ++known.last_token);
            answer.element("wscn:DestinationResponse", [&] {
                answer.element("wscn:ClientContext", context);
                answer.element("wscn:DestinationToken", token);
            });
            // Must follow the answer, since the context is moved from here. The subscription's id
            // is what wsd_scanto_unsubscribe() finds the destination by.
            add({.scan_dest =
                     std::string{each->child_text({wsd_scan_namespace, "ClientDisplayName"})},
                 .client_context = std::move(context),
                 .address = subscription.address,
                 .subscrip_id = subscription.id});
        }
    });
}

void wsd_scanto_unsubscribe(const event_subscription &subscription)
{
    mutex_guard guard{known.lock};
    // A subscription may have brought several destinations. Each removal makes iterators invalid,
    // so the search starts anew until none with this id is left.
    for (;;) {
        auto found =
            std::ranges::find(known.destinations, subscription.id, &wsd_scan_dest_t::subscrip_id);
        if (found == known.destinations.end())
            return;
        remove(found);
    }
}
