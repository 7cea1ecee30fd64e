// backtrace.h: prints a backtrace on the console, by polled output.
#pragma once

#include <cstdint>

// Prints the frames from `frame` outwards, which is a frame pointer such as cpu_current_frame().
// `address` is where its function was executing.
void dbg_print_backtrace(const void *frame, std::uint32_t address);
