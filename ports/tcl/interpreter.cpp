/*
 * Runs Tcl scripts in a child process and talks to it over a socket pair. eval() and feed() share
 * run(), which sends the text and then serves the sandbox's calls until a done arrives. A command
 * may call eval() again, so run() nests, and all levels share one socket and one time budget. When
 * an exchange fails the stream can't be resumed, so the process is killed and start() must come
 * before the next script.
 */
#include "ports/tcl/interpreter.h"

#include <csignal>
#include <filesystem>

#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "kits/kernel/outside.h"

namespace {

using namespace std::chrono_literals;

// How long a line may compute. The time in the printer's own commands doesn't count.
constexpr std::chrono::microseconds time_limit = 10s;

// The sandbox lies beside the running executable: /opt/x/printer gives /opt/x/tcl_sandbox.
std::string sandbox_path()
{
    std::error_code ignored;
    return std::filesystem::read_symlink("/proc/self/exe", ignored).replace_filename("tcl_sandbox");
}

// Starts the sandbox with `socket` as its only descriptor. Returns its process, or 0.
pid_t start_sandbox(int socket)
{
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The copy at descriptor 0 lacks the close-on-exec flag that socketpair() set, so it survives
    // into the new program.
    posix_spawn_file_actions_adddup2(&files, socket, STDIN_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDIN_FILENO + 1);

    pid_t process = 0;
    std::string program = sandbox_path();
    char *const arguments[] = {program.data(), nullptr};
    char *const environment[] = {nullptr};
    if (posix_spawn(&process, program.c_str(), &files, nullptr, arguments, environment) != 0)
        process = 0;
    posix_spawn_file_actions_destroy(&files);
    return process;
}

}  // namespace

tcl_interpreter::~tcl_interpreter()
{
    stop();
}

bool tcl_interpreter::start()
{
    stop();
    interrupted_ = false;
    outside_call([this] {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
            return;
        process_ = start_sandbox(ends[1]);
        // With this copy closed, the sandbox holds the only other end, and its death shows at once
        // as the end of the stream.
        close(ends[1]);
        if (process_ != 0)
            socket_ = ends[0];
        else
            close(ends[0]);
    });
    return started();
}

void tcl_interpreter::stop()
{
    if (!started())
        return;
    outside_call([this] {
        close(socket_);
        kill(process_, SIGKILL);
        // Reaps the child, which would otherwise remain as a zombie. SIGKILL can't be caught, so
        // the wait is short.
        waitpid(process_, nullptr, 0);
    });
    socket_ = -1;
}

void tcl_interpreter::interrupt()
{
    // The flag outlasts stop(), so that each run() under way finds its next exchange failing and
    // reports the stop. start() clears it.
    interrupted_ = true;
    stop();
}

// Call it between scripts: while a call is open, the sandbox takes whatever isn't an eval for the
// reply.
void tcl_interpreter::bind(std::vector<std::string> names)
{
    if (names.empty())
        return;
    tcl_message message{tcl_message_kind::bind, std::move(names)};
    patience_ = time_limit;
    outside_call([&] { tcl_send(socket_, message, patience_); });
}

tcl_outcome tcl_interpreter::eval(std::string_view script)
{
    return run(tcl_message_kind::eval, script);
}

tcl_outcome tcl_interpreter::feed(std::string_view text)
{
    return run(tcl_message_kind::feed, text);
}

tcl_outcome tcl_interpreter::run(tcl_message_kind kind, std::string_view text)
{
    // Nested scripts use up what the outermost has left: after 4 seconds of computing, an eval()
    // from a command gets 6.
    if (depth_ == 0)
        patience_ = time_limit;
    ++depth_;
    tcl_message message{kind, {std::string{text}}};
    bool answered = exchange(message);
    // `message` is reused throughout: the call becomes its reply in answer_call(), and exchange()
    // puts the next message in its place.
    while (answered && message.kind == tcl_message_kind::call) {
        answer_call(message);
        answered = exchange(message);
    }
    --depth_;

    if (!answered || message.kind != tcl_message_kind::done || message.words.size() != 2) {
        // An interrupt also makes the exchange fail, so it is checked first. wait_for() brings the
        // patience to exactly zero on a timeout, which tells lateness from a dead or garbled
        // sandbox.
        result_ = interrupted_       ? "The command was stopped"
                  : patience_ == 0us ? "The command took too long"
                                     : "The command broke the interpreter";
        result_ += ". The shell begins afresh.";
        stop();
        return tcl_outcome::error;
    }
    result_ = std::move(message.words[1]);
    if (message.words[0] == "incomplete")
        return tcl_outcome::incomplete;
    if (message.words[0] == "in quotes")
        return tcl_outcome::in_quotes;
    return message.words[0] == "ok" ? tcl_outcome::ok : tcl_outcome::error;
}

// Sends the message and receives the next one in its place.
bool tcl_interpreter::exchange(tcl_message &message)
{
    bool answered = false;
    if (started())
        outside_call([&] {
            answered =
                tcl_send(socket_, message, patience_) && tcl_receive(socket_, message, patience_);
        });
    return answered;
}

// Runs the command that the message calls, and makes the message its reply.
void tcl_interpreter::answer_call(tcl_message &message)
{
    std::string result;
    // A call without words has no command name, and is answered with an error.
    bool ok = !message.words.empty() && run_command_(message.words, result);
    message = {tcl_message_kind::reply, {ok ? "ok" : "error", std::move(result)}};
}
