// format.h: the firmware's own printf, on which every other formatted print is built.
//
// It knows the conversions %c %s %d %i %u %o %x %X %p %n %e %f %g and %%, with flags, width and
// precision. `l` means 32 bits and `ll` 64; %p prints eight digits. Floating-point values are cut,
// not rounded, and ignore the width. It allocates nothing and locks nothing.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string_view>

// Takes one character of the text, and what the caller gave with it.
using format_output = void (*)(std::uint8_t ch, void *user);

// Returns the number of characters, or -1 when the format is wrong: "??" then ends the text. A null
// `output` only counts. `user` is passed on to it.
int cmd_vformat(format_output output, void *user, const char *format, std::va_list arguments);

// The same, which hands over the text in pieces: faster where they can be copied whole.
using format_writer = void (*)(std::string_view piece, void *user);
int cmd_vformat_pieces(format_writer writer, void *user, const char *format,
                       std::va_list arguments);

// Formats into a buffer, which must be large enough. Returns the length without the final NUL. For
// a wrong, empty or missing format it returns -1, and writes no NUL.
int cmd_sprintf(char *buffer, const char *format, ...);
