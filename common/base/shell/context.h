// context.h: command contexts: who runs command lines, one after another, and where their output
// goes.
//
// A context owns a Tcl interpreter and the thread that runs its lines, at the priority of whoever
// asks. The consoles keep theirs for good; a job of commands has one while it lasts.
#pragma once

#include <cstdint>

struct cmd_context_t;

// Takes a piece of output, which has no final NUL. Runs in the context's thread.
using cmd_output = void (*)(void *user_data, const char *text, std::uint32_t length);

// Returns a running context, or null.
cmd_context_t *cmd_context_create(const char *name);
// For the owner, when nobody else uses the context. Returns 0, or -1 for what is no context.
int cmd_context_destroy(cmd_context_t *context);

// Runs one command line and returns when it has run: 0, or -1 when it failed.
int cmd_context_exec(cmd_context_t *context, const char *line, cmd_output output, void *user_data);

// Takes the next characters of a stream and runs each command that they complete, at a newline or
// a semicolon. A NUL runs what is pending. The first command that fails ends the call, and the rest
// of the data is dropped. Returns the last command's result, or 0 when none ran.
int cmd_context_feed(cmd_context_t *context, const char *data, std::uint32_t length,
                     cmd_output output, void *user_data);

// The calling thread's context, or null.
cmd_context_t *cmd_context_current();
// Hands over the output that is still held back.
void cmd_context_flush(cmd_context_t *context);
