// dbg.h: formatted output to the debug console.
#pragma once

#include <cstdarg>
#include <cstddef>

// Prints to the console's ring; a background thread writes it to the UART. Conversions are the
// format engine's: `l` means 32 bits, `%p` eight digits. Returns the number of characters, or a
// negative value for an empty or wrong format and before dbg_init().
int dbg_printf(const char *format, ...);
int dbg_vprintf(const char *format, std::va_list arguments);

// Format into a buffer by the same rules. The sized forms write at most `size` bytes, the final NUL
// included. All return the length that the whole text has, or 0 for a wrong format.
int dbg_sprintf(char *buffer, const char *format, ...);
int dbg_vsprintf(char *buffer, const char *format, std::va_list arguments);
int dbg_snprintf(char *buffer, std::size_t size, const char *format, ...);
int dbg_vsnprintf(char *buffer, std::size_t size, const char *format, std::va_list arguments);

constexpr int DBG_TEXT_CUT = -11;
// The same, for callers who must know whether the text was cut. Return 0 or DBG_TEXT_CUT, and store
// the length of the whole text; or return -1 for a wrong format.
int dbg_snprintf_len(char *buf, std::size_t size, int *stringlen, const char *format, ...);
// The same, but a size of 0 sets no limit, and a null buffer sends the text to the console.
// `length` may be null.
int dbg_format_to(char *buffer, std::size_t size, int *length, const char *format,
                  std::va_list arguments);
