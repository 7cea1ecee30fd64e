#include "kits/tcpip/sockets/socket.h"

#include <algorithm>

#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/sockets/tcp_limits.h"
#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {
namespace {

constexpr std::uint16_t first_dynamic_port = 49152;
constexpr unsigned dynamic_ports = 16384;
constexpr int default_buffer_size = 65535;
constexpr int default_hop_limit = 64;

// Whether a packet could be for both.
bool overlap(const socket &a, const socket &b)
{
    if (a.device && b.device && a.device != b.device)
        return false;
    return a.serves(b.local, a.device) || b.serves(a.local, b.device);
}

bool agree_to_share_port(const socket &a, const socket &b)
{
    return a.type == TM_SOCK_DGRAM && a.options[TM_SO_REUSEADDR] && b.options[TM_SO_REUSEADDR];
}

enum class port_sharing { never, if_both_agree };

// Whether another socket keeps the claimant from its local address and port.
bool has_rival(const socket &claimant, port_sharing sharing)
{
    return std::ranges::any_of(all_sockets(), [&](const socket_ptr &other) {
        return other && other.get() != &claimant && other->type == claimant.type &&
               !other->is_accepted && other->local.port == claimant.local.port &&
               overlap(claimant, *other) &&
               !(sharing == port_sharing::if_both_agree && agree_to_share_port(claimant, *other));
    });
}

}  // namespace

socket::socket(int socket_family, int socket_type)
    : family{socket_family}, type{socket_type}, local{.family = socket_family}
{
    options[TM_SO_RCVBUF] = options[TM_SO_SNDBUF] = default_buffer_size;
    options[TM_IP_TTL] = default_hop_limit;
    options[TM_IP_MULTICAST_TTL] = 1;
}

bool socket::speaks(int peer_family) const
{
    return peer_family == family || (peer_family == TM_AF_INET && !options[TM_IPV6_V6ONLY]);
}

bool socket::serves(const tm_sockaddr &own, const tm_interface *interface) const
{
    if (device && device != interface)
        return false;
    return is_wildcard(local) ? speaks(own.family) : same_host(local, own);
}

int socket::claim(tm_sockaddr address)
{
    if (local.port != 0)
        return -TM_EINVAL;
    if (is_wildcard(address))
        address = {.family = family, .port = address.port};
    else if (!speaks(address.family))
        return -TM_EAFNOSUPPORT;
    else if (!owner_of(to_lwip(address)) && !(type == TM_SOCK_DGRAM && is_multicast(address)))
        return -TM_EADDRNOTAVAIL;

    local = address;
    if (address.port == 0) {
        do
            local.port = first_dynamic_port + random_word() % dynamic_ports;
        while (has_rival(*this, port_sharing::never) ||
               (type == TM_SOCK_STREAM && tcp_port_is_in_use(local.port)));
    } else if (has_rival(*this, port_sharing::if_both_agree)) {
        local = {.family = family};
        return -TM_EADDRINUSE;
    }
    return 0;
}

}  // namespace tcpip
