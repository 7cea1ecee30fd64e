// console.h: starts the debug console, and switches its input and output.
//
// Both are off after the start, until they are switched on with the functions below, as the panel's
// service keys do. Only text from before the output thread's first run is sent all the same.
#pragma once

#include <cstdint>

// Opens the console's UART, starts its threads and registers the "dbg" commands.
void dbg_init();

// Console output, and the reading of commands.
void dbg_uart_output_enable();
void dbg_uart_output_disable();
void dbg_serial_in_resume();
void dbg_serial_in_suspend();

// Whether every command received has been answered, and all output has been handed to the UART.
// Bytes still in the UART's FIFO or on the line are not considered.
bool dbg_console_is_idle();

// Whether dbg_printf() prints at all, and whether it waits until its text has left.
void dbg_set_output_mode(bool enable, bool blocking);
// Puts the kernel's tick count, or the name of the thread, before each text that is printed.
void dbg_set_time_stamp(bool on);
void dbg_set_name_stamp(bool on);

// False in an interrupt and in the kernel's timer thread, which may not wait. True also while the
// kernel starts.
bool dbg_in_thread_context();

// The write function of standard output and standard error. Returns the length.
std::int64_t dbg_stdio_write(const void *data, std::int64_t length);
