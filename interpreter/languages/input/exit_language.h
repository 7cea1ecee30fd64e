// exit_language.h: the universal exit language, the sequence that ends a job in every language.
#pragma once

#include <cstddef>
#include <string_view>

constexpr char ESC = '\x1b';
constexpr std::string_view UEL = "\x1b%-12345X";

// Finds the sequence in data that comes byte by byte.
class UELfinder {
public:
    // True when this byte completes the sequence. The search is over then.
    bool take(int byte)
    {
        if (byte == UEL[matched])
            ++matched;
        else
            matched = byte == ESC ? 1 : 0;  // an ESC may begin the sequence anew
        return matched == UEL.size();
    }

private:
    std::size_t matched = 0;
};
