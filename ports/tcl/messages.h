// messages.h: what the printer and its Tcl sandbox say to each other over a socket.
//
// They take turns. The printer sends bind, eval or feed. The sandbox answers an eval or a feed with
// done, and before that may send calls, each of which the printer answers with a reply. While a
// call is open the printer may send an eval of its own.
#pragma once

#include <chrono>
#include <string>
#include <vector>

enum class tcl_message_kind : char {
    bind,  // the names of commands that the printer answers; no answer
    eval,  // a script
    feed,  // more of a stream of commands; a NUL at the end runs what is pending
    done,  // "ok", "error", "incomplete" or "in quotes", and the result
    call,  // the name of a bound command, and its arguments
    reply  // "ok" or "error", and the result
};

struct tcl_message {
    tcl_message_kind kind;
    std::vector<std::string> words;
};

constexpr std::size_t tcl_message_limit = 1024 * 1024;
constexpr auto tcl_endless_patience = std::chrono::microseconds::max();

// Whether the message may be sent.
bool tcl_message_fits(const tcl_message &message);

// Both return false when the other side has gone, is late, or breaks these rules. `patience` is
// what is left of the time that the caller grants, and shrinks.
bool tcl_send(int socket, const tcl_message &message, std::chrono::microseconds &patience);
bool tcl_receive(int socket, tcl_message &message, std::chrono::microseconds &patience);
