// watchdog.cpp: the watchdog, and the thread that keeps it from resetting the chip.
#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/devices/timer/timer.h"
#include "common/devices/timer/timer_registers.h"
#include "kits/board/bus.h"

namespace {

constexpr unsigned WATCHDOG = 0;  // the timer whose expiry resets the chip

// Bits of the watchdog's own register.
constexpr std::uint32_t watchdog_on = 1u << 31;
// A kick inverts these. While the watchdog is on, any other write resets the chip.
constexpr std::uint32_t kick_bits = 0xF;

constexpr std::uint32_t counts_per_second = 10;  // of 100 ms
constexpr std::uint32_t quarter_second = TX_TICKS_PER_SECOND / 4;

struct {
    apb_timer_t *timer = nullptr;
    std::uint32_t period = 0;
    timer_base_t time_base = TIMER_BASE_1_USEC;
    tx_thread thread;
} watchdog;

// The watchdog's register is the first of its timer's block.
std::uint32_t control_address()
{
    return timer_config_block_base(WATCHDOG);
}

void stop_and_kick()
{
    std::uint32_t control = bus_read32(control_address());
    bus_write32(control_address(), (control & ~watchdog_on) ^ kick_bits);
}

// Kicks four times in each period.
void watchdog_thread(std::uintptr_t seconds)
{
    for (;;) {
        tx_thread_sleep(static_cast<std::uint32_t>(seconds) * quarter_second);
        if (bus_read32(control_address()) & watchdog_on)
            watchdog_kick();
    }
}

}  // namespace

void watchdog_set_config(std::uint32_t period, timer_base_t time_base)
{
    watchdog.period = period;
    watchdog.time_base = time_base;
}

void watchdog_get_config(std::uint32_t *period, timer_base_t *time_base)
{
    *period = watchdog.period;
    *time_base = watchdog.time_base;
}

void watchdog_enable()
{
    watchdog.timer = TimerOpen(WATCHDOG);
    DBG_ASSERT_TEXT("inUse[WATCHDOG] == IDLE", watchdog.timer);
    stop_and_kick();
    bus_write32(timer_address(WATCHDOG, timer_control), 0);
    bus_write32(timer_address(WATCHDOG, timer_load), watchdog.period);
    bus_write32(timer_address(WATCHDOG, timer_control),
                watchdog.time_base | timer_enabled | timer_periodic);
    bus_write_bits(control_address(), watchdog_on, watchdog_on);
}

void watchdog_disable()
{
    stop_and_kick();
    TimerClose(watchdog.timer);
    watchdog.timer = nullptr;
}

void watchdog_kick()
{
    bus_write32(control_address(), bus_read32(control_address()) ^ kick_bits);
}

void watchdog_start(std::uint32_t seconds)
{
    static bool started = false;
    if (started || seconds == 0)
        return;
    started = true;
    watchdog_set_config(seconds * counts_per_second, TIMER_BASE_100_MSEC);
    watchdog_enable();
    tx_status status = threads_start(watchdog.thread, "WDT", watchdog_thread,
                                     {.stack_size = 2048, .argument = seconds});
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}
