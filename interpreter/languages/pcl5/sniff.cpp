// Whether the first bytes of a job are PCL 5: a form feed or an escape sequence decides.
#include <string_view>

#include "interpreter/languages/input/exit_language.h"
#include "interpreter/languages/pcl5/pcl5.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/languages/sniffer/sniffer.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/nodes/node.h"

namespace {

// Sequences that belong to other languages when they begin the job.
constexpr struct {
    std::string_view start;
    const char *name, *possible_name;  // for the trace; the latter when the data ends within it
} foreign_escapes[] = {
    {UEL, "UEL", "UEL"},
    {"\033|q", "QA", "QA"},
    {"\033!", "DEBUG", "QA"},
};

STsniffResult verdict(STsniffResult result, const char *reason)
{
    PCL_TRACE(CYCLE, "pcl5sniff %s\n", reason);
    return result;
}

STsniffResult sniff_first_escape(std::string_view rest)
{
    for (auto [start, name, possible_name] : foreign_escapes) {
        if (rest.starts_with(start))
            return verdict(SNIFF_FAILURE, name);
        if (start.starts_with(rest)) {
            PCL_TRACE(CYCLE, "pcl5sniff possibly %s\n", possible_name);
            return SNIFF_UNKNOWN;
        }
    }
    return verdict(SNIFF_SUCCESS, "escape");
}

STsniffResult sniff_at(std::string_view data, std::size_t at)
{
    std::string_view rest = data.substr(at);
    switch (rest[0]) {
    case '\004':  // ends PostScript jobs, and often comes before one
        return SNIFF_FAILURE;
    case '@':
        return rest.starts_with("@PJL ") ? verdict(SNIFF_FAILURE, "PJL") : SNIFF_UNKNOWN;
    case '\f':
        return verdict(SNIFF_SUCCESS, "formfeed");
    case ESC:
        return data.find_first_not_of(" \r\n") < at ? verdict(SNIFF_SUCCESS, "data before escape")
                                                    : sniff_first_escape(rest);
    default:
        return SNIFF_UNKNOWN;
    }
}

}  // namespace

int pcl5sniff(const char *data, int count, const char **end)
{
    std::string_view text(data, count);
    STsniffResult result = SNIFF_UNKNOWN;
    std::size_t scanned = 0;
    while (result == SNIFF_UNKNOWN && scanned < text.size())
        result = sniff_at(text, scanned++);
    if (result == SNIFF_UNKNOWN && count >= SNIFF_LENGTH)
        result = SNIFF_FAILURE;
    *end = data + (result == SNIFF_SUCCESS ? scanned : text.size());

    PCL_TRACE(CYCLE, "PCL5sniff (%d): %s%dbytes\n", count, snifferResultName(result),
              int(*end - data));
    return result;
}
