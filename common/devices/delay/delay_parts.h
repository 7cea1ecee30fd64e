// delay_parts.h: what the sources of the delay manager share.
#pragma once

struct delay_timer_t;

// Wakes the delay manager's thread, which serves due timers and frees the cancelled timer, if one
// is given. Any thread or interrupt may call. A full queue is harmless: the thread is about to run
// anyway, and a cancelled timer that it wasn't told of is freed when its time is over.
void delay_send_request(delay_timer_t *cancelled);

// --- the millisecond timers, for that thread alone

void timerdelay_init();
// Serves the timers that have expired, if any.
void delay_timer_expire();
void delay_timer_cancel_process(delay_timer_t *timer);

// --- the power driver and the command

// Prints the timers that are still running at power-down.
void delay_dump_pending();
void delay_pwr_init();
void delay_cmd_init();

// --- the microsecond delays

// Makes delay_usec() busy-wait, since interrupts are off during a halt.
void delay_halt_hook();
