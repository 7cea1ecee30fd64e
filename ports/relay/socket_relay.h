// socket_relay.h: carries the connections of a library that opens its own sockets over the
// printer's TCP/IP stack.
//
// The library is told to connect to a socket on this computer, at which the relay listens. For each
// such connection the relay makes one to the real server, and two threads carry the bytes. Others'
// connections are closed.
//
//     socket_relay relay{listener, local_client_is_this_process,
//                        [] { return tcp_connect("example.com", 5201, 10'000); }};
//     outside_call([&] { run_library(port_of_listener); });
//
// It doesn't work at simulated pace, where the clock stands still while a thread waits outside.
#pragma once

#include <functional>
#include <list>

struct px_thread;

class socket_relay {
public:
    // Takes over `listener`, a listening socket of this computer. `is_library` runs outside, and
    // says whether a client is the library. `connect` runs in the relay's own thread, and returns a
    // connected socket of the stack, or -1.
    socket_relay(int listener, std::function<bool(int client)> is_library,
                 std::function<int()> connect);
    // Ends the connections that are still open.
    ~socket_relay();
    socket_relay(const socket_relay &) = delete;
    socket_relay &operator=(const socket_relay &) = delete;

private:
    struct connection {
        int library;  // a socket of this computer
        int server;   // a socket of the printer's stack
        px_thread *outward = nullptr, *inward = nullptr;
    };

    int accept_library();
    void accept_connections();
    static void carry_outward(connection &ends);
    static void carry_inward(connection &ends);

    int listener_;
    std::function<bool(int)> is_library_;
    std::function<int()> connect_;
    std::list<connection> connections_;
    px_thread *thread_ = nullptr;
};
