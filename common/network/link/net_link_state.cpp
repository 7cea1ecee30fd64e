// net_link_state.cpp: the thread "netLink": it debounces each link, and chooses among them.
//
//   DOWN --up--> UP_DELAY --2 s--> UP --down--> DOWN_DELAY --2.2 s, or at once--> DOWN
//
// The opposite event during a delay takes the link back, and nobody is told.
#include <algorithm>
#include <iterator>
#include <utility>

#include "common/base/threads/threads.h"
#include "common/network/link/net_link_records.h"
#include "common/network/threads/net_mailbox.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/wifi_intf.h"

namespace {

constexpr std::uint32_t link_up_delay_ms = 2000;
constexpr std::uint32_t link_down_delay_ms = 2200;
constexpr std::uint32_t enable_delay_ms = 4000;  // a cable has this long to come up first
constexpr std::uint32_t bounce_pause_ticks = 100;
// A station that is switched off has 5.1 s to end.
constexpr std::uint32_t station_poll_ticks = 10;
constexpr unsigned station_polls = 51;

enum net_link_msg_type_t : std::uint8_t {
    NET_LINK_MSG_UP_EVENT,  // from the driver
    NET_LINK_MSG_UP,        // its confirmation
    NET_LINK_MSG_DOWN_EVENT,
    NET_LINK_MSG_DOWN_PENDING,
    NET_LINK_MSG_DOWN,
    NET_LINK_MSG_RESET,
    NET_LINK_MSG_ENABLE_LINKS,  // for all members of the link's logical link
    NET_LINK_NUM_MSGS,
};
constexpr const char *msg_names[NET_LINK_NUM_MSGS] = {
    "NET_LINK_MSG_UP_EVENT",     "NET_LINK_MSG_UP",   "NET_LINK_MSG_DOWN_EVENT",
    "NET_LINK_MSG_DOWN_PENDING", "NET_LINK_MSG_DOWN", "NET_LINK_MSG_RESET",
    "NET_LINK_MSG_ENABLE_LINKS",
};
constexpr const char *state_names[] = {"NET_LINK_STATE_DOWN_DELAY", "NET_LINK_STATE_DOWN",
                                       "NET_LINK_STATE_UP_DELAY", "NET_LINK_STATE_UP"};

struct net_link_msg_t {
    net_link_msg_type_t type;
    net_link_t *link;
    bool operator==(const net_link_msg_t &) const = default;
};

struct {
    net_mailbox<net_link_msg_t, NET_LINK_NUM_MSGS * NET_MAX_INTERFACES> mailbox;
    tx_thread thread;
} state_machine;

template <net_link_msg_type_t type>
void post(void *link)
{
    state_machine.mailbox.post({type, static_cast<net_link_t *>(link)});
}

// The timer may have expired already, and its message may be in the mailbox.
void cancel_confirmation(net_link_t &link)
{
    net_timer_cancel(link.timer);
    state_machine.mailbox.withdraw({NET_LINK_MSG_UP, &link});
    state_machine.mailbox.withdraw({NET_LINK_MSG_DOWN, &link});
}

void request(const net_link_t &link, int flag)
{
    link.api_funcs.ioctl(nullptr, flag, nullptr, 0);
}

// --- the choice within a logical link

void net_link_notify(const net_composite_link_t &composite, net_link_event_t event)
{
    NET_LINK_LOG(LOG_DEBUG, "==>%s (composite_enum=%d event=%d)\n", __func__,
                 net_link_handle_of(composite), event);
    if (!composite.notify_func)
        return;
    NET_LINK_LOG(LOG_DEBUG, "%s: notifying func %08x\n", __func__, composite.notify_func);
    composite.notify_func(event, composite.notify_data);
}

bool is_priority_link(const net_link_t &link)
{
    return link.composite_link->priority_link_up == &link;
}

// Returns the link that was chosen before.
net_link_t *net_link_set_priority_link_up(net_composite_link_t &composite)
{
    auto best = std::ranges::find_if(composite.links(), [](const net_link_t *link) {
        bool counts_as_up = link->state == NET_LINK_STATE_UP ||
                            (link->state == NET_LINK_STATE_DOWN_DELAY && is_priority_link(*link));
        return counts_as_up && link->priority() != NET_LINK_PRIORITY_NEVER;
    });
    net_link_t *chosen = best == composite.links().end() ? nullptr : *best;
    NET_LINK_LOG(LOG_DEBUG, "NET_LINK: <==%s (priority link up = %s)\n", __func__,
                 chosen ? chosen->name() : "none");
    return std::exchange(composite.priority_link_up, chosen);
}

void net_enable_exclusive_links(const net_composite_link_t &composite)
{
    const net_link_t *up_link = composite.priority_link_up;
    std::uint8_t up_priority = up_link ? up_link->priority() : NET_LINK_PRIORITY_NEVER;
    for (net_link_t *link : composite.links()) {
        if (!link->is_exclusive() || link->enabled || link->priority() >= up_priority)
            continue;
        link->enabled = true;
        NET_LINK_LOG(LOG_NOTICE, "NET_LINK: enabling %s link\n", link->name());
        request(*link, NET_LINK_IOCTL_ENABLE);
    }
}

void stop_station(const net_link_t &link)
{
    wifi_intf_set_user_wifi_off(false);  // the better link does it, not the user
    wifi_intf_stop_wps();
    request(link, NET_LINK_IOCTL_DISABLE);
    for (unsigned i = 0; i < station_polls && wifi_intf_get_sta_status() != WLAN_INACTIVE; ++i)
        tx_thread_sleep(station_poll_ticks);
}

void net_disable_exclusive_links(const net_link_t &up_link)
{
    for (net_link_t *link : up_link.composite_link->links()) {
        if (!link->is_exclusive() || !link->enabled || link->priority() <= up_link.priority())
            continue;
        link->enabled = false;
        NET_LINK_LOG(LOG_NOTICE, "NET_LINK: disabling %s link\n", link->name());
        if (link->is_named(net_link_name_wlan))
            stop_station(*link);
        else
            request(*link, NET_LINK_IOCTL_DISABLE);
    }
}

// --- the transitions

void begin_up_delay(net_link_t &link)
{
    link.state = NET_LINK_STATE_UP_DELAY;
    net_timer_restart_ms(link.timer, link_up_delay_ms, post<NET_LINK_MSG_UP>, &link);
}

void cancel_up_delay(net_link_t &link)
{
    NET_LINK_LOG(LOG_INFO, "NET_LINK: canceling %s link up timer\n", link.name());
    link.state = NET_LINK_STATE_DOWN;
    cancel_confirmation(link);
}

void acknowledge_down_before_up(net_link_t &link)
{
    cancel_up_delay(link);
    request(link, NET_LINK_IOCTL_DOWN_ACK);
}

void confirm_up(net_link_t &link)
{
    net_composite_link_t &composite = *link.composite_link;
    NET_LINK_LOG(LOG_NOTICE, "%s link up\n", link.name());
    link.state = NET_LINK_STATE_UP;
    const net_link_t *before = net_link_set_priority_link_up(composite);
    net_disable_exclusive_links(link);
    if (!is_priority_link(link)) {
        if (before)
            NET_LINK_LOG(LOG_INFO, "NET_LINK: higher priority %s link already up\n",
                         before->name());
        return;
    }
    NET_LINK_LOG(LOG_DEBUG, "%s composite_link->status %d\n", __func__, before != nullptr);
    if (before)
        NET_LINK_LOG(LOG_NOTICE, "NET_LINK: %s link preempted by %s\n", before->name(),
                     link.name());
    net_link_notify(composite, before ? NET_LINK_EVENT_RESET : NET_LINK_EVENT_UP);
}

void confirm_down(net_link_t &link)
{
    net_composite_link_t &composite = *link.composite_link;
    NET_LINK_LOG(LOG_NOTICE, "%s link down\n", link.name());
    link.state = NET_LINK_STATE_DOWN;
    const net_link_t *before = net_link_set_priority_link_up(composite);
    net_enable_exclusive_links(composite);
    if (before == &link)
        net_link_notify(composite,
                        composite.priority_link_up ? NET_LINK_EVENT_RESET : NET_LINK_EVENT_DOWN);
}

void begin_down_delay(net_link_t &link)
{
    link.state = NET_LINK_STATE_DOWN_DELAY;
    if (link.config->flags & NET_LINK_FLAG_DOWN_DELAY)
        net_timer_restart_ms(link.timer, link_down_delay_ms, post<NET_LINK_MSG_DOWN>, &link);
    else
        confirm_down(link);
}

// A standby link may have become the best one meanwhile.
void cancel_down_delay(net_link_t &link)
{
    NET_LINK_LOG(LOG_INFO, "NET_LINK: canceling %s link down timer\n", link.name());
    cancel_confirmation(link);
    if (is_priority_link(link))
        link.state = NET_LINK_STATE_UP;
    else
        confirm_up(link);
}

// The link may return on another network, so its next "up" must not pass for the end of a short
// loss.
void cut_down_delay_short(net_link_t &link)
{
    if (!is_priority_link(link))
        return;
    cancel_confirmation(link);
    confirm_down(link);
}

void announce_down_pending(net_link_t &link)
{
    if (is_priority_link(link))
        net_link_notify(*link.composite_link, NET_LINK_EVENT_DOWN_PENDING);
    else
        request(link, NET_LINK_IOCTL_DOWN_ACK);
}

void announce_reset(net_link_t &link)
{
    if (is_priority_link(link))
        net_link_notify(*link.composite_link, NET_LINK_EVENT_RESET);
}

// What isn't listed is ignored.
constexpr struct {
    net_link_state_t state;
    net_link_msg_type_t message;
    void (*action)(net_link_t &link);
} transitions[] = {
    {NET_LINK_STATE_DOWN, NET_LINK_MSG_UP_EVENT, begin_up_delay},
    {NET_LINK_STATE_UP_DELAY, NET_LINK_MSG_DOWN_EVENT, cancel_up_delay},
    {NET_LINK_STATE_UP_DELAY, NET_LINK_MSG_DOWN_PENDING, acknowledge_down_before_up},
    {NET_LINK_STATE_UP_DELAY, NET_LINK_MSG_UP, confirm_up},
    {NET_LINK_STATE_UP, NET_LINK_MSG_DOWN_PENDING, announce_down_pending},
    {NET_LINK_STATE_UP, NET_LINK_MSG_RESET, announce_reset},
    {NET_LINK_STATE_UP, NET_LINK_MSG_DOWN_EVENT, begin_down_delay},
    {NET_LINK_STATE_DOWN_DELAY, NET_LINK_MSG_UP_EVENT, cancel_down_delay},
    {NET_LINK_STATE_DOWN_DELAY, NET_LINK_MSG_RESET, cut_down_delay_short},
    {NET_LINK_STATE_DOWN_DELAY, NET_LINK_MSG_DOWN, confirm_down},
};

void handle(net_link_msg_type_t type, net_link_t &link)
{
    if (type == NET_LINK_MSG_ENABLE_LINKS) {
        NET_LINK_LOG(LOG_INFO, "NET_LINK: got stateless msg NET_LINK_MSG_ENABLE_LINKS\n");
        net_enable_exclusive_links(*link.composite_link);
        return;
    }
    NET_LINK_LOG(LOG_INFO, "NET_LINK: %s (%08x) got msg %s in state %s\n", link.name(), &link,
                 msg_names[type], state_names[link.state]);
    auto transition = std::ranges::find_if(
        transitions, [&](const auto &t) { return t.state == link.state && t.message == type; });
    if (transition != std::end(transitions))
        transition->action(link);
}

void net_link_state_loop(std::uintptr_t)
{
    for (;;) {
        auto [type, link] = state_machine.mailbox.receive();
        handle(type, *link);
    }
}

// When a link changes back within its delay, the driver's thread sleeps for a second, so that a
// flapping link causes few events.
void report_change(net_link_t &link, net_link_event_t link_event)
{
    bool up = link_event == NET_LINK_EVENT_UP;
    link.reported_up = up;
    NET_LINK_LOG(LOG_INFO,
                 "NET_LINK: got %s link %s event,ethernet_state:%d,wlan_state:%d,uap_state:%d\n",
                 link.name(), up ? "up" : "down", net_link_get_ethernet_state(),
                 net_link_get_wlan_state(), net_link_get_uap_state());
    net_link_state_t opposite_delay = up ? NET_LINK_STATE_DOWN_DELAY : NET_LINK_STATE_UP_DELAY;
    if (link.state == opposite_delay) {
        NET_LINK_LOG(LOG_INFO, "NET_LINK: link %s delay==>link->state =%d,link_event=%d \n",
                     up ? "down" : "up", link.state, link_event);
        tx_thread_sleep(bounce_pause_ticks);
    }
    state_machine.mailbox.post({up ? NET_LINK_MSG_UP_EVENT : NET_LINK_MSG_DOWN_EVENT, &link});
}

}  // namespace

void net_link_event_handler(net_link_event_t link_event, void *user_data)
{
    DBG_ASSERT(user_data);
    DBG_ASSERT(link_event >= NET_LINK_EVENT_DOWN_PENDING && link_event <= NET_LINK_EVENT_RESET);
    if (link_event == NET_LINK_EVENT_DOWN_PENDING)
        post<NET_LINK_MSG_DOWN_PENDING>(user_data);
    else if (link_event == NET_LINK_EVENT_RESET)
        post<NET_LINK_MSG_RESET>(user_data);
    else
        report_change(*static_cast<net_link_t *>(user_data), link_event);
}

void net_link_state_init()
{
    net_check_created("NET_LINK", "g_net_link_msg_queue", state_machine.mailbox.create("netlink"));
}

void net_link_state_start()
{
    for (const net_composite_link_t &composite : g_net_link_ctxt.composite_links) {
        if (std::ranges::any_of(composite.links(), &net_link_t::is_exclusive))
            net_timer_start_ms(NET_TIMER_FLAG_SLEEP_PROOF, enable_delay_ms,
                               post<NET_LINK_MSG_ENABLE_LINKS>, composite.members[0]);
    }
    net_check_created("NET_LINK", "thread net_link_start",
                      threads_start(state_machine.thread, "netLink", net_link_state_loop));
}
