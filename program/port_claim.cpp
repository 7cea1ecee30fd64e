#include "program/port_claim.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <unistd.h>

#include <netinet/in.h>
#include <sys/socket.h>

#include "program/kept_files.h"
#include "program/options.h"

namespace {

constexpr std::uint16_t most_offsets = 10'000;
// More at once would lose connections: the printer keeps only 256 that are half open.
constexpr int most_waiting_clients = 128;

void let_share(int socket, int shares)
{
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &shares, sizeof shares);
}

bool listen_at_ipv4(const claimed_port &port, std::vector<int> &sockets)
{
    int own = socket(AF_INET, (port.is_udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
    sockets.push_back(own);
    sockaddr_in address{.sin_family = AF_INET,
                        .sin_port = htons(port.number),
                        .sin_addr = {htonl(INADDR_LOOPBACK)}};
    // Old connections of a server that has ended don't matter.
    let_share(own, !port.is_udp);
    return bind(own, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0 &&
           (port.is_udp || listen(own, most_waiting_clients) == 0);
}

// Clients of "localhost" try ::1 first, where another user could listen. So sockets are bound there
// that refuse them, and they go on to 127.0.0.1: one for TCP doesn't listen, and one for UDP is
// connected to itself.
bool hold_at_ipv6(const claimed_port &port, std::vector<int> &sockets)
{
    int own = socket(AF_INET6, (port.is_udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
    if (own == -1)
        return true;  // without IPv6 nobody can take it
    sockets.push_back(own);
    sockaddr_in6 address{
        .sin6_family = AF_INET6, .sin6_port = htons(port.number), .sin6_addr = in6addr_loopback};
    auto *itself = reinterpret_cast<sockaddr *>(&address);
    let_share(own, !port.is_udp);
    bool is_taken = bind(own, itself, sizeof address) != 0 && errno == EADDRINUSE;
    let_share(own, false);  // from now on nobody else can listen there
    if (port.is_udp)
        connect(own, itself, sizeof address);
    return !is_taken;
}

// Adds the sockets at 127.0.0.1 and then those at ::1, up to the first port that somebody has.
bool claim_all(const std::vector<claimed_port> &ports, std::vector<int> &sockets)
{
    for (const claimed_port &port : ports) {
        if (!listen_at_ipv4(port, sockets))
            return false;
    }
    for (const claimed_port &port : ports) {
        if (!hold_at_ipv6(port, sockets))
            return false;
    }
    return true;
}

// Returns the sockets of claim_all(), or nothing when a port is taken. When printers start
// together, the one that gets the first port gets the others too.
std::vector<int> claim_at(unsigned offset, std::vector<claimed_port> ports)
{
    std::vector<int> sockets;
    for (claimed_port &port : ports)
        port.number += offset;
    if (claim_all(ports, sockets))
        return sockets;
    int reason = errno;
    std::ranges::for_each(sockets, close);
    errno = reason;
    return {};
}

}  // namespace

std::vector<int> port_claim(const std::string &name, const std::vector<claimed_port> &usual)
{
    std::vector<int> sockets = kept_files(name, [&] {
        for (unsigned offset = 0; offset < most_offsets; ++offset) {
            if (std::vector<int> claimed = claim_at(offset, usual); !claimed.empty())
                return claimed;
        }
        refuse("can't listen on 127.0.0.1, at port " + std::to_string(usual.front().number) +
               " or a later one: " + std::strerror(errno));
    });
    sockets.resize(usual.size());  // those at ::1 only have to stay open
    return sockets;
}

std::uint16_t port_of(int socket)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(socket, reinterpret_cast<sockaddr *>(&address), &size);
    return ntohs(address.sin_port);
}
