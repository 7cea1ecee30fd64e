// timer.h: the hardware timers, the system's microsecond clock and the watchdog.
//
// A timer belongs to the client that opened it. Its callback runs in interrupt context and must not
// wait. Functions with an int as result return 0.
#pragma once

#include <cstdint>

#include "common/base/debug/clock.h"

constexpr unsigned MAX_TIMER_ID = 11;

// What TimerOpen() takes in place of an id.
constexpr unsigned TIMER_ANY_APB = 255;  // a free one of the first block
constexpr unsigned TIMER_ANY = 253;      // a free one of all

// How long one count lasts.
enum timer_base_t : std::uint8_t {
    TIMER_BASE_1_USEC = 0x00,
    TIMER_BASE_10_USEC = 0x10,
    TIMER_BASE_100_USEC = 0x20,
    TIMER_BASE_1_MSEC = 0x30,
    TIMER_BASE_10_MSEC = 0x40,
    TIMER_BASE_100_MSEC = 0x50,
};

constexpr std::uint32_t TIMER_FOREVER = 0xFFFFFFFF;

using timer_callback_t = void (*)(std::uintptr_t user_data);

struct timer_settings_t {
    std::uint32_t period;  // in counts
    timer_base_t time_base;
    std::uint32_t count;  // 0 or 1: once; n: n + 1 times; or TIMER_FOREVER
    timer_callback_t callback;
    std::uintptr_t user_data;
};

struct apb_timer_t;

void timer_init();

// --- the microsecond clock: microseconds = wraps * 2^32 + timer_get_usec()

std::uint32_t timer_get_usec_wraps();
// Reads both consistently, even around a wrap.
std::uint64_t timer_get_usec_since_start();

// --- timers

// Takes a timer by its id, or any free one. Returns null when there is none.
apb_timer_t *TimerOpen(unsigned id);
// Also stops the timer, which may be null.
int TimerClose(apb_timer_t *timer);

// Takes effect with the next start; in the timer's own callback, the new period does at once. A
// count above 1, other than TIMER_FOREVER, is decremented in the caller's record.
void TimerConfigure(apb_timer_t *timer, timer_settings_t *config);
// Begins a whole period. After a stop it goes on with what is left of the count.
int TimerStart(apb_timer_t *timer);
void TimerStop(apb_timer_t *timer);
void TimerPause(apb_timer_t *timer);  // the same
// Like TimerStart(), but first takes one off what is left of the count, if that is above 1 and not
// TIMER_FOREVER.
int TimerRestart(apb_timer_t *timer);

// Null when memory is short. The caller frees it with mem_delete().
timer_settings_t *TimerGetConfig(const apb_timer_t *timer);
// Fills in the current value as the period, the time base, and the count as TimerConfigure() or
// TimerRestart() left it. Expiries don't change that.
void TimerGetCount(apb_timer_t *timer, timer_settings_t *config);
// The counts since the start or the last expiry.
std::uint32_t timer_get_count(const apb_timer_t *timer);

// Stops all timers for good, when the hardware is shut down.
void timer_disable_all();

// --- the watchdog, which is timer 0. It is off until somebody starts it.

// The period is in counts of the time base. Both hold from the next watchdog_enable() on.
void watchdog_set_config(std::uint32_t period, timer_base_t time_base);
void watchdog_get_config(std::uint32_t *period, timer_base_t *time_base);
// To enable it twice is a programming error.
void watchdog_enable();
void watchdog_disable();
// Begins a new period, at whose end the chip would reset.
void watchdog_kick();
// Enables the watchdog with a period of so many seconds, and starts a thread that kicks it. Does
// nothing for 0, or when called again.
void watchdog_start(std::uint32_t seconds);
