// socket.h: what TCP and UDP sockets have in common.
//
// No member waits or calls the kernel; sockets.cpp does that around them. A result of type int is
// what the socket call gives (a count, a socket's number or 0), or a negated TM_ code.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "common/base/bytes/byte_reader.h"
#include "kits/tcpip/interface.h"
#include "kits/tcpip/sockets.h"

namespace tcpip {

constexpr int no_number = -1;

class socket {
public:
    socket(int family, int type);
    virtual ~socket() = default;
    socket(const socket &) = delete;
    socket &operator=(const socket &) = delete;

    virtual int bind(const tm_sockaddr &address) = 0;
    virtual int connect(const tm_sockaddr &address) = 0;
    // Takes what there is room for. `to` is null for the connected peer; TCP ignores it.
    virtual int send(byte_span data, const tm_sockaddr *to) = 0;
    virtual int receive(std::span<std::uint8_t> buffer, bool peek, tm_sockaddr &from,
                        tm_packet_info &info) = 0;
    // Releases what the socket holds in lwIP. With `reset`, a connection ends at once, and what was
    // still to be sent is lost.
    virtual void close(bool reset) = 0;
    // `options` or `device` have changed.
    virtual void apply_options() {}

    // The events from TM_CB_ACCEPT to TM_CB_SOCKET_ERROR whose cause is there now.
    virtual int conditions() const = 0;
    virtual std::size_t bytes_to_read() const = 0;
    virtual std::size_t bytes_unacknowledged() const { return 0; }

    // Whether packets for that own address, on that interface, are for this socket.
    bool serves(const tm_sockaddr &own, const tm_interface *interface) const;
    // Whether it can talk to a peer of that family.
    bool speaks(int peer_family) const;

    const int family;
    const int type;
    int number = no_number;  // none before it is accepted, and after it is closed
    bool blocking = true;
    bool is_accepted = false;  // a listener's connection, which shares its port
    int last_error = TM_ENOERROR;
    std::array<int, tm_socket_options> options{};  // by tm_socket_option
    tm_interface *device = nullptr;                // what tfBindToDevice() has set
    tm_sockaddr local;                             // port 0: not bound
    std::optional<tm_sockaddr> remote;

    struct {
        tm_socket_callback function = nullptr;
        void *user = nullptr;
        int wanted = 0;  // TM_CB_ events
        int pending = 0;
    } callback;

protected:
    // Checks the address against the interfaces and the other sockets, picks a port if it has
    // none, and makes it `local`.
    int claim(tm_sockaddr address);
};

using socket_ptr = std::shared_ptr<socket>;

constexpr bool is_wildcard(const tm_sockaddr &address)
{
    return address.family == TM_AF_INET6 ? address.ipv6 == tm_in6_addr{} : address.ipv4 == 0;
}

constexpr bool is_multicast(const tm_sockaddr &address)
{
    return address.family == TM_AF_INET6
               ? address.ipv6[0] == 0xFF
               : (address.ipv4 & tm_ipv4(240, 0, 0, 0)) == tm_ipv4(224, 0, 0, 0);
}

// Ignores port and scope.
constexpr bool same_host(const tm_sockaddr &a, const tm_sockaddr &b)
{
    return a.family == b.family && (a.family == TM_AF_INET6 ? a.ipv6 == b.ipv6 : a.ipv4 == b.ipv4);
}

}  // namespace tcpip
