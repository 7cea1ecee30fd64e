/*
 * Carries events from whoever posts them to the handlers, in a thread of its own. dlanevent_post
 * copies the event and sends the copy through the router to the mailbox; dlanevent_thread takes it
 * out, calls the handlers in the order of their registration, and frees it. One handler, which the
 * thread registers itself, writes events to the log. `events.lock` guards the list of handlers.
 * dlanevent_init must come first, since it creates the mailbox, the lock and the thread.
 */
#include "common/network/wifi/w5j2/control/w5j2_events.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/base/bytes/byte_reader.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"
#include "common/system/router/message_queue.h"
#include "common/system/router/router.h"
#include "kits/kernel/guards.h"

namespace {

// The message with an event: param1 says whose it is, param2 is its length, and param3 the event.
constexpr std::uint32_t event_message = 189;
constexpr std::uint32_t from_station = 0, from_access_point = 1;

// --- what the log says of events. Those that concern a device are
//
//     number (4) | word (2), with WLAN_EVENT_STATION_LEFT the reason | address (6) | ...
//
// and those of Wi-Fi Direct
//
//     number (4) | word (2) | subtype (2) | word (2) | address (6) | ...

struct event_text {
    std::uint32_t id;
    const char *format;
    // Must agree with `format`: when true, the six bytes of the address follow the name of the
    // interface as arguments.
    bool has_mac = false;
};

// Two events are left out, since dlanevent_log_handler treats them apart: WLAN_EVENT_STATION_LEFT,
// which also shows a reason, and WLAN_EVENT_WIFI_DIRECT, which has a layout of its own.
constexpr event_text event_texts[] = {
    {WLAN_EVENT_HOST_SLEEP_AWAKE, "[Wifi Event %s] Host sleep awake\n"},
    {WLAN_EVENT_WMM_CHANGED, "[Wifi Event %s] WMM status change\n"},
    {WLAN_EVENT_STATION_JOINED,
     "[Wifi Event %s] Device associated: %02x:%02x:%02x:%02x:%02x:%02x\n", true},
    {WLAN_EVENT_UAP_STARTED, "[Wifi Event %s] BSS started: %02x:%02x:%02x:%02x:%02x:%02x\n", true},
    {WLAN_EVENT_UAP_IDLE, "[Wifi Event %s] BSS is now IDLE\n"},
    {WLAN_EVENT_UAP_ACTIVE, "[Wifi Event %s] BSS is now ACTIVE\n"},
    {WLAN_EVENT_SERVICE_DISCOVERY, "[Wifi Event %s] WFD Service Discovery Event\n"},
    {WLAN_EVENT_RSN_CONNECTED, "[Wifi Event %s] RSN connect by: %02x:%02x:%02x:%02x:%02x:%02x\n",
     true},
    {dlanevent_woken, "[Wifi Event %s] HS wakeup\n"},
    {dlanevent_host_sleep_on, "[Wifi Event %s] HS activated\n"},
    {dlanevent_host_sleep_off, "[Wifi Event %s] HS deactivated\n"},
};

// The texts for Wi-Fi Direct, by subtype.
constexpr const char *wifi_direct_texts[] = {
    "[Wifi Event %s] Negotiation Request: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Negotiation Response: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Negotiation Result: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Invitation request: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Invitation response: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Dev. Discovery Request: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Dev. Discovery Response: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Prov. Discovery Request: %02x:%02x:%02x:%02x:%02x:%02x\n",
    "[Wifi Event %s] Prov. Discovery Response: %02x:%02x:%02x:%02x:%02x:%02x\n",
};
constexpr std::uint16_t silent_subtype = 14;  // isn't logged

struct {
    message_queue<16> mailbox;  // WIFIEVENTID
    tx_mutex lock;
    tx_thread thread;
    // May hold a handler twice, which is then called twice for each event. Unregistering takes out
    // one of them.
    std::vector<dlanevent_handler> handlers;
} events;

// `in` has what follows the number. What a short event lacks is logged as zeros.
void log_wifi_direct(const char *iface, byte_reader in)
{
    in.skip(2);
    std::uint16_t subtype = in.le16();
    in.skip(2);
    wifi_address mac = wifi_read_address(in);
    // The nine texts are for subtypes 0 to 8. From 9 on, except for 14, the number is logged
    // instead.
    if (subtype < std::size(wifi_direct_texts))
        WIFI_LOG(LOG_INFO, wifi_direct_texts[subtype], iface, mac[0], mac[1], mac[2], mac[3],
                 mac[4], mac[5]);
    else if (subtype != silent_subtype)
        WIFI_LOG(LOG_INFO, "[Wifi Event %s] WFD generic event (subtype: %d)\n", iface, subtype);
}

void dlanevent_log_handler(const char *iface, const std::uint8_t *data, std::uint32_t length)
{
    byte_reader in{{data, length}};
    std::uint32_t id = in.le32();
    // `in` already stands behind the number, and is passed on from there.
    if (id == WLAN_EVENT_WIFI_DIRECT)
        return log_wifi_direct(iface, in);
    std::uint16_t reason = in.le16();
    wifi_address mac = wifi_read_address(in);
    auto text = std::ranges::find(event_texts, id, &event_text::id);
    // Tested before `text`, which is the end of the table for this event too.
    if (id == WLAN_EVENT_STATION_LEFT)
        WIFI_LOG(LOG_INFO,
                 "[Wifi Event %s] Device de-authed: %02x:%02x:%02x:%02x:%02x:%02x, reason: %d\n",
                 iface, mac[0], mac[1], mac[2], mac[3], mac[4], mac[5], reason);
    else if (text == std::end(event_texts))
        WIFI_LOG(LOG_INFO, "[Wifi Event %s] Generic event, type: %d\n", iface, id);
    else if (text->has_mac)
        WIFI_LOG(LOG_INFO, text->format, iface, mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
    else
        WIFI_LOG(LOG_INFO, text->format, iface);
}

[[noreturn]] void dlanevent_thread(std::uintptr_t)
{
    SysWaitForInit();
    // Handlers that were registered before the end of the start are called before this one.
    dlanevent_register_handler(dlanevent_log_handler);
    for (;;) {
        MESSAGE message = events.mailbox.receive();
        // Frees the copy at the end of each round, so a handler must copy what it wants to keep.
        mem_owner<std::uint8_t> event{static_cast<std::uint8_t *>(message.param3)};
        const char *iface = message.param1 == from_station ? station_interface : uap_interface;
        // Taken only after an event has come, so that others can change the list while the thread
        // waits.
        mutex_guard guard{events.lock};
        // Goes through a copy, since a handler may change the list.
        for (dlanevent_handler handler : std::vector{events.handlers})
            handler(iface, event.get(), message.param2);
    }
}

}  // namespace

void dlanevent_init()
{
    if (events.mailbox.queue.storage)
        return;  // from an earlier module
    events.mailbox.create("dlan_event_msg_q");
    router_register_queue(WIFIEVENTID, &events.mailbox.queue);
    tx_mutex_create(events.lock, "dlan_event_mutex", false);
    // Comes last, since the thread uses the mailbox and takes the lock.
    net_check_created("WLAN", "dlan_drvr_events",
                      threads_start(events.thread, "dlan_drvr_events", dlanevent_thread));
}

void dlanevent_post(const char *iface, const void *data, std::uint32_t length)
{
    if (!data || length < sizeof(std::uint32_t))
        return;
    // The caller's data may be gone by the time the thread reads it.
    auto *copy = static_cast<std::uint8_t *>(mem_malloc(length));
    if (!copy) {
        WIFI_LOG(LOG_ERR, "[Wifi Event %s] Can't process message (not enough memory)\n", iface);
        return;
    }
    std::memcpy(copy, data, length);
    // Any name but the station's counts as the access point's, and the handlers then get
    // uap_interface.
    MESSAGE message{.msgType = event_message,
                    .param1 = std::strcmp(iface, station_interface) == 0 ? from_station
                                                                         : from_access_point,
                    .param2 = length,
                    .param3 = copy};
    // Once sent, the copy belongs to the thread. When sending fails, nobody else would free it.
    if (router_send_msg(WIFIEVENTID, &message) != 0)
        mem_free(copy);
}

void dlanevent_register_handler(dlanevent_handler handler)
{
    mutex_guard guard{events.lock};
    events.handlers.push_back(handler);
}

int dlanevent_unregister_handler(dlanevent_handler handler)
{
    mutex_guard guard{events.lock};
    auto found = std::ranges::find(events.handlers, handler);
    if (found == events.handlers.end())
        return -1;
    // When a handler removes another one, that one may still get the present event, from the
    // thread's copy of the list.
    events.handlers.erase(found);
    return 0;
}
