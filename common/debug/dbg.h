// dbg.h: the debug console: what every module prints with.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

// Prints to the console's ring; a background thread writes it to the UART. Conversions are the
// format engine's: `l` means 32 bits, `%p` eight digits. Returns the number of characters, or a
// negative value.
int dbg_printf(const char *format, ...);

// Formats into a buffer by the same rules. The sized forms write at most `size` bytes, the final
// NUL included, and return the length that the whole text has.
int dbg_sprintf(char *buffer, const char *format, ...);
int dbg_vsprintf(char *buffer, const char *format, std::va_list arguments);
int dbg_snprintf(char *buffer, std::size_t size, const char *format, ...);
int dbg_vsnprintf(char *buffer, std::size_t size, const char *format, std::va_list arguments);
