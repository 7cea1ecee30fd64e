// memlog.h: a log in memory, for code that can't wait for the console.
//
// The "slog" commands print it. When its 512 KiB are full, the newest records replace the oldest.
#pragma once

#include <cstdint>

// Appends a record: a number, the microseconds since the previous one, and the text. Only the first
// 128 characters are kept, and 256 are a programming error. Any thread and any interrupt may call.
void logger_memlog_printf(const char *format, ...);

void logger_memlog_clear();
// Prints the whole log to the console. Records that are written meanwhile may come out cut.
void logger_memlog_dump();

void memlog_init();
// Registers "slog" and "slogmem".
void memlog_cmd_register();
