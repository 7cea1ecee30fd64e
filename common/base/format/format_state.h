// format_state.h: what the parts of the format engine share.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string_view>

#include "common/base/format/format.h"

// Bits for the characters "-", "+", " ", "0" and "#" of a directive.
enum format_flag : unsigned {
    format_left = 0x01,
    format_plus = 0x02,
    format_blank = 0x04,
    format_zero = 0x08,
    format_alternate = 0x10,
};

// The argument's size: nothing, "hh", "h", "l" and "ll". Without one it has 32 bits, like a word.
enum class format_length { none, byte, half, word, double_word };

struct format_state {
    format_writer writer;
    void *user;
    std::va_list arguments;
    int count = 0;

    // The directive that is being converted.
    unsigned flags = 0;  // of format_flag
    int width = 0;
    int precision = -1;  // -1: none
    format_length length = format_length::none;

    void put(char ch) { put(std::string_view{&ch, 1}); }
    void put(std::string_view text)
    {
        count += static_cast<int>(text.size());
        if (!text.empty())
            writer(text, user);
    }
    void repeat(char ch, int times);
};

// Writes the digits of `value` in front of `end`, and returns them. The base is 10 or a power of
// two, and `digits` has a character for each value below it.
std::string_view format_digits(char *end, std::uint64_t value, unsigned base, const char *digits);

// Conversions "e", "f" and "g", and their upper-case forms.
void format_float(format_state &state, char conversion, double value);
