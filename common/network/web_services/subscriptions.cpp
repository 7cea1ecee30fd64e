#include "common/network/web_services/subscriptions.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "common/network/http/http_reply.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/timers/net_timer.h"
#include "common/network/web_services/delivery.h"
#include "common/network/web_services/metadata.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::string_view push_mode =
    "http://schemas.xmlsoap.org/ws/2004/08/eventing/DeliveryModes/Push";
constexpr std::string_view action_filter = "http://schemas.xmlsoap.org/ws/2006/02/devprof/Action";

constexpr std::ptrdiff_t usual_subscriptions = 4;  // of one computer
constexpr std::size_t longest_parameters = 4096;
constexpr std::uint32_t longest_seconds = 3600;
constexpr std::uint32_t delivery_timeout_ms = 5000;

constexpr soap_fault no_delivery_mode{soap_fault::sender, "wse:DeliveryModeRequestedUnavailable",
                                      "The requested delivery mode is not supported."};
constexpr soap_fault no_filter{soap_fault::sender, "wse:FilteringRequestedUnavailable",
                               "The requested filter dialect is not supported."};
constexpr soap_fault bad_expiration{soap_fault::sender, "wse:InvalidExpirationTime",
                                    "The expiration time requested is invalid."};
constexpr soap_fault bad_message{soap_fault::sender, "wse:InvalidMessage",
                                 "The message is not valid and cannot be processed."};
constexpr soap_fault too_many{soap_fault::receiver, "wse:EventSourceUnableToProcess",
                              "The event source can't accept the subscription."};

// Where a subscriber wants its messages: what the header of each must hold.
struct receiver {
    http_target target;
    std::string address;
    std::string parameters;  // markup
};

struct subscription {
    event_subscription about;
    const web_service *service;
    tm_sockaddr client;   // without its port
    std::string manager;  // where it is renewed and ended: a URI
    receiver notify_to;
    std::optional<receiver> end_to;
    std::vector<std::string> actions;  // none: all events
    std::uint32_t begun = tx_time_get();
    std::uint32_t expires;  // the tick count at its end

    std::uint32_t ticks_left() const
    {
        auto left = static_cast<std::int32_t>(expires - tx_time_get());
        return static_cast<std::uint32_t>(std::max(left, 0));
    }
};

struct {
    tx_mutex lock{.name = "event subscriptions", .inherit = true};
    std::vector<subscription> all;
    net_timer_handle_t timer = NET_TIMER_INVALID_HANDLE;
} subscriptions;

// --- the end of a subscription

// Removes those that `is_over` chooses, and then tells their services, without the lock.
template <typename Condition>
std::vector<subscription> remove_if(Condition is_over)
{
    std::vector<subscription> removed;
    {
        mutex_guard guard{subscriptions.lock};
        auto first = std::stable_partition(subscriptions.all.begin(), subscriptions.all.end(),
                                           std::not_fn(is_over));
        removed.assign(std::make_move_iterator(first),
                       std::make_move_iterator(subscriptions.all.end()));
        subscriptions.all.erase(first, subscriptions.all.end());
    }
    for (const subscription &each : removed) {
        if (each.service->on_unsubscribe)
            each.service->on_unsubscribe(each.about);
    }
    return removed;
}

void remove_expired(void *);

void watch_expiry()
{
    mutex_guard guard{subscriptions.lock};
    if (subscriptions.all.empty())
        return net_timer_cancel(subscriptions.timer);
    auto next = std::ranges::min_element(subscriptions.all, {}, &subscription::ticks_left);
    net_timer_restart_ms(subscriptions.timer, (next->ticks_left() + 1) * TX_MSEC_PER_TICK,
                         remove_expired, nullptr);
}

void remove_expired(void *)
{
    remove_if([](const subscription &each) { return each.ticks_left() == 0; });
    watch_expiry();
}

// --- durations

// "P1DT2H3M4S" in seconds, or an hour when it is longer. Nothing for another text.
std::optional<std::uint32_t> read_duration(std::string_view text)
{
    constexpr struct {
        char unit;
        bool is_time;  // stands behind the 'T'
        std::uint64_t seconds;
    } units[] = {{'Y', false, 31536000}, {'M', false, 2592000}, {'D', false, 86400},
                 {'H', true, 3600},      {'M', true, 60},       {'S', true, 1}};
    if (!text.starts_with('P'))
        return std::nullopt;
    text.remove_prefix(1);
    std::uint64_t seconds = 0;
    for (bool is_time = false; !text.empty();) {
        if (text.starts_with('T')) {
            is_time = true;
            text.remove_prefix(1);
        }
        std::uint32_t count = 0;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), count);
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
        if (text.starts_with('.'))
            text.remove_prefix(std::min(text.find('S'), text.size()));
        auto unit = std::ranges::find_if(units, [&](const auto &each) {
            return text.starts_with(each.unit) && is_time == each.is_time;
        });
        if (error != std::errc{} || unit == std::end(units))
            return std::nullopt;
        seconds = std::min<std::uint64_t>(seconds + count * unit->seconds, longest_seconds);
        text.remove_prefix(1);
    }
    return static_cast<std::uint32_t>(seconds);
}

// What the client wishes, an hour at most. Its clock may differ from the printer's, so a date
// counts as an hour, too.
std::optional<std::uint32_t> read_lifetime(const xml_element_t &request)
{
    std::string_view text = request.child_text({wse_namespace, "Expires"});
    if (text.empty() || text.find('-') != text.npos)
        return longest_seconds;
    std::optional<std::uint32_t> seconds = read_duration(text);
    return seconds == 0 ? std::nullopt : seconds;
}

// --- requests

// Messages for a guest of the printer's own network stay there, whatever address the guest names:
// returns its interface, and 0 for all other clients.
unsigned find_guest_interface(http_request_t http)
{
    unsigned interface = 0;
    http_resource_get_interface(http, &interface);
    unsigned slot = net_iface_get_enum(interface);
    return slot == net_iface_main_slot || slot == NET_IFACE_NO_ENUM ? 0 : interface;
}

// Nothing for a receiver that can't be reached, or wants too much in each message.
std::optional<receiver> read_receiver(const xml_element_t *endpoint, unsigned interface)
{
    if (!endpoint)
        return std::nullopt;
    std::string address{endpoint->child_text({wsa_namespace, "Address"})};
    std::optional<http_target> target = delivery_find_target(address, interface);
    if (!target)
        return std::nullopt;
    receiver found{*target, address, {}};
    for (const char *kind : {"ReferenceProperties", "ReferenceParameters"}) {
        if (const xml_element_t *group = endpoint->child({wsa_namespace, kind})) {
            for (const auto &parameter : group->children)
                found.parameters += soap_copy_markup(*parameter);
        }
    }
    return found.parameters.size() <= longest_parameters ? std::optional{found} : std::nullopt;
}

soap_result read_subscription(const service_call &call, subscription &wanted)
{
    const xml_element_t &request = call.request;
    const xml_element_t *delivery = request.child({wse_namespace, "Delivery"});
    const std::string *mode = delivery ? delivery->attribute({{}, "Mode"}) : nullptr;
    if (mode && *mode != push_mode)
        return {&no_delivery_mode};
    if (const xml_element_t *filter = request.child({wse_namespace, "Filter"})) {
        const std::string *dialect = filter->attribute({{}, "Dialect"});
        if (!dialect || *dialect != action_filter)
            return {&no_filter};
        for (std::string_view action : xml_words(filter->text))
            wanted.actions.emplace_back(action);
    }
    std::optional<std::uint32_t> seconds = read_lifetime(request);
    if (!seconds)
        return {&bad_expiration};
    wanted.expires = tx_time_get() + *seconds * TX_TICKS_PER_SECOND;
    unsigned interface = find_guest_interface(call.http);
    std::optional<receiver> notify_to =
        read_receiver(delivery ? delivery->child({wse_namespace, "NotifyTo"}) : nullptr, interface);
    if (!notify_to)
        return {&bad_message, "NotifyTo"};
    wanted.notify_to = *notify_to;
    wanted.end_to = read_receiver(request.child({wse_namespace, "EndTo"}), interface);
    wanted.about = {soap_new_id(), notify_to->address};
    http_resource_get_client_address(call.http, &wanted.client);
    wanted.client.port = 0;
    return {};
}

// Whether a receiver subscribes to the same again, as after a restart.
bool is_repeated(const subscription &earlier, const subscription &wanted)
{
    return earlier.client == wanted.client && earlier.service == wanted.service &&
           earlier.notify_to.target.address == wanted.notify_to.target.address &&
           earlier.actions == wanted.actions;
}

// Ends one subscription: of the computer that has the most, if it has more than usual and more than
// the new subscriber's computer would have then; otherwise one that the new one repeats. Returns
// false if there is neither.
bool make_room(const subscription &wanted)
{
    std::string id;
    {
        mutex_guard guard{subscriptions.lock};
        const std::vector<subscription> &all = subscriptions.all;
        auto places_of = [&](const subscription &each) {
            return std::ranges::count(all, each.client, &subscription::client);
        };
        const std::ptrdiff_t enough = std::max(usual_subscriptions, places_of(wanted) + 1);
        auto chosen = std::ranges::max_element(all, {}, places_of);
        if (chosen == all.end() || places_of(*chosen) <= enough)
            chosen = std::ranges::find_if(
                all, [&](const subscription &each) { return is_repeated(each, wanted); });
        if (chosen == all.end())
            return false;
        id = chosen->about.id;
    }
    remove_if([&](const subscription &each) { return each.about.id == id; });
    return true;
}

// The service learns of the subscription before anything can end it.
bool add(const subscription &wanted, const xml_element_t &request, xml_writer &answer)
{
    mutex_guard guard{subscriptions.lock};
    if (subscriptions.all.size() >= most_subscriptions)
        return false;
    subscriptions.all.push_back(wanted);
    if (wanted.service->on_subscribe)
        wanted.service->on_subscribe(wanted.about, request, answer);
    return true;
}

void write_manager(xml_writer &out, const subscription &managed)
{
    out.element("wse:SubscriptionManager", [&] {
        out.element("wsa:Address", managed.manager);
        out.element("wsa:ReferenceParameters",
                    [&] { out.element("wse:Identifier", managed.about.id); });
    });
}

void write_expiry(xml_writer &out, std::uint32_t ticks_left)
{
    out.element("wse:Expires", "PT" + std::to_string(ticks_left / TX_TICKS_PER_SECOND) + "S");
}

// Has `act` work on the subscription that the request's header names.
template <typename Action>
soap_result with_subscription(const soap_message &message, Action act)
{
    std::string_view id =
        message.header ? message.header->child_text({wse_namespace, "Identifier"}) : "";
    mutex_guard guard{subscriptions.lock};
    auto found = std::ranges::find(subscriptions.all, id,
                                   [](const subscription &each) { return each.about.id; });
    if (found == subscriptions.all.end() || found->ticks_left() == 0)
        return {&bad_message, "Identifier"};
    act(*found);
    return {};
}

void answer_with_expiry(xml_writer &answer, const char *element, std::uint32_t ticks_left)
{
    answer.element(element, {{"xmlns:wse", wse_namespace}},
                   [&] { write_expiry(answer, ticks_left); });
}

}  // namespace

soap_result subscriptions_subscribe(const web_service *service, service_call &call)
{
    if (!service)
        return {&soap_action_not_supported, call.message.action};
    subscription wanted{.service = service, .manager = http_own_origin(call.http) + service->path};
    if (soap_result result = read_subscription(call, wanted); result.fault)
        return result;
    xml_writer more{xml_writer::fragment};
    while (!add(wanted, call.request, more)) {
        if (!make_room(wanted))
            return {&too_many};
    }
    watch_expiry();
    xml_writer &out = call.answer;
    out.element("wse:SubscribeResponse", {{"xmlns:wse", wse_namespace}}, [&] {
        write_manager(out, wanted);
        write_expiry(out, wanted.ticks_left());
        out.add_markup(more.text());
    });
    return {};
}

soap_result subscriptions_renew(const web_service *, service_call &call)
{
    std::optional<std::uint32_t> seconds = read_lifetime(call.request);
    if (!seconds)
        return {&bad_expiration};
    std::uint32_t ticks_left = 0;
    soap_result result = with_subscription(call.message, [&](subscription &found) {
        found.expires = tx_time_get() + *seconds * TX_TICKS_PER_SECOND;
        ticks_left = found.ticks_left();
    });
    answer_with_expiry(call.answer, "wse:RenewResponse", ticks_left);
    watch_expiry();
    return result;
}

soap_result subscriptions_get_status(const web_service *, service_call &call)
{
    std::uint32_t ticks_left = 0;
    soap_result result = with_subscription(
        call.message, [&](subscription &found) { ticks_left = found.ticks_left(); });
    answer_with_expiry(call.answer, "wse:GetStatusResponse", ticks_left);
    return result;
}

soap_result subscriptions_unsubscribe(const web_service *, service_call &call)
{
    std::string id;
    soap_result result =
        with_subscription(call.message, [&](subscription &found) { id = found.about.id; });
    remove_if([&](const subscription &each) { return each.about.id == id; });
    return result;
}

void web_services_end_subscriptions(std::uint32_t ended_at)
{
    auto is_earlier = [=](const subscription &each) {
        return static_cast<std::int32_t>(each.begun - ended_at) <= 0;
    };
    std::vector<delivery> farewells;
    for (const subscription &each : remove_if(is_earlier)) {
        if (!each.end_to)
            continue;
        auto write = [&](xml_writer &out) {
            out.element("wse:SubscriptionEnd", {{"xmlns:wse", wse_namespace}}, [&] {
                write_manager(out, each);
                out.element("wse:Status", std::string{wse_namespace} + "/SourceShuttingDown");
            });
        };
        farewells.push_back({each.end_to->target,
                             soap_write({.action = std::string{wse_namespace} + "/SubscriptionEnd",
                                         .to = each.end_to->address,
                                         .more = each.end_to->parameters},
                                        write)});
    }
    delivery_send(farewells, delivery_timeout_ms);
}

// --- events

void web_service_notify(const web_service &service, const char *event, const soap_content &write,
                        std::string_view only_address)
{
    std::string action = std::string{service.name_space} + '/' + event;
    std::string element = std::string{service.prefix} + ':' + event;
    xml_writer body{xml_writer::fragment};
    body.element(element, {namespace_declaration{&service}}, [&] { write(body); });

    std::vector<delivery> deliveries;
    std::vector<std::string> addresses;
    {
        mutex_guard guard{subscriptions.lock};
        for (const subscription &each : subscriptions.all) {
            bool wants_it = each.actions.empty() || std::ranges::count(each.actions, action) > 0;
            bool is_meant = only_address.empty() || only_address == each.about.address;
            if (each.service != &service || !wants_it || !is_meant || each.ticks_left() == 0)
                continue;
            addresses.push_back(each.about.address);
            deliveries.push_back(
                {each.notify_to.target,
                 soap_write({.action = action,
                             .to = each.notify_to.address,
                             .more = each.notify_to.parameters},
                            [&](xml_writer &out) { out.add_markup(body.text()); })});
        }
    }
    delivery_send(deliveries, delivery_timeout_ms);
    for (std::size_t i = 0; i < deliveries.size(); ++i) {
        if (deliveries[i].is_done)
            continue;
        LOG_LINE(net_log_wsd, LOG_INFO, "WSD: Removing subscriber: source: %s - address: %s\n",
                 service.path, addresses[i].c_str());
        remove_if([&](const subscription &each) {
            return each.service == &service && each.about.address == addresses[i] &&
                   each.notify_to.target.interface == deliveries[i].target.interface;
        });
    }
}
