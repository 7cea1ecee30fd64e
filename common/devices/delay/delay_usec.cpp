/*
 * Waits in one of three ways, chosen by length: a busy-wait, a one-shot hardware timer whose
 * callback puts a semaphore, or the kernel's sleep. A delay_usec_timer_t joins one hardware timer
 * to one semaphore and keeps the settings that are changed for each timed wait. Once
 * delay_halt_hook() has set the shared flag, all waits spin, whatever their length.
 */
#include "common/devices/delay/delay_usec.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/delay/delay_parts.h"
#include "common/devices/timer/timer.h"
#include "kits/kernel/kernel.h"

struct delay_usec_timer_t {
    tx_semaphore expired;
    apb_timer_t *delayTimer;
    timer_settings_t settings;
};

namespace {

constexpr std::uint32_t shortest_usec = 50;      // below, a busy-wait is cheaper
constexpr std::uint32_t longest_usec = 100'000;  // above, the kernel's tick is fine enough
constexpr std::uint32_t usec_per_tick = 1000 * TX_MSEC_PER_TICK;

bool halted = false;

void delay_usec_timer_signal(std::uintptr_t delay)
{
    // The argument is the user_data that delay_usec_timer_create() has set, so the callback wakes
    // the thread that waits for this very timer.
    tx_semaphore_put(reinterpret_cast<delay_usec_timer_t *>(delay)->expired);
}

// Longer times are counted in longer steps.
void set_period(timer_settings_t &settings, std::uint32_t usec)
{
    // 12'345 us become 12 steps of 1 ms, 1029 us become 102 steps of 10 us, and 1023 us stay
    // exact.
    if (usec > 10'000) {
        settings.time_base = TIMER_BASE_1_MSEC;
        settings.period = usec / 1000;
    } else if (usec >= 1024) {
        settings.time_base = TIMER_BASE_10_USEC;
        settings.period = usec / 10;
    } else {
        settings.time_base = TIMER_BASE_1_USEC;
        settings.period = usec;
    }
}

}  // namespace

delay_usec_timer_t *delay_usec_timer_create()
{
    timer_init();
    apb_timer_t *timer = TimerOpen(TIMER_ANY);
    if (!timer)
        return nullptr;
    auto *delay = new (mem_system) delay_usec_timer_t{};
    if (!delay) {
        TimerClose(timer);
        return nullptr;
    }
    tx_semaphore_create(delay->expired, "timerBasedDelay", 0);
    delay->delayTimer = timer;
    delay->settings = {.period = 0,
                       .time_base = TIMER_BASE_1_USEC,
                       .count = 1,
                       .callback = delay_usec_timer_signal,
                       .user_data = reinterpret_cast<std::uintptr_t>(delay)};
    return delay;
}

int delay_usec_timer_destroy(delay_usec_timer_t *delay)
{
    if (!delay)
        return 0;
    // The timer goes first, because its callback uses the semaphore and the object.
    TimerClose(delay->delayTimer);
    tx_semaphore_delete(delay->expired);
    mem_delete(delay);
    return 0;
}

void delay_usec(delay_usec_timer_t *delay, std::uint32_t usec)
{
    if (halted || !delay || usec < shortest_usec) {
        cpu_spin_delay_usec(usec);
        return;
    }
    DBG_ASSERT_TEXT("delayTimer->delayTimer", delay->delayTimer);
    if (usec > longest_usec) {
        // With ticks of 10 ms, 100'001 us give (100'001 + 9'999) / 10'000 = 11 ticks.
        tx_thread_sleep((usec + usec_per_tick - 1) / usec_per_tick);
        return;
    }
    set_period(delay->settings, usec);
    TimerConfigure(delay->delayTimer, &delay->settings);
    TimerStart(delay->delayTimer);
    tx_semaphore_get(delay->expired, TX_WAIT_FOREVER);
}

void delay_halt_hook()
{
    halted = true;
}
