// scanlog.h: the scanner's own log, on the debug console. "scan log N" sets its level, which is 1
// after power-on.
#pragma once

#include <cstdarg>
#include <cstdint>

// Prints when the log's level is at least `level`. Texts are cut at 126 characters.
void scanlog_print(int level, const char *format, ...);
void scanlog_print1(const char *format, ...);  // level 1: failures, and what users ask for
void scanlog_print2(const char *format, ...);  // level 2: traces
void scanlog_print3(const char *format, ...);  // level 3: traces of each buffer
// Prints at any level.
void scanlog_vprint(const char *format, std::va_list arguments);

void scanlog_set_level(int level);
int scanlog_get_level();

// Prints the bytes at level 2, 16 a line.
void scanlog_hex_dump(const void *address, std::uint32_t length);
