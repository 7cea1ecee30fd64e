#include "common/devices/delay/delay_msec.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/logger.h"
#include "common/base/debug/memlog.h"
#include "common/base/lists/mlist.h"
#include "common/base/memory/memory.h"
#include "common/devices/delay/delay_parts.h"
#include "common/devices/timer/timer.h"
#include "kits/kernel/guards.h"

// Times are in counts of 100 us.
struct delay_timer_t {
    ATLISTENTRY links;
    tx_semaphore timerBasedDelay;  // for the thread that waits, when there is no callback
    std::uint32_t remaining;       // after the timer before it on the list
    std::uint32_t period;
    delay_callback_t callback;
    std::uintptr_t user_data;
    bool repeat;
    bool cancelled;
    bool pending;  // on the list of those that run
};

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_DEVICES, 14);

constexpr std::uint32_t counts_per_msec = 10;
constexpr std::uint32_t slack = 3;  // timers that are due so soon after another expire with it
constexpr std::uint32_t longest_blocking_msec = 500;  // above, the kernel's tick is fine enough
constexpr unsigned first_timers = 12;  // made at the start; more follow when they are needed

struct {
    // Sorted by expiry. The hardware timer runs for the first entry. What it has counted is
    // subtracted from `remaining` when it stops. The list's lock guards everything here.
    MLIST pending;
    MLIST free;  // timers are never given back to the memory manager

    apb_timer_t *msecDelayTimer;
    bool running;     // the hardware timer
    bool expired;     // and its time is over
    bool completing;  // the expired timers are being served: the others wait for the end of that
} timers;

#define TRACE(...)                                                                                 \
    (logger_enabled(log_id, LOG_DEBUG) ? logger_memlog_printf(__VA_ARGS__) : static_cast<void>(0))

const char *kind(const delay_timer_t *timer)
{
    return timer->callback ? "non-blocking" : "blocking";
}

// The links are a timer's first member.
delay_timer_t *timer_of(ATLISTENTRY *entry)
{
    return reinterpret_cast<delay_timer_t *>(entry);
}

delay_timer_t *next_pending(const ATLISTENTRY *entry)
{
    return timer_of(ATListNext(&timers.pending.list, entry));
}

delay_timer_t *first_pending()
{
    return timer_of(ATListHead(&timers.pending.list));
}

// --- the hardware timer

void delay_timer_isr(std::uintptr_t)
{
    timers.expired = true;
    delay_send_request(nullptr);
}

std::uint32_t elapsed_counts()
{
    return timers.running ? timer_get_count(timers.msecDelayTimer) : 0;
}

// Subtracts the elapsed time from the first timer.
void stop_clock()
{
    irq_guard masked;
    std::uint32_t elapsed = elapsed_counts();
    TimerStop(timers.msecDelayTimer);
    timers.running = timers.expired = false;
    if (delay_timer_t *first = first_pending())
        first->remaining -= std::min(first->remaining, elapsed);
}

void start_clock()
{
    const delay_timer_t *first = first_pending();
    if (!first)
        return;
    timer_settings_t settings = {.period = first->remaining,
                                 .time_base = TIMER_BASE_100_USEC,
                                 .count = 1,
                                 .callback = delay_timer_isr,
                                 .user_data = 0};
    TRACE("timer: start timer  %x %10d %s\n", first, first->remaining, kind(first));
    TimerConfigure(timers.msecDelayTimer, &settings);
    timers.running = true;
    TimerStart(timers.msecDelayTimer);
}

// After another timer has become the first one.
void restart_clock()
{
    if (timers.completing)
        return;
    stop_clock();
    start_clock();
}

// --- the list

// Inserts a timer behind all that expire at the same time or earlier.
void delay_timer_insert(delay_timer_t *timer)
{
    mutex_guard guard{timers.pending.mutex};
    DBG_ASSERT_TEXT("msecDelayTimer", timers.msecDelayTimer);
    std::uint32_t elapsed = elapsed_counts();
    TRACE("timer: Ticks done %10d \n", elapsed);
    std::uint32_t remaining = timer->period + elapsed;
    ATLISTENTRY *before = &timers.pending.list;
    delay_timer_t *next = first_pending();
    while (next && next->remaining <= remaining) {
        remaining -= next->remaining;
        before = &next->links;
        next = next_pending(before);
    }
    if (next)
        next->remaining -= remaining;
    timer->remaining = remaining;
    timer->pending = true;
    ATInsertAfterEntry(before, &timer->links);
    if (timer == first_pending()) {
        TRACE("timer: Head  %10d \n", timer->period);
        restart_clock();
    } else {
        TRACE("timer: inserting after %x %x\n", before, timer);
        TRACE("timer: in list timer   %10d \n", remaining);
    }
}

void take_off(delay_timer_t *timer)
{
    ATRemoveEntryList(&timer->links);
    timer->pending = false;
}

// Moves the first timer to `due`, and those that follow within the slack.
void take_due(ATLISTENTRY &due)
{
    std::uint32_t later = 0;
    delay_timer_t *timer = first_pending();
    do {
        take_off(timer);
        ATInsertTailList(&due, &timer->links);
        timer = first_pending();
        if (timer)
            later += timer->remaining;
    } while (timer && later <= slack);
    if (timer)
        timer->remaining = later;
}

// --- unused timers

bool delay_new_timer()
{
    auto *timer = new (mem_system) delay_timer_t{};
    if (!timer)
        return false;
    tx_semaphore_create(timer->timerBasedDelay, "timerBasedDelay", 0);
    MInsertHeadList(&timers.free, &timer->links);
    return true;
}

// Returns null when memory is short.
delay_timer_t *delay_alloc_timer(std::uint32_t msec)
{
    ATLISTENTRY *entry;
    while (!(entry = MRemoveHeadList(&timers.free))) {
        if (!delay_new_timer())
            return nullptr;
    }
    delay_timer_t *timer = timer_of(entry);
    timer->period = msec * counts_per_msec;
    timer->callback = nullptr;
    timer->repeat = timer->cancelled = false;
    return timer;
}

void delay_free_timer(delay_timer_t *timer)
{
    timer->cancelled = false;
    MInsertHeadList(&timers.free, &timer->links);
}

void delay_timer_complete(delay_timer_t *timer)
{
    if (!timer->callback) {
        TRACE("timer: sem put  %x\n", timer);
        tx_semaphore_put(timer->timerBasedDelay);  // who waits for it frees the timer
        return;
    }
    if (!timer->cancelled) {
        TRACE("timer: Callback  %x\n", timer);
        timer->callback(timer->user_data);
    }
    if (timer->repeat && !timer->cancelled)
        delay_timer_insert(timer);
    else
        delay_free_timer(timer);
}

}  // namespace

tx_status delay_msec_blocking(std::uint32_t milliseconds)
{
    delay_timer_t *timer =
        milliseconds <= longest_blocking_msec ? delay_alloc_timer(milliseconds) : nullptr;
    if (!timer)
        return tx_thread_sleep((milliseconds + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK);
    TRACE("timer: Delay blocking %x %d\n", timer, timer->period);
    delay_timer_insert(timer);
    tx_status status = tx_semaphore_get(timer->timerBasedDelay, TX_WAIT_FOREVER);
    delay_free_timer(timer);
    TRACE("timer: UNBLOCKED\n");
    return status;
}

delay_timer_t *delay_msec_start(std::uint32_t msec, delay_callback_t callback,
                                std::uintptr_t user_data, bool repeat)
{
    DBG_ASSERT(msec > 0);
    DBG_ASSERT_TEXT("timer_complete_callback != NULL", callback);
    delay_timer_t *timer = delay_alloc_timer(msec);
    if (!timer)
        return nullptr;
    timer->callback = callback;
    timer->user_data = user_data;
    timer->repeat = repeat;
    TRACE("timer: Delay non-blocking ticks %x %d\n", timer, timer->period);
    delay_timer_insert(timer);
    return timer;
}

delay_timer_t *delay_cancel(delay_timer_t *timer)
{
    if (timer) {
        timer->cancelled = true;
        delay_send_request(timer);
    }
    return nullptr;
}

void delay_timer_cancel_process(delay_timer_t *timer)
{
    mutex_guard guard{timers.pending.mutex};
    if (!timer->cancelled || !timer->pending)
        return;  // it has expired meanwhile
    bool was_first = timer == first_pending();
    if (delay_timer_t *next = next_pending(&timer->links))
        next->remaining += timer->remaining;
    take_off(timer);
    delay_free_timer(timer);
    if (was_first)
        restart_clock();
}

void delay_timer_expire()
{
    ATLISTENTRY due;
    ATInitList(&due);
    {
        mutex_guard guard{timers.pending.mutex};
        if (!timers.expired)
            return;
        stop_clock();
        timers.completing = true;
        take_due(due);
    }
    // Callbacks run without the list's lock, to avoid a deadlock with locks that they take.
    while (ATLISTENTRY *entry = ATRemoveHeadList(&due))
        delay_timer_complete(timer_of(entry));

    mutex_guard guard{timers.pending.mutex};
    timers.completing = false;
    start_clock();
}

void delay_dump_pending()
{
    mutex_guard guard{timers.pending.mutex};
    if (!first_pending() || !logger_enabled(log_id, LOG_ERR))
        return;
    dbg_printf("timer: *** mSec Timer list is NOT empty!!\n");
    for (delay_timer_t *timer = first_pending(); timer; timer = next_pending(&timer->links))
        dbg_printf("timer: *** timer_complete_callback: %08X\n", timer->callback);
}

void timerdelay_init()
{
    timer_init();
    timers.msecDelayTimer = TimerOpen(TIMER_ANY_APB);
    MInitList(&timers.pending);
    MInitList(&timers.free);
    dbg_register_assert_hook(delay_halt_hook);
    for (unsigned i = 0; i < first_timers; ++i)
        delay_new_timer();
    delay_cmd_init();
    delay_pwr_init();
}
