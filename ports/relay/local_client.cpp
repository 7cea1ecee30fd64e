#include "ports/relay/local_client.h"

#include <cstdio>
#include <fstream>
#include <optional>
#include <string>
#include <unistd.h>

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace {

// Who has the other end of a TCP connection. Once that is closed it has the inode 0, and the kernel
// names root.
struct tcp_owner {
    unsigned user;
    unsigned long inode;
};

bool is_trusted(unsigned user)
{
    return user == 0 || user == geteuid();
}

// Returns nothing where the kernel doesn't answer such questions.
std::optional<tcp_owner> ask_kernel(const sockaddr_in &client, const sockaddr_in &printer)
{
    struct {
        nlmsghdr head;
        inet_diag_req_v2 wanted;
    } question{
        {.nlmsg_len = sizeof question,
         .nlmsg_type = SOCK_DIAG_BY_FAMILY,
         .nlmsg_flags = NLM_F_REQUEST},
        {.sdiag_family = AF_INET,
         .sdiag_protocol = IPPROTO_TCP,
         .idiag_states = ~0U,
         .id = {.idiag_sport = client.sin_port,
                .idiag_dport = printer.sin_port,
                .idiag_src = {client.sin_addr.s_addr},
                .idiag_dst = {printer.sin_addr.s_addr},
                .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}}},
    };
    struct {
        nlmsghdr head;
        inet_diag_msg found;
    } answer{};
    int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    bool has_answer = send(kernel, &question, sizeof question, 0) == sizeof question &&
                      recv(kernel, &answer, sizeof answer, MSG_DONTWAIT) == sizeof answer &&
                      answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY;
    close(kernel);
    if (!has_answer)
        return std::nullopt;
    return tcp_owner{answer.found.idiag_uid, answer.found.idiag_inode};
}

// An address as the kernel's tables show it. A client may use IPv4 through an IPv6 socket.
std::string table_address(const sockaddr_in &address, bool as_ipv6)
{
    char text[48];
    std::snprintf(text, sizeof text, "%s%08X:%04X", as_ipv6 ? "0000000000000000FFFF0000" : "",
                  address.sin_addr.s_addr, ntohs(address.sin_port));
    return text;
}

// The columns are: number, local and remote address, state, queues, timer, retransmissions, user,
// time-out, inode.
std::optional<tcp_owner> search_table(const char *table, const std::string &client,
                                      const std::string &printer)
{
    std::ifstream rows{table};
    for (std::string row; std::getline(rows, row);) {
        char local[48], remote[48];
        tcp_owner owner;
        if (std::sscanf(row.c_str(), " %*u: %47s %47s %*x %*x:%*x %*x:%*x %*x %u %*u %lu", local,
                        remote, &owner.user, &owner.inode) == 4 &&
            local == client && remote == printer)
            return owner;
    }
    return std::nullopt;
}

// Only where the kernel doesn't answer: this takes 50 ms, in which strangers could keep everybody
// else waiting.
std::optional<tcp_owner> search_tables(const sockaddr_in &client, const sockaddr_in &printer)
{
    // A row can be missed while other sockets come and go.
    constexpr int tries = 3;
    for (int i = 0; i < tries; ++i) {
        for (bool ipv6 : {false, true}) {
            auto owner = search_table(ipv6 ? "/proc/self/net/tcp6" : "/proc/self/net/tcp",
                                      table_address(client, ipv6), table_address(printer, ipv6));
            if (owner)
                return owner;
        }
    }
    return std::nullopt;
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
    std::optional<tcp_owner> owner = ask_kernel(client, printer);
    if (!owner)
        owner = search_tables(client, printer);
    return owner && owner->inode != 0 && is_trusted(owner->user);
}

bool local_client_is_this_process(int socket)
{
    std::optional<ucred> owner = unix_client(socket);
    return owner && owner->pid == getpid();
}
