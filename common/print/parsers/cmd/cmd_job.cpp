#include "common/print/parsers/cmd/cmd_job.h"

#include <cstring>
#include <functional>
#include <string>
#include <string_view>

#include "common/base/memory/memory.h"
#include "common/base/shell/context.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t stop_check_ms = 100;

bool take_signature(IOReg &pipe)
{
    std::string seen;
    char ch;
    while (pipe.read(&pipe, &ch, 1, pipe_read_within_timeout) == 1) {
        seen += ch;
        if (seen == cmd_job_signature)
            return true;
        if (!std::string_view{cmd_job_signature}.starts_with(seen))
            break;
    }
    agPipeRewind(&pipe, seen.data(), static_cast<std::uint32_t>(seen.size()));
    return false;
}

struct host_output {
    IOReg &pipe;
    std::function<bool()> should_stop;
};

int write_copy(IOReg &pipe, const char *text, std::uint32_t length)
{
    void *copy = mem_malloc(length);
    if (!copy)
        return -1;
    std::memcpy(copy, text, length);
    return pipe.write(&pipe, copy, length);
}

// The output of the commands goes back to the host. A network connection refuses more while the
// host has too much to take, but USB keeps it all, also for a program that never reads.
void cmd_parser_write(void *user_data, const char *text, std::uint32_t length)
{
    auto &[pipe, should_stop] = *static_cast<host_output *>(user_data);
    if (write_copy(pipe, text, length) >= 0)
        return;
    while (!should_stop() && !pipe_wait_until_sent(&pipe, stop_check_ms)) {
    }
    write_copy(pipe, text, length);
}

}  // namespace

int cmd_parser_parse(IOReg &pipe, bool (*is_cancelled)())
{
    if (!take_signature(pipe))
        return cmd_job_nothing_read;

    pipe.host.enter(host_stage::in_document);
    std::uint32_t started = tx_time_get();
    bool stopped = false;
    auto should_stop = [&] {
        // The time of a command counts as the host's silence: both keep other hosts out. Each
        // pipe.read() ends the host's wait, so it has to begin again here.
        pipe.host.begin();
        if (!stopped)
            stopped = tx_time_get() - started >= cmd_remote_limit_ticks || pipe.host.must_leave() ||
                      (is_cancelled && is_cancelled());
        return stopped;
    };

    // Without a context the job is read all the same, and nothing runs.
    cmd_context_t *context = cmd_context_create("@CMD", cmd_remote_user, should_stop);
    host_output output{pipe, should_stop};
    auto feed = [&](std::string_view text) {
        if (!should_stop())
            cmd_context_feed(context, text.data(), static_cast<std::uint32_t>(text.size()),
                             cmd_parser_write, &output);
    };
    // Hold back bytes that may be the start of the exit language. Only its first character is an
    // escape, so after a mismatch the match can restart at the mismatching character.
    std::size_t matched = 0;
    char ch;
    while (matched < universal_exit_language.size() && !should_stop() &&
           pipe.read(&pipe, &ch, 1, pipe_read_briefly) == 1) {
        if (ch != universal_exit_language[matched]) {
            feed(universal_exit_language.substr(0, matched));
            matched = 0;
        }
        if (ch == universal_exit_language[matched])
            ++matched;
        else
            feed({&ch, 1});
    }
    if (stopped)
        connmgr_pass_over(&pipe);
    // A NUL ends also a command that isn't whole, so that the host gets an error.
    feed({"\0", 1});
    cmd_context_destroy(context);
    pipe.host.end();
    return 0;
}
