// engine_timer.h: the timer that paces the engine's control. It runs on the mechanism's own clock,
// so everything that concerns paper, heat or the mirror is timed with it, never with kernel ticks.
#pragma once

#include <cstdint>

constexpr std::uint32_t engine_tick_ms = 50;

// Rounds down.
constexpr std::uint32_t engine_ticks_of_ms(std::uint32_t milliseconds)
{
    return milliseconds / engine_tick_ms;
}

// `on_tick` runs in interrupt context, and isn't called again before the tick is acknowledged.
void engine_timer_init(void (*on_tick)());
void engine_timer_run(bool on);
// Whether a tick has come that wasn't acknowledged.
bool engine_timer_is_pending();
// To be called when all the tick's work is done.
void engine_timer_acknowledge();
