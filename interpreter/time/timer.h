// timer.h: the interpreter's clock, its sleep, and trace lines with the time.
//
// The clock counts milliseconds over all 32 bits; differences of two readings stay right when it
// wraps. This system arms no timers: setTimer() answers null and the callback never runs.
#pragma once

#include <cstdint>

std::uint32_t timerNow();
std::uint32_t timerElapsed(std::uint32_t later, std::uint32_t earlier);

// Lets the rest of the system run for `ticks` of 10 ms. Returns 0.
int timerSleep(std::uint32_t ticks);

struct STtimer;
using timerFunction = void (*)(void *context);

int timerPrologue(void *context);
int timerEpilogue();
STtimer *setTimer(std::uint32_t milliseconds, timerFunction callback, void *context);
int timerCancel();
int timerRestart(STtimer *timer);
int timerValidate(const STtimer *timer);  // 0 unless null
void timerDelete(STtimer *timer);

// Seconds and microseconds of a real-time clock, which this system lacks: both 0, after a
// complaint.
void get_current_time(std::uint32_t *seconds, std::uint32_t *microseconds);
void timePrintNow(int newline);

// Prints the message with the time behind it when that bit (0 to 31) of the module's mask is set.
void traceTimed(int whom, int bit, const char *format, ...) __attribute__((format(printf, 3, 4)));
