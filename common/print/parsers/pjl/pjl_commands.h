// pjl_commands.h: carries out one line of PJL.
#pragma once

#include <string>
#include <string_view>

struct IOReg;

struct pjl_outcome {
    std::string answer;    // for the host
    std::string language;  // in upper case, when the line enters one
};

// `line` is what stands between "@PJL" and the line feed.
pjl_outcome pjl_execute(std::string_view line, IOReg &pipe);
