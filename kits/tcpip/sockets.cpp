// sockets.cpp: the stack's sockets, on those of the host.
#include <arpa/inet.h>
#include <array>
#include <atomic>
#include <cerrno>
#include <memory>
#include <mutex>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

#include "kits/kernel/outside.h"
#include "kits/tcpip/host_errors.h"
#include "kits/tcpip/host_sockets.h"

namespace {

// Closed when nobody uses it any more, so that its number can't mean another file meanwhile.
struct host_socket {
    explicit host_socket(int host_number) : number{host_number} {}
    ~host_socket() { ::close(number); }
    host_socket(const host_socket &) = delete;
    host_socket &operator=(const host_socket &) = delete;

    const int number;
    std::atomic<bool> waits = true;
    std::atomic<int> error = TM_ENOERROR;
};

struct {
    std::mutex lock;  // held for moments: threads of outside calls come here too
    std::array<std::shared_ptr<host_socket>, 64> sockets;
} stack;

std::shared_ptr<host_socket> *place_of(int socket)
{
    return socket >= 0 && static_cast<unsigned>(socket) < stack.sockets.size()
               ? &stack.sockets[static_cast<unsigned>(socket)]
               : nullptr;
}

std::shared_ptr<host_socket> find(int socket)
{
    std::lock_guard guard{stack.lock};
    auto *place = place_of(socket);
    return place ? *place : nullptr;
}

std::shared_ptr<host_socket> take_out(int socket)
{
    std::lock_guard guard{stack.lock};
    auto *place = place_of(socket);
    return place ? std::exchange(*place, nullptr) : nullptr;
}

// Takes over the host's socket. Returns -1 when there is none, or no place for it.
int put_in(int host_number)
{
    if (host_number < 0)
        return -1;
    auto added = std::make_shared<host_socket>(host_number);
    std::lock_guard guard{stack.lock};
    for (unsigned i = 0; i < stack.sockets.size(); ++i) {
        if (!stack.sockets[i]) {
            stack.sockets[i] = std::move(added);
            return static_cast<int>(i);
        }
    }
    return -1;
}

// Makes one of the host's calls and keeps its error. Calls that may wait go outside.
template <typename Call>
int call_host(int socket, bool may_wait, Call call)
{
    auto used = find(socket);
    if (!used)
        return -1;
    std::int64_t result = 0;
    auto make = [&] {
        result = call(used->number);
        used->error = tcpip_error_of_host(result < 0 ? errno : 0);
    };
    if (may_wait && used->waits && !is_outside())
        outside_call(make);
    else
        make();
    return static_cast<int>(result);
}

sockaddr_in to_host(const tm_sockaddr_in &address)
{
    sockaddr_in host{};
    host.sin_family = AF_INET;
    host.sin_port = address.sin_port;
    host.sin_addr.s_addr = address.sin_addr;
    return host;
}

tm_sockaddr_in from_host(const sockaddr_in &host)
{
    return {.sin_port = host.sin_port, .sin_addr = host.sin_addr.s_addr};
}

// For the calls that take any kind of address.
sockaddr *any(sockaddr_in &address)
{
    return reinterpret_cast<sockaddr *>(&address);
}

}  // namespace

int tfSocket(int family, int type, int protocol)
{
    if (family != TM_AF_INET || type != TM_SOCK_STREAM)
        return -1;
    return put_in(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, protocol));
}

int tfClose(int socket)
{
    auto closed = take_out(socket);
    if (!closed)
        return -1;
    ::shutdown(closed->number, SHUT_RDWR);  // wakes who waits
    return 0;
}

int tfConnect(int socket, const tm_sockaddr_in *address)
{
    sockaddr_in peer = to_host(*address);
    return call_host(socket, true,
                     [&](int host) { return ::connect(host, any(peer), sizeof peer); });
}

int tfBind(int socket, const tm_sockaddr_in *address)
{
    sockaddr_in own = to_host(*address);
    return call_host(socket, false, [&](int host) {
        // The host remembers connections from before a restart of the printer.
        int reuse = 1;
        ::setsockopt(host, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
        return ::bind(host, any(own), sizeof own);
    });
}

int tfListen(int socket, int backlog)
{
    return call_host(socket, false, [&](int host) { return ::listen(host, backlog); });
}

int tfAccept(int socket, tm_sockaddr_in *peer)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    int connection = call_host(
        socket, true, [&](int host) { return ::accept4(host, any(address), &size, SOCK_CLOEXEC); });
    if (peer)
        *peer = from_host(address);
    return put_in(connection);
}

int tfGetSockName(int socket, tm_sockaddr_in *own)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    int result = call_host(socket, false,
                           [&](int host) { return ::getsockname(host, any(address), &size); });
    *own = from_host(address);
    return result;
}

int tfSend(int socket, const void *data, int length)
{
    return call_host(socket, true, [&](int host) {
        return ::send(host, data, static_cast<std::size_t>(length), MSG_NOSIGNAL);
    });
}

int tfRecv(int socket, void *buffer, int length)
{
    return call_host(socket, true, [&](int host) {
        return ::recv(host, buffer, static_cast<std::size_t>(length), 0);
    });
}

int tfShutdown(int socket, tm_shutdown how)
{
    constexpr int hosts[] = {SHUT_RD, SHUT_WR, SHUT_RDWR};
    return call_host(socket, false, [&](int host) { return ::shutdown(host, hosts[how]); });
}

int tfIoctl(int socket, tm_ioctl request, int *argument)
{
    auto used = find(socket);
    if (!used)
        return -1;
    if (request == TM_FIONBIO)
        used->waits = *argument == 0;
    return call_host(socket, false, [&](int host) {
        return ::ioctl(host, request == TM_FIONBIO ? FIONBIO : FIONREAD, argument);
    });
}

int tfGetSocketError(int socket)
{
    auto used = find(socket);
    return used ? used->error.load() : TM_ENOTSOCK;
}

std::uint32_t tfInetAddr(const char *text)
{
    in_addr address;
    return ::inet_aton(text, &address) ? address.s_addr : TM_INADDR_NONE;
}
