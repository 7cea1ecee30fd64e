#include "ports/relay/local_client.h"

#include <cstdio>
#include <fstream>
#include <optional>
#include <string>
#include <unistd.h>

#include <netinet/in.h>
#include <sys/socket.h>

namespace {

bool is_trusted(unsigned user)
{
    return user == 0 || user == geteuid();
}

// An address as the kernel's tables show it. A client may use IPv4 through an IPv6 socket.
std::string table_address(const sockaddr_in &address, bool as_ipv6)
{
    char text[48];
    std::snprintf(text, sizeof text, "%s%08X:%04X", as_ipv6 ? "0000000000000000FFFF0000" : "",
                  address.sin_addr.s_addr, ntohs(address.sin_port));
    return text;
}

// Searches the kernel's table for the client's end. An end that is closed already has the inode 0,
// and the table then names root as its owner.
bool table_has_trusted_client(const char *table, const std::string &client,
                              const std::string &printer)
{
    std::ifstream rows{table};
    for (std::string row; std::getline(rows, row);) {
        char local[48], remote[48];
        unsigned user;
        unsigned long inode;
        if (std::sscanf(row.c_str(), " %*u: %47s %47s %*x %*x:%*x %*x:%*x %*x %u %*u %lu", local,
                        remote, &user, &inode) == 4 &&
            local == client && remote == printer)
            return inode != 0 && is_trusted(user);
    }
    return false;
}

bool tcp_client_is_trusted(const sockaddr_in &client, const sockaddr_in &printer)
{
    // A row can be missed while other sockets come and go.
    constexpr int tries = 3;
    for (int i = 0; i < tries; ++i) {
        for (bool ipv6 : {false, true}) {
            if (table_has_trusted_client(ipv6 ? "/proc/self/net/tcp6" : "/proc/self/net/tcp",
                                         table_address(client, ipv6), table_address(printer, ipv6)))
                return true;
        }
    }
    return false;
}

// The process at the other end of a socket of the family AF_UNIX.
std::optional<ucred> unix_client(int socket)
{
    ucred owner;
    socklen_t size = sizeof owner;
    bool is_known = getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &owner, &size) == 0;
    return is_known ? std::optional{owner} : std::nullopt;
}

}  // namespace

bool local_client_is_trusted(int socket)
{
    sockaddr_in client{}, printer{};
    socklen_t client_size = sizeof client, printer_size = sizeof printer;
    if (getpeername(socket, reinterpret_cast<sockaddr *>(&client), &client_size) != 0 ||
        getsockname(socket, reinterpret_cast<sockaddr *>(&printer), &printer_size) != 0)
        return false;
    if (client.sin_family == AF_UNIX) {
        std::optional<ucred> owner = unix_client(socket);
        return owner && is_trusted(owner->uid);
    }
    return tcp_client_is_trusted(client, printer);
}

bool local_client_is_this_process(int socket)
{
    std::optional<ucred> owner = unix_client(socket);
    return owner && owner->pid == getpid();
}
