// sockets.cpp: the socket calls: numbers, error codes and waiting.
#include "kits/tcpip/sockets.h"

#include <algorithm>
#include <vector>

#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets/datagram_socket.h"
#include "kits/tcpip/sockets/socket_table.h"
#include "kits/tcpip/sockets/stream_socket.h"
#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/stack/stack.h"

using tcpip::datagram_socket;
using tcpip::socket_ptr;
using tcpip::stream_socket;

namespace {

constexpr int readable_conditions =
    TM_CB_ACCEPT | TM_CB_RECV | TM_CB_REMOTE_CLOSE | TM_CB_SOCKET_ERROR;
constexpr int writable_conditions = TM_CB_WRITE_READY | TM_CB_SOCKET_ERROR;
constexpr int largest_hop_limit = 255;

// How long a call may still wait.
class time_limit {
public:
    // Negative: for ever.
    explicit time_limit(int timeout_ms)
        : left_{timeout_ms < 0 ? TX_WAIT_FOREVER
                               : (static_cast<std::uint32_t>(timeout_ms) + TX_MSEC_PER_TICK - 1) /
                                     TX_MSEC_PER_TICK},
          end_{is_finite() ? tx_time_get() + left_ : 0}
    {
    }

    // Returns false, without waiting, when the time has run out. It calls the kernel only once it
    // is among the waiters, so it misses no report since the caller's last look at the sockets.
    bool wait(const tm_fd_set &sockets)
    {
        if (left_ == 0)
            return false;
        tcpip::wait_for_report(sockets, left_);
        if (is_finite())
            left_ = std::max(static_cast<std::int32_t>(end_ - tx_time_get()), 0);
        return true;
    }

private:
    bool is_finite() const { return left_ != 0 && left_ != TX_WAIT_FOREVER; }

    std::uint32_t left_;
    std::uint32_t end_;
};

// Repeats `attempt` while it would block and the socket may wait.
template <typename Attempt>
int persist(const tcpip::socket &socket, tm_socket_option timeout, int flags, Attempt attempt)
{
    int timeout_ms = socket.options[timeout] != 0 ? socket.options[timeout] : TM_WAIT_FOREVER;
    time_limit limit{socket.blocking && !(flags & TM_MSG_DONTWAIT) ? timeout_ms : 0};
    while (socket.number != tcpip::no_number) {
        int result = attempt();
        if (result != -TM_EWOULDBLOCK || !limit.wait(tm_fd_set{}.set(socket.number)))
            return result;
    }
    return -TM_ENOTSOCK;
}

// Runs `call` on the socket, which must be of that kind, and turns its result into the caller's.
template <typename Kind = tcpip::socket, typename Call>
int with_socket(int number, Call call)
{
    socket_ptr socket = tcpip::find_socket(number);
    auto *of_kind = dynamic_cast<Kind *>(socket.get());
    int result = of_kind ? call(*of_kind) : socket ? -TM_EOPNOTSUPP : -TM_ENOTSOCK;
    tcpip::settle();
    if (result >= 0)
        return result;
    if (socket)
        socket->last_error = -result;
    return tcpip::fail_call(-result);
}

int close_socket(int number, bool reset)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        socket.close(reset);
        tcpip::remove_socket(socket);
        return 0;
    });
}

int send_all(int number, const void *data, int length, const tm_sockaddr *to, int flags)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (length < 0)
            return -TM_EINVAL;
        if (to && !socket.speaks(to->family))
            return -TM_EAFNOSUPPORT;
        byte_span all{static_cast<const std::uint8_t *>(data), static_cast<std::size_t>(length)};
        int sent = 0;
        for (;;) {
            int result = persist(socket, TM_SO_SNDTIMEO, flags,
                                 [&] { return socket.send(all.subspan(sent), to); });
            if (result < 0) {
                socket.last_error = -result;
                return sent != 0 ? sent : result;
            }
            sent += result;
            if (sent == length)
                return sent;
            tcpip::settle();
        }
    });
}

tm_interface *group_interface(const tcpip::socket &socket, const tm_sockaddr &group, unsigned index)
{
    if (index != 0)
        return tcpip_interface_by_index(index);
    return socket.device ? socket.device : tcpip::default_multicast_interface(group.family);
}

// Those of the sockets for which one of the conditions holds.
tm_fd_set ready_of(const tm_fd_set *set, const std::vector<socket_ptr> &sockets, int conditions)
{
    tm_fd_set ready;
    for (const socket_ptr &socket : sockets) {
        if (set && set->test(socket->number) && (socket->conditions() & conditions))
            ready.set(socket->number);
    }
    return ready;
}

}  // namespace

int tfSocket(int family, int type, int protocol)
{
    if (!tcpip::is_started())
        return tcpip::fail_call(TM_ENETDOWN);
    if (family != TM_AF_INET && family != TM_AF_INET6)
        return tcpip::fail_call(TM_EAFNOSUPPORT);
    if (!tcpip::has_free_number())
        return tcpip::fail_call(TM_EMFILE);
    if (type == TM_SOCK_STREAM && (protocol == 0 || protocol == TM_IP_PROTOTCP))
        return tcpip::enter_socket(std::make_shared<stream_socket>(family));
    if (type == TM_SOCK_DGRAM && (protocol == 0 || protocol == TM_IP_PROTOUDP))
        return tcpip::enter_socket(std::make_shared<datagram_socket>(family));
    return tcpip::fail_call(TM_EINVAL);
}

int tfClose(int socket)
{
    return close_socket(socket, false);
}

int tfAbort(int socket)
{
    return close_socket(socket, true);
}

int tfGetSocketError(int number)
{
    if (socket_ptr socket = tcpip::find_socket(number))
        return socket->last_error;
    const tx_thread *thread = tx_thread_identify();
    return thread ? thread->error : TM_ENOTSOCK;
}

// --- connections

int tfBind(int number, const tm_sockaddr &address)
{
    return with_socket(number, [&](tcpip::socket &socket) { return socket.bind(address); });
}

int tfListen(int number, int backlog)
{
    return with_socket<stream_socket>(
        number, [&](stream_socket &socket) { return socket.listen(backlog); });
}

int tfAccept(int number, tm_sockaddr *peer)
{
    return with_socket<stream_socket>(number, [&](stream_socket &socket) {
        int accepted = persist(socket, TM_SO_RCVTIMEO, 0, [&] { return socket.accept(); });
        if (accepted >= 0 && peer)
            *peer = *tcpip::find_socket(accepted)->remote;
        return accepted;
    });
}

int tfConnect(int number, const tm_sockaddr &address)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (!socket.speaks(address.family))
            return -TM_EAFNOSUPPORT;
        int result = socket.connect(address);
        if (result != -TM_EINPROGRESS || !socket.blocking)
            return result;
        tcpip::settle();
        auto &stream = static_cast<stream_socket &>(socket);  // UDP sockets connect at once
        result = persist(stream, TM_SO_SNDTIMEO, 0, [&] { return stream.connect_result(); });
        return result == -TM_EWOULDBLOCK ? -TM_ETIMEDOUT : result;
    });
}

int tfShutdown(int number, tm_shutdown how)
{
    return with_socket<stream_socket>(number,
                                      [&](stream_socket &socket) { return socket.shutdown(how); });
}

int tfGetSockName(int number, tm_sockaddr *own)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        *own = socket.local;
        return 0;
    });
}

int tfGetPeerName(int number, tm_sockaddr *peer)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (!socket.remote)
            return -TM_ENOTCONN;
        *peer = *socket.remote;
        return 0;
    });
}

unsigned tcpip_socket_interface(int number)
{
    socket_ptr socket = tcpip::find_socket(number);
    if (!socket)
        return 0;
    return tcpip_interface_index(socket->device ? socket->device
                                                : tcpip::owner_of(tcpip::to_lwip(socket->local)));
}

// --- data

int tfSend(int socket, const void *data, int length, int flags)
{
    return send_all(socket, data, length, nullptr, flags);
}

int tfSendTo(int socket, const void *data, int length, const tm_sockaddr &to, int flags)
{
    return send_all(socket, data, length, &to, flags);
}

int tfRecv(int socket, void *buffer, int length, int flags)
{
    return tfRecvFrom(socket, buffer, length, nullptr, flags);
}

int tfRecvFrom(int number, void *buffer, int length, tm_sockaddr *from, int flags,
               tm_packet_info *info)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (length < 0)
            return -TM_EINVAL;
        std::span room{static_cast<std::uint8_t *>(buffer), static_cast<std::size_t>(length)};
        tm_sockaddr unwanted_from;
        tm_packet_info unwanted_info;
        return persist(socket, TM_SO_RCVTIMEO, flags, [&] {
            return socket.receive(room, flags & TM_MSG_PEEK, from ? *from : unwanted_from,
                                  info ? *info : unwanted_info);
        });
    });
}

// --- options

int tfSetSockOpt(int number, tm_socket_option option, int value)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (option == TM_SO_ERROR || option >= socket.options.size())
            return -TM_ENOPROTOOPT;
        bool is_hop_limit = option == TM_IP_TTL || option == TM_IP_MULTICAST_TTL;
        if (value < 0 || (is_hop_limit && value > largest_hop_limit))
            return -TM_EINVAL;
        socket.options[option] = value;
        socket.apply_options();
        return 0;
    });
}

int tfGetSockOpt(int number, tm_socket_option option, int *value)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (option >= socket.options.size())
            return -TM_ENOPROTOOPT;
        *value = socket.options[option];
        return 0;
    });
}

int tfBindToDevice(int number, const char *interface_name)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        tm_interface *device = tcpip_find_interface(interface_name);
        if (!device)
            return -TM_ENOENT;
        socket.device = device;
        socket.apply_options();
        return 0;
    });
}

int tfJoinGroup(int number, const tm_sockaddr &group, unsigned interface)
{
    return with_socket<datagram_socket>(number, [&](datagram_socket &socket) {
        return socket.join(group, group_interface(socket, group, interface));
    });
}

int tfLeaveGroup(int number, const tm_sockaddr &group, unsigned interface)
{
    return with_socket<datagram_socket>(number, [&](datagram_socket &socket) {
        return socket.leave(group, group_interface(socket, group, interface));
    });
}

int tfIoctl(int number, tm_ioctl request, int *argument)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        if (request == TM_FIONBIO)
            socket.blocking = *argument == 0;
        else if (request == TM_FIONREAD)
            *argument = static_cast<int>(socket.bytes_to_read());
        else
            *argument = static_cast<int>(socket.bytes_unacknowledged());
        return 0;
    });
}

// --- waiting for several sockets, and callbacks

int tfSelect(tm_fd_set *readable, tm_fd_set *writable, int timeout_ms)
{
    tcpip::settle();
    time_limit limit{timeout_ms};
    tm_fd_set watched = (readable ? *readable : 0) | (writable ? *writable : 0);
    std::vector<socket_ptr> sockets;
    for (int number = 0; number < TM_MAX_SOCKETS; ++number) {
        if (watched[number])
            sockets.push_back(tcpip::find_socket(number));
    }

    auto is_open = [](const socket_ptr &socket) {
        return socket && socket->number != tcpip::no_number;
    };
    while (std::ranges::all_of(sockets, is_open)) {
        tm_fd_set can_read = ready_of(readable, sockets, readable_conditions);
        tm_fd_set can_write = ready_of(writable, sockets, writable_conditions);
        if (can_read.none() && can_write.none() && limit.wait(watched))
            continue;
        if (readable)
            *readable = can_read;
        if (writable)
            *writable = can_write;
        return static_cast<int>(can_read.count() + can_write.count());
    }
    return tcpip::fail_call(TM_ENOTSOCK);
}

int tfRegisterSocketCB(int number, tm_socket_callback callback, int events, void *user)
{
    return with_socket(number, [&](tcpip::socket &socket) {
        socket.callback.function = callback;
        socket.callback.user = user;
        socket.callback.wanted = callback ? events : 0;
        tcpip::report(socket, socket.conditions() & readable_conditions);
        return 0;
    });
}
