/*
 * Opens a TCP port and serves its clients, each in a detached host thread. One more thread per
 * port accepts connections, and closes those that are over the limit or that
 * local_client_is_trusted() turns down. The threads share an open_port that is never freed, with
 * an atomic count of clients.
 */
#include "program/local_port.h"

#include <atomic>
#include <thread>
#include <unistd.h>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "ports/relay/local_client.h"
#include "program/port_claim.h"
#include "program/ports_file.h"

namespace {

struct open_port {
    local_port description;
    int listener;
    std::atomic<unsigned> client_count = 0;
};

void serve_client(open_port &port, int socket)
{
    port.description.serve(socket);
    close(socket);
    --port.client_count;
}

void accept_clients(open_port &port)
{
    for (;;) {
        int socket = accept4(port.listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) {
            std::this_thread::sleep_for(std::chrono::milliseconds{100});  // out of descriptors, say
        } else if (port.client_count < port.description.most_clients &&
                   local_client_is_trusted(socket)) {
            // Counted here and not in the new thread, so that the next accept already sees it.
            // Only this thread adds; a client that leaves meanwhile can only make room.
            ++port.client_count;
            std::thread{[&port, socket] { serve_client(port, socket); }}.detach();
        } else {
            close(socket);
        }
    }
}

}  // namespace

std::uint16_t local_port_open(local_port port)
{
    int listener = port_claim(port.name, {{port.number}}).front();
    int on = 1;
    setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // for its clients, too
    // Asked of the socket, since the port may not be the one that was wanted.
    std::uint16_t number = port_of(listener);
    ports_file_add(port.name, number);
    auto &opened = *new open_port{std::move(port), listener};  // used until the program ends
    std::thread{accept_clients, std::ref(opened)}.detach();
    return number;
}

void local_client_limit_silence(int socket, std::chrono::seconds longest)
{
    // For this socket option, zero means no limit at all.
    timeval time{.tv_sec = longest.count()};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
}
