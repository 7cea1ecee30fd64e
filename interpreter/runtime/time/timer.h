// timer.h: the interpreter's clock, its sleep, and trace lines with the time.
#pragma once

#include <cstdint>

// Milliseconds. The difference of two readings stays right when the clock wraps.
std::uint32_t timerNow();
std::uint32_t timerElapsed(std::uint32_t later, std::uint32_t earlier);

// Lets the rest of the system run for `ticks` of 10 ms. Returns 0.
int timerSleep(std::uint32_t ticks);

// There are no timers here: answers null, and `callback` is never called.
void *setTimer(std::uint32_t milliseconds, void (*callback)(void *context), void *context);

// Seconds and microseconds of a real-time clock, which this system lacks: 0, after a complaint.
void get_current_time(std::uint32_t *seconds, std::uint32_t *microseconds);

// Prints that time as "h:mm:ss.hh", or "m:ss.hh" within the first hour.
void timePrintNow(int newline);

// If `bit` (0 to 31) is set in the trace mask of the module `whom` (DBGmodule), prints the message
// and behind it the time.
void traceTimed(int whom, int bit, const char *format, ...) __attribute__((format(printf, 3, 4)));
