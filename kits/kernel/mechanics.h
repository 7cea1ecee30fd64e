// mechanics.h: pauses for what motors and levers do in a known time.
//
// They run with the board's motors, which may be hurried while the tick and all time-outs keep
// their time (machine/core/true_time.h). Use them where a motor would otherwise be too far on.
#pragma once

#include <chrono>
#include <cstdint>

void mechanics_sleep_for(std::chrono::nanoseconds time);
// Like tx_thread_sleep(), also in that it ends with a tick.
void mechanics_sleep(std::uint32_t ticks);
