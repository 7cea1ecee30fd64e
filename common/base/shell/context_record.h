// context_record.h: the internals of a command context.
#pragma once

#include <string>

#include "common/base/shell/context.h"
#include "kits/kernel/kernel.h"
#include "ports/tcl/interpreter.h"

constexpr std::uint32_t CMD_CONTEXT_COOKIE = 0x34DE234A;
constexpr std::uint32_t CMD_CONTEXT_TAIL_COOKIE = 0x1A2CE509;

struct cmd_context_t {
    cmd_context_t(const char *name, cmd_user user, std::function<bool()> should_stop);

    std::uint32_t cookie = CMD_CONTEXT_COOKIE;
    std::string thread_name;
    cmd_user user;
    std::function<bool()> should_stop;
    cmd_context_t *next = nullptr;  // in the list of those whose threads run

    // Who holds `producer` has the context: one caller at a time. It signals `wanted` to the
    // thread, and waits for `done`.
    tx_thread thread;
    tx_semaphore producer{.name = "CMDprod"};
    tx_semaphore wanted{.name = "CMDcons"};
    tx_semaphore done{.name = "CMDdone"};
    bool stopping = false;

    // The caller's text, and the result of running it.
    std::string_view text;
    bool is_stream = false;
    tcl_outcome outcome = tcl_outcome::ok;
    std::string held;  // characters of the stream that the interpreter hasn't seen yet

    tcl_interpreter interpreter;
    std::size_t bound_commands = 0;  // the first ones registered, which the interpreter knows
    std::string result;              // of the shell command that runs

    cmd_output output = nullptr;
    void *output_user = nullptr;
    char buffer[256];
    std::uint32_t fill = 0;

    std::uint32_t tail_cookie = CMD_CONTEXT_TAIL_COOKIE;
};

// Returns 0 for a context that is alive, or a negative value.
int cmd_context_check(const cmd_context_t *context);

void cmd_context_write(cmd_context_t &context, std::string_view text);
