#include "common/network/wifi/arvo2100/system/events.h"

#include <algorithm>
#include <deque>
#include <limits>
#include <utility>

#include "common/base/threads/threads.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned max_timeouts = 32;

enum role : std::uint8_t { any, station, access_point };

// Indexed by arvo_wpa_event.
constexpr struct {
    const char *name;
    role wanted;  // what the interface must be
} known_events[] = {
    {"[INIT]", any},
    {"[DEINIT]", any},
    {"[SCAN_END]", any},
    {"[SUPPLICANT_START_CONNECT]", station},
    {"[SUPPLICANT_AUTHEN]", station},
    {"[SUPPLICANT_ASSOCIAT]", station},
    {"[SUPPLICANT_DEAUTHEN]", any},
    {"[SUPPLICANT_CONNECT_FAIL]", station},
    {"[APSECD_START]", access_point},
    {"[APSECD_STA_HANDSHAKE_START]", access_point},
    {"[APSECD_STA_HANDSHAKE]", access_point},
    {"[RX_PKG]", any},
    {"[EAP_RX]", any},
    {"[EAP_TX_STATUS]", any},
    {"[WORK]", any},
};

// Somebody who waits for an event. It lives on the waiter's stack.
struct waiter {
    tx_semaphore done;
    int result = -1;
};

struct event {
    arvowifi_vif *vif;
    arvo_wpa_event id;
    std::function<void()> action;
    waiter *sync;
};

struct timeout {
    arvo_timeout handler = nullptr;  // null: free
    void *first_context = nullptr;
    std::uintptr_t second_context = 0;
    std::uint32_t due = 0;  // in ticks that go on while the core sleeps
};

struct {
    bool is_running = false, is_busy = false;
    std::deque<event> pending;
    std::array<timeout, max_timeouts> timeouts;
    tx_event_flags arvo_wpa_event_wake;
    tx_thread thread;
} events;

std::int32_t ticks_until(std::uint32_t due)
{
    return static_cast<std::int32_t>(due - asic_pwr_get_system_ticks());
}

void wake()
{
    tx_event_flags_set(events.arvo_wpa_event_wake, 1, TX_OR);
}

bool fits_role(const event &next)
{
    role wanted = known_events[next.id].wanted;
    if (wanted == station && !next.vif->is_station())
        WIFI_LOG(LOG_INFO, "event_process%s not sta mode\n", known_events[next.id].name);
    else if (wanted == access_point && !next.vif->is_access_point())
        WIFI_LOG(LOG_INFO, "event_process%s not ap mode\n", known_events[next.id].name);
    else
        return true;
    return false;
}

bool run_next_event()
{
    event next;
    {
        irq_guard masked;
        if (events.pending.empty())
            return false;
        next = std::move(events.pending.front());
        events.pending.pop_front();
    }
    if (fits_role(next))
        next.action();
    if (next.sync) {
        next.sync->result = 0;
        tx_semaphore_put(next.sync->done);
    }
    return true;
}

// Runs the earliest one whose time has come. Returns false if there is none.
bool run_next_timeout()
{
    timeout due;
    {
        irq_guard masked;
        timeout *first = nullptr;
        for (timeout &entry : events.timeouts) {
            if (entry.handler && ticks_until(entry.due) <= 0 &&
                (!first || ticks_until(entry.due) < ticks_until(first->due)))
                first = &entry;
        }
        if (!first)
            return false;
        due = std::exchange(*first, {});
    }
    due.handler(due.first_context, due.second_context);
    return true;
}

bool store(const timeout &wanted)
{
    irq_guard masked;
    auto free = std::ranges::find(events.timeouts, nullptr, &timeout::handler);
    if (free == events.timeouts.end())
        return false;
    *free = wanted;
    return true;
}

// The ticks until the next time-out, at least 1 and at most `most`.
std::uint32_t ticks_to_wait(std::int32_t most)
{
    for (const timeout &entry : events.timeouts) {
        if (entry.handler)
            most = std::clamp(ticks_until(entry.due), 1, most);
    }
    return static_cast<std::uint32_t>(most);
}

// The core is about to sleep: has it wake for the next time-out, so that the search for a network
// goes on.
void limit_sleep(std::uint32_t)
{
    constexpr std::int32_t no_timeout = std::numeric_limits<std::int32_t>::max();
    if (std::uint32_t ticks = ticks_to_wait(no_timeout); ticks != no_timeout)
        asic_pwr_wake_within(ticks);
}

[[noreturn]] void arvowifi_wpa_event_thread(std::uintptr_t)
{
    for (;;) {
        std::uint32_t flags;
        tx_event_flags_get(events.arvo_wpa_event_wake, 1, TX_OR_CLEAR, &flags,
                           ticks_to_wait(TX_TICKS_PER_SECOND));
        events.is_busy = true;
        while (events.is_running && (run_next_event() || run_next_timeout())) {
        }
        events.is_busy = false;
    }
}

bool queue(event next)
{
    irq_guard masked;
    if (!events.is_running)
        return false;
    events.pending.push_back(std::move(next));
    return true;
}

}  // namespace

void arvowifi_wpa_event_queue(arvowifi_vif &vif, arvo_wpa_event id, std::function<void()> action)
{
    if (queue({&vif, id, std::move(action), nullptr}))
        wake();
}

int arvowifi_wpa_event_run(arvowifi_vif &vif, arvo_wpa_event id, std::function<void()> action)
{
    if (tx_thread_identify() == &events.thread) {
        arvowifi_wpa_event_queue(vif, id, std::move(action));
        return 0;
    }
    waiter self;
    tx_semaphore_create(self.done, "arvo_event_ack", 0);
    if (queue({&vif, id, std::move(action), &self})) {
        wake();
        tx_semaphore_get(self.done, TX_WAIT_FOREVER);
    }
    tx_semaphore_delete(self.done);
    return self.result;
}

int arvowifi_eloop_register_timeout(unsigned seconds, unsigned milliseconds, arvo_timeout handler,
                                    void *first_context, std::uintptr_t second_context)
{
    unsigned ticks = std::max(1u, (seconds * 1000 + milliseconds) / TX_MSEC_PER_TICK);
    if (!store({handler, first_context, second_context, asic_pwr_get_system_ticks() + ticks})) {
        WIFI_LOG(LOG_ERR, "arvowifi_eloop_register_timeout:err\n");
        return -1;
    }
    wake();
    return 0;
}

void arvowifi_eloop_cancel_timeout(arvo_timeout handler, void *first_context,
                                   std::uintptr_t second_context)
{
    irq_guard masked;
    for (timeout &entry : events.timeouts) {
        if (entry.handler == handler && entry.first_context == first_context &&
            entry.second_context == second_context)
            entry = {};
    }
}

void arvo_events_start()
{
    if (!tx_thread_is_created(events.thread)) {
        tx_event_flags_create(events.arvo_wpa_event_wake, "arvo_wpa_event_wake");
        threads_start(events.thread, "arvo_wpa_event", arvowifi_wpa_event_thread,
                      {.stack_size = 20480, .priority = 12, .time_slice = 1});
        asic_pwr_add_low_power_cmd(ASIC_LOW_POWER_TICK_STOPS, limit_sleep);
    }
    events.is_running = true;
}

void arvo_events_stop()
{
    std::deque<event> dropped;
    {
        irq_guard masked;
        events.is_running = false;
        std::swap(dropped, events.pending);
        events.timeouts = {};
    }
    for (event &lost : dropped) {
        if (lost.sync)
            tx_semaphore_put(lost.sync->done);
    }
    while (events.is_busy)
        tx_thread_sleep(1);
    events.timeouts = {};  // the last event may have begun some
}
