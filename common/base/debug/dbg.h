// dbg.h: formatted output to the debug console.
#pragma once

#include <cstdarg>
#include <cstddef>

// Prints to the console's ring; a background thread writes it to the UART. Conversions are the
// format engine's: `l` means 32 bits, `%p` eight digits. Returns the number of characters, or a
// negative value.
int dbg_printf(const char *format, ...);
int dbg_vprintf(const char *format, std::va_list arguments);

// Formats into a buffer by the same rules. The sized forms write at most `size` bytes, the final
// NUL included, and return the length that the whole text has.
int dbg_sprintf(char *buffer, const char *format, ...);
int dbg_vsprintf(char *buffer, const char *format, std::va_list arguments);
int dbg_snprintf(char *buffer, std::size_t size, const char *format, ...);
int dbg_vsnprintf(char *buffer, std::size_t size, const char *format, std::va_list arguments);

// The same, for callers who must know whether the text was cut: return 0, DBG_TEXT_CUT, or -1 for a
// wrong format, and store the length of the whole text. A size of 0 sets no limit; without a buffer
// the text goes to the console.
constexpr int DBG_TEXT_CUT = -11;
int dbg_snprintf_len(char *buf, std::size_t size, int *stringlen, const char *format, ...);
int dbg_format_to(char *buffer, std::size_t size, int *length, const char *format,
                  std::va_list arguments);
