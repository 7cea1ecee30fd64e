// history.h: the lines that were typed on the console, the newest first.
#pragma once

#include <cstddef>

constexpr unsigned dbg_history_size = 128;

// Remembers a line, unless it is the newest one again or memory is short.
void dbg_history_add(const char *line, std::size_t length);
// Null when there is no such line.
const char *dbg_history_get(unsigned index);
