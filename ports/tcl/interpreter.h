// interpreter.h: the Tcl interpreter of one command context.
//
// Its scripts come from print jobs too, so it lives in a process of its own (see sandbox.cpp). A
// script that breaks that process, or computes for longer than ten seconds, ends it: the result
// says so, and started() is false until start() begins afresh, without any variables or procedures.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "ports/tcl/messages.h"

enum class tcl_outcome {
    ok,
    error,
    // Only feed() returns these.
    incomplete,  // there is no whole command yet
    in_quotes,   // the same, and what there is ends within quotes
};

// All of it is for one firmware thread.
class tcl_interpreter {
public:
    // Runs a bound command; words[0] is its name. Returns whether it succeeded, and may leave a
    // result. It may call eval().
    using command_runner =
        std::function<bool(std::vector<std::string> &words, std::string &result)>;

    explicit tcl_interpreter(command_runner run) : run_command_{std::move(run)} {}
    ~tcl_interpreter();
    tcl_interpreter(const tcl_interpreter &) = delete;
    tcl_interpreter &operator=(const tcl_interpreter &) = delete;

    // Starts a new process, in place of one that runs. Returns whether that worked.
    bool start();
    void stop();
    // For a bound command: ends the script that called it, in a way that no script can catch.
    void interrupt();
    bool started() const { return socket_ >= 0; }

    // Makes Tcl commands of these names, in place of others that have them.
    void bind(std::vector<std::string> names);

    tcl_outcome eval(std::string_view script);
    // Adds to a stream, and runs what it holds if that is a complete command now. A NUL at the end
    // of the text runs it in any case. What isn't complete may end in quotes.
    tcl_outcome feed(std::string_view text);
    // The result of the last script that ended.
    const std::string &result() const { return result_; }

private:
    tcl_outcome run(tcl_message_kind kind, std::string_view text);
    bool exchange(tcl_message &message);
    void answer_call(tcl_message &message);

    command_runner run_command_;
    std::string result_;
    int socket_ = -1;
    int process_ = 0;
    bool interrupted_ = false;
    int depth_ = 0;  // scripts under way, each started by a command of the one before
    std::chrono::microseconds patience_{};
};
