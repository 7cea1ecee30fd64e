// printable.h: texts from outside, to be shown on a terminal.
#pragma once

#include <string>
#include <string_view>

// Strangers choose these texts, which must not control the terminal: control characters become
// dots.
inline std::string str_printable(std::string_view text)
{
    std::string printable{text};
    for (char &ch : printable)
        if ((ch >= 0 && ch < ' ') || ch == 0x7F)
            ch = '.';
    return printable;
}
