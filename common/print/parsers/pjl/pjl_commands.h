// pjl_commands.h: carries out one line of PJL.
#pragma once

#include <string>
#include <string_view>

struct IOReg;

struct pjl_outcome {
    std::string answer;    // to be sent to the host, if not empty
    std::string language;  // the one that the line enters, in upper case; or empty
};

// `line` is what stands between "@PJL" and the line's end. Settings are kept in the pipe's pjl_job.
pjl_outcome pjl_execute(std::string_view line, IOReg &pipe);
