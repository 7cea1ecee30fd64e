#include "program/port_claim.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sstream>
#include <string>
#include <unistd.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace {

// The descriptors of the claims from before a firmware reset.
constexpr const char *restart_variable = "PRINTER_RESTARTED_WITH_CLAIMS";

std::string claims;  // descriptors, each with a space before it

// A name that belongs to the network namespace, as the port does, and goes with its last
// descriptor. Nobody connects to it.
bool claim_among_printers(std::uint16_t number, std::vector<int> &held)
{
    sockaddr_un name{.sun_family = AF_UNIX};
    std::string text = "printer-port-" + std::to_string(number);
    text.copy(name.sun_path + 1, sizeof name.sun_path - 1);
    held.push_back(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return bind(held.back(), reinterpret_cast<sockaddr *>(&name), sizeof name) == 0;
}

// Clients of "localhost" try ::1 first, where another user could listen. They are refused by a
// socket that is bound but doesn't listen, or has a datagram socket's one peer, and go on to
// 127.0.0.1.
bool hold_at_ipv6(const claimed_port &port, std::vector<int> &held)
{
    int own = socket(AF_INET6, (port.is_udp ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0);
    sockaddr_in6 address{
        .sin6_family = AF_INET6, .sin6_port = htons(port.number), .sin6_addr = in6addr_loopback};
    auto *itself = reinterpret_cast<sockaddr *>(&address);
    // Old connections of a server that has ended don't matter, but nobody may share the port.
    int shares = !port.is_udp;
    setsockopt(own, SOL_SOCKET, SO_REUSEADDR, &shares, sizeof shares);
    bool is_taken = bind(own, itself, sizeof address) != 0 && errno == EADDRINUSE;
    shares = false;
    setsockopt(own, SOL_SOCKET, SO_REUSEADDR, &shares, sizeof shares);
    if (port.is_udp)
        connect(own, itself, sizeof address);
    held.push_back(own);  // without IPv6 it holds nothing
    return !is_taken;
}

}  // namespace

bool port_claim(const std::vector<claimed_port> &ports, const std::function<bool()> &listen)
{
    std::vector<int> held;
    auto hold = [&](const claimed_port &port) { return hold_at_ipv6(port, held); };
    bool is_claimed = claim_among_printers(ports.front().number, held) &&
                      std::ranges::all_of(ports, hold) && listen();
    for (int each : held) {
        if (is_claimed)
            claims += " " + std::to_string(each);
        else
            close(each);
    }
    return is_claimed;
}

void port_claims_prepare_restart()
{
    if (const char *earlier = std::getenv(restart_variable))
        claims += earlier;
    std::istringstream descriptors{claims};
    for (int claim; descriptors >> claim;)
        fcntl(claim, F_SETFD, 0);
    setenv(restart_variable, claims.c_str(), true);
}
