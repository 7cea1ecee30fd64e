#include "common/print/parsers/pjl/pjl_parser.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/print/parsers/pjl/pjl_commands.h"
#include "common/print/parsers/support/parser_thread.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::string_view pjl_prefix = "@PJL";
constexpr std::string_view start_of_comment = "@PJL COMMENT ";

// Drops what stands between commands.
std::string_view without_gap(std::string_view data)
{
    for (;;) {
        data.remove_prefix(std::min(data.find_first_not_of(" \t\r\n\f\v"), data.size()));
        if (!data.starts_with(universal_exit_language))
            return data;
        data.remove_prefix(universal_exit_language.size());
    }
}

// Returns what stands between "@PJL" and the end of the next line; nothing when it hasn't come yet,
// or something else follows. Some drivers end their last line with the exit language alone.
std::optional<std::string_view> take_line(std::string_view &data)
{
    data = without_gap(data);
    const std::size_t end = std::min(data.find('\n'), data.find(universal_exit_language));
    if (!data.starts_with(pjl_prefix) || end == data.npos)
        return std::nullopt;
    const std::string_view line = data.substr(pjl_prefix.size(), end - pjl_prefix.size());
    data.remove_prefix(data[end] == '\n' ? end + 1 : end);
    return line;
}

// Whether the parser can do something with the data: carry out a line, drop a gap, or leave what
// isn't PJL to another parser.
bool has_line(std::string_view data)
{
    return take_line(data) || data.empty() ||
           !(data.starts_with(pjl_prefix) || pjl_prefix.starts_with(data) ||
             universal_exit_language.starts_with(data));
}

constexpr parser_language languages[] = {
    {.name = "PJL", .signature = pjl_prefix, .has_command = has_line},
    {.name = "PJL", .signature = universal_exit_language, .has_command = has_line},
};
constexpr parser_identity identity{.thread_name = "PJLPar",
                                   .queue_name = "PJL",
                                   .module = PJLPARSERID,
                                   .languages = languages,
                                   .stack_size = 8192};

struct {
    parser_thread thread;
    char input[1024];
} parser;

// Returns whether the host has taken it.
bool send_answer(IOReg &pipe, std::string_view text)
{
    const auto size = static_cast<std::uint32_t>(text.size());
    void *copy = mem_malloc(size);
    if (!copy)
        return false;
    std::memcpy(copy, text.data(), size);
    return pipe_write_briefly(&pipe, copy, size) > 0;
}

void enter_language(IOReg &pipe, const std::string &name)
{
    if (connmgr_select_language(&pipe, name.c_str()) == 0)
        return;
    dbg_printf("PJL: unknown language %s, flushing\n", name.c_str());
    connmgr_pass_over(&pipe);
}

void put_back(IOReg &pipe, std::string_view data)
{
    agPipeRewind(&pipe, data.data(), static_cast<std::uint32_t>(data.size()));
}

// Carries out the lines that have come whole, up to the next document.
int parse(IOReg &pipe)
{
    const int length = pipe.read(&pipe, parser.input, sizeof parser.input, pipe_read_at_once);
    const std::string_view all{parser.input, static_cast<std::size_t>(std::max(length, 0))};
    std::string_view data = all;
    std::string language;
    bool host_reads = true;  // one that has left an answer unread gets no more
    while (language.empty()) {
        const auto line = take_line(data);
        if (!line)
            break;
        pjl_outcome outcome = pjl_execute(*line, pipe);
        if (!outcome.answer.empty())
            host_reads = host_reads && send_answer(pipe, outcome.answer);
        language = outcome.language;
    }
    if (data.size() == sizeof parser.input) {
        // The line is too long, so what is still to come of it is read as a comment. The last bytes
        // here may begin the exit language.
        put_back(pipe, data.substr(data.size() - universal_exit_language.size() + 1));
        data = start_of_comment;
    } else if (data.size() == all.size()) {
        data = {};  // a line without an end isn't carried out
    }
    put_back(pipe, data);
    if (!language.empty())
        enter_language(pipe, language);
    return 0;
}

}  // namespace

void pjl_parser_init()
{
    parser.thread.start(identity, parse);
}
