// delay_usec.h: waits of some microseconds, during which other threads run.
#pragma once

#include <cstdint>

struct delay_usec_timer_t;

// Takes a hardware timer, for one thread at a time. Returns null when none is free or memory is
// short.
delay_usec_timer_t *delay_usec_timer_create();
// Null is fine. Returns 0.
int delay_usec_timer_destroy(delay_usec_timer_t *delay);

// Without a timer, and for less than 50 us, it busy-waits. From 1024 us on the time is cut to steps
// of 10 us, above 10 ms to whole milliseconds. Above 100 ms it is rounded up to kernel ticks.
void delay_usec(delay_usec_timer_t *delay, std::uint32_t usec);
