// timer.cpp: timers, and the thread that runs their callbacks.
#include "kits/kernel/kernel.h"
#include "kits/kernel/scheduler.h"
#include "machine/core/bus.h"

namespace {

// Callbacks run in a thread of their own, the most urgent of all, and not in the tick's interrupt.
tx_thread timer_thread;
tx_semaphore timer_work;  // only its list of waiters is used

// The timers whose callbacks are due.
struct {
    tx_timer *first = nullptr;
    tx_timer *last = nullptr;
} expired;

void run_callbacks(std::uintptr_t)
{
    for (;;) {
        // Blocks directly, since may_wait() refuses this thread for the callbacks' sake.
        if (!expired.first)
            wait_in(timer_work.waiters, TX_SEMAPHORE_SUSP, &timer_work, TX_WAIT_FOREVER,
                    TX_SUCCESS);
        while (tx_timer *timer = expired.first) {
            expired.first = timer->next_expired;
            timer->callback(timer->argument);
        }
        expired.last = nullptr;
    }
}

void forget_expiry(const tx_timer &timer)
{
    tx_timer *previous = nullptr;
    tx_timer *other = expired.first;
    while (other && other != &timer) {
        previous = other;
        other = other->next_expired;
    }
    if (!other)
        return;
    if (previous)
        previous->next_expired = timer.next_expired;
    else
        expired.first = timer.next_expired;
    if (expired.last == &timer)
        expired.last = previous;
}

void expire_timer(void *owner)
{
    auto &timer = *static_cast<tx_timer *>(owner);
    if (timer.period_ticks > 0)
        set_alarm(timer.alarm, timer.period_ticks);
    forget_expiry(timer);
    timer.next_expired = nullptr;
    if (expired.first)
        expired.last->next_expired = &timer;
    else
        expired.first = &timer;
    expired.last = &timer;
    if (timer_work.waiters.first)
        wake(timer_thread, TX_SUCCESS);
}

}  // namespace

void create_timer_thread()
{
    tx_semaphore_create(timer_work, "timer thread", 0);
    constexpr unsigned most_urgent = 0;
    tx_thread_start(timer_thread, "System Timer Thread", run_callbacks, most_urgent);
}

bool tx_in_timer_thread()
{
    return tx_thread_identify() == &timer_thread;
}

tx_status tx_timer_create(tx_timer &timer, const char *name, tx_entry callback,
                          std::uintptr_t argument, std::uint32_t first_ticks,
                          std::uint32_t period_ticks, bool auto_start)
{
    kernel_call();
    if (timer.alarm.set) {
        machine::report_misuse("kernel", "the timer \"%s\" is created while it runs", name);
        return TX_OBJECT_ERROR;
    }
    forget_expiry(timer);  // it may have existed before, with a callback that is still due
    timer = {};
    timer.name = name;
    timer.callback = callback;
    timer.argument = argument;
    timer.first_ticks = first_ticks;
    timer.period_ticks = period_ticks;
    timer.alarm.expire = expire_timer;
    timer.alarm.owner = &timer;
    return auto_start ? tx_timer_activate(timer) : TX_SUCCESS;
}

tx_status tx_timer_delete(tx_timer &timer)
{
    return tx_timer_deactivate(timer);
}

tx_status tx_timer_activate(tx_timer &timer)
{
    kernel_call();
    if (!timer.alarm.set)
        set_alarm(timer.alarm, timer.first_ticks);
    return TX_SUCCESS;
}

tx_status tx_timer_deactivate(tx_timer &timer)
{
    kernel_call();
    clear_alarm(timer.alarm);
    forget_expiry(timer);
    return TX_SUCCESS;
}

tx_status tx_timer_change(tx_timer &timer, std::uint32_t first_ticks, std::uint32_t period_ticks)
{
    kernel_call();
    timer.first_ticks = first_ticks;
    timer.period_ticks = period_ticks;
    return TX_SUCCESS;
}
