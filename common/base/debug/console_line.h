// console_line.h: the serial line that the console is on, for the sources of this folder. The
// UART's driver defines it.
#pragma once

#include <cstdint>

void dbg_line_open();
// Returns when the line has taken all bytes.
void dbg_line_write(const char *data, std::uint32_t length);
// Waits at most so many ticks for keys. Returns how many came, at most 63.
std::uint32_t dbg_line_read(char *keys, std::uint32_t max_length, std::uint32_t ticks);
