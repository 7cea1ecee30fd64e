// context.h: command contexts, which run command lines one after another and route their output.
//
// A context owns a Tcl interpreter and the thread that runs its lines, at the caller's priority.
// The consoles keep theirs permanently; a job of commands has one while it lasts.
#pragma once

#include <cstdint>
#include <functional>

struct cmd_context_t;

// Takes a piece of output, which has no final NUL. Runs in the context's thread.
using cmd_output = void (*)(void *user_data, const char *text, std::uint32_t length);

// A remote user (a print job, the HTTP console) may run only the commands that are marked as
// harmless, unless service access is on.
enum cmd_user : std::uint8_t { cmd_serial_user, cmd_remote_user };

// How long a remote user's commands may keep others waiting: those of a job, or of a request.
constexpr std::uint32_t cmd_remote_limit_ticks = 6000;

// Returns a running context, or null. `should_stop` is called in the context's thread between the
// commands of a script. When it returns true, the script ends, and its variables are lost.
cmd_context_t *cmd_context_create(const char *name, cmd_user user,
                                  std::function<bool()> should_stop = nullptr);
// For the owner, when nobody else uses the context. Returns 0, or -1 for what is no context.
int cmd_context_destroy(cmd_context_t *context);

// Runs one command line and returns when it has run: 0, or -1 when it failed. The output ends with
// the line's result and "\r\n\r\n".
int cmd_context_exec(cmd_context_t *context, const char *line, cmd_output output, void *user_data);

// Takes the next characters of a stream and runs each command that they complete, at a newline or
// a semicolon. A NUL runs what is pending. The first command that fails ends the call, and the rest
// of the data is dropped. Returns the last command's result, or 0 when none ran.
int cmd_context_feed(cmd_context_t *context, const char *data, std::uint32_t length,
                     cmd_output output, void *user_data);
// Whether what is pending after that ends in quotes.
bool cmd_context_is_in_quotes(const cmd_context_t *context);

// The calling thread's context, or null.
cmd_context_t *cmd_context_current();
// Flushes buffered output.
void cmd_context_flush(cmd_context_t *context);

// For a command: runs a script whose output goes elsewhere. Returns whether the script succeeded.
bool cmd_context_redirect(const char *script, cmd_output output, void *user_data);
