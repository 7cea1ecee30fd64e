// delay_parts.h: what the sources of the delay manager share.
#pragma once

struct delay_timer_t;

// Wakes the delay manager's thread: it looks for whatever is due, and drops a cancelled timer if
// one is given. Any thread and any interrupt may call. The thread doesn't need to hear of every
// call: when the queue is full, it has yet to look anyway.
void delay_send_request(delay_timer_t *cancelled);

// --- the millisecond timers, for that thread alone

void timerdelay_init();
// Serves the timers that have expired, if any.
void delay_timer_expire();
void delay_timer_cancel_process(delay_timer_t *timer);

// --- the power driver and the command

// Prints which timers still run when the power goes.
void delay_dump_pending();
void delay_pwr_init();
void delay_cmd_init();

// Has delay_usec() busy-wait: no interrupt may end a wait any more.
void delay_halt_hook();
