// outbuf.h: the console's output ring buffer, and the thread that drains it.
//
// Any thread and any interrupt may put characters in. What was sent stays in the ring until it is
// overwritten.
#pragma once

#include <cstdint>
#include <string_view>

// Starts the thread "SerialOut".
void dbg_outbuf_init();

// Drops what a terminal doesn't print: only backspace, tab and line feed pass of the control
// characters. A full ring drops what doesn't fit, and says so later.
void dbg_outbuf_put(std::string_view text);
void dbg_outbuf_putc(char ch);

// The lock that keeps one print together. Contexts that may not block print without it.
void dbg_outbuf_lock();
void dbg_outbuf_unlock();
// Waits until the ring is drained. The output thread inherits the caller's priority meanwhile.
void dbg_outbuf_sync();
bool dbg_outbuf_is_drained();

// While the ring is bypassed, characters are discarded.
void dbg_outbuf_bypass_on();
void dbg_outbuf_bypass_off();
// For a halt, with the ring bypassed: the next character that hasn't been sent, or 0.
char dbg_outbuf_next_char();

// --- further receivers of the output

// Gets a piece of text, which has no final NUL. The thread that printed it may hold the heap's lock
// until this returns. So it must not allocate, nor wait for a lock under which others do.
using dbg_output_callback = void (*)(const char *data, std::uint32_t length, void *user_data);

struct dbg_output_receiver_t;

// Registers a callback for all output. Returns null when memory is short.
dbg_output_receiver_t *dbg_outbuf_add_receiver(dbg_output_callback callback, void *user_data);
void dbg_outbuf_remove_receiver(dbg_output_receiver_t *receiver);
// Passes on the last 8192 characters, one by one, whether they have been sent or not.
void dbg_outbuf_replay(dbg_output_callback callback, void *user_data);
