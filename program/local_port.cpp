#include "program/local_port.h"

#include <atomic>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "ports/relay/local_client.h"
#include "program/options.h"
#include "program/port_claim.h"
#include "program/ports_file.h"

namespace {

constexpr std::uint16_t most_tries = 1000;

struct open_port {
    local_port port;
    int listener;
    std::atomic<unsigned> clients = 0;
};

// Never destroyed: the host threads use them until the program ends.
auto &ports = *new std::vector<open_port *>;

// The environment variable with the number that a port had before a firmware reset.
std::string restart_variable(const local_port &port)
{
    return std::string{"PRINTER_RESTARTED_WITH_PORT_"} + port.name;
}

// Returns the socket, or -1.
int listen_on(std::uint16_t number)
{
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(number), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
        listen(listener, SOMAXCONN) == 0)
        return listener;
    close(listener);
    return -1;
}

void serve_client(open_port &port, int socket)
{
    port.port.serve(socket);
    close(socket);
    --port.clients;
}

void accept_clients(open_port &port)
{
    for (;;) {
        int socket = accept4(port.listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) {
            std::this_thread::sleep_for(std::chrono::milliseconds{100});  // out of descriptors, say
        } else if (port.clients < port.port.most_clients && local_client_is_trusted(socket)) {
            ++port.clients;
            std::thread{[&port, socket] { serve_client(port, socket); }}.detach();
        } else {
            close(socket);
        }
    }
}

}  // namespace

std::uint16_t local_port_open(local_port port)
{
    std::uint16_t number = port.number;
    const char *before = std::getenv(restart_variable(port).c_str());
    int listener = before ? listen_on(number = static_cast<std::uint16_t>(std::atoi(before))) : -1;
    for (std::uint16_t tries = 0; listener < 0 && tries < most_tries; ++tries) {
        number = port.number + tries;
        port_claim({{number}}, [&] { return (listener = listen_on(number)) >= 0; });
    }
    if (listener < 0)
        refuse(std::string{"can't listen for \""} + port.name + "\" on 127.0.0.1");
    port.number = number;
    ports_file_add(port.name, number);
    ports.push_back(new open_port{std::move(port), listener});
    std::thread{accept_clients, std::ref(*ports.back())}.detach();
    return number;
}

void local_ports_prepare_restart()
{
    for (const open_port *each : ports)
        setenv(restart_variable(each->port).c_str(), std::to_string(each->port.number).c_str(),
               true);
}

void local_client_limit_silence(int socket, std::chrono::seconds longest)
{
    timeval time{.tv_sec = longest.count()};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
}
