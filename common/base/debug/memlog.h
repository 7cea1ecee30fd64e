// memlog.h: a log in memory, for code that can't wait for the console.
//
// The "slog" commands print it. When its 512 KiB are full, the newest records replace the oldest.
#pragma once

// Appends a record: a number, the microseconds since the previous one, and the text. Only the first
// 128 characters are kept, and 256 or more halt the firmware. Any thread and any interrupt may
// call.
void logger_memlog_printf(const char *format, ...);

void logger_memlog_clear();

constexpr int MEMLOG_TO_CONSOLE = -1;
// Prints the whole log to the console, or sends it through a connected socket. Records that are
// written meanwhile may come out cut. Returns 0, or -1 when the connection breaks.
int logger_memlog_dump(int socket = MEMLOG_TO_CONSOLE);

void memlog_init();
// Registers "slog" and "slogmem".
void memlog_cmd_register();
