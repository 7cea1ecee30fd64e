/*
 * Connects to a server by name within one time limit that the name lookup and the connecting
 * share. tcp_connect() resolves the name, opens a socket and connects it without blocking, so that
 * the wait can be cut into slices and cancelled between them; on success the caller owns the
 * socket. tcp_can_connect() makes the same attempt and closes the socket again.
 */
#include "common/network/sockets/tcp_connect.h"

#include <algorithm>

#include "common/network/dns/dns.h"
#include "common/network/log/net_log.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::uint32_t cancel_check_ms = 250;

void set_blocking(int socket, bool blocks)
{
    int returns_at_once = !blocks;
    tfIoctl(socket, TM_FIONBIO, &returns_at_once);
}

// Returns 0, or why there is no connection.
int wait_for_connection(int socket, std::uint32_t timeout_ms, const std::atomic<bool> *is_cancelled)
{
    // Cancelling is noticed between slices, so up to 250 ms late. A timeout of 600 ms is waited
    // for as 250, 250 and 100. With no time left, or once cancelled, the result is TM_ETIMEDOUT.
    while (timeout_ms > 0 && !(is_cancelled && *is_cancelled)) {
        std::uint32_t slice_ms = std::min(timeout_ms, cancel_check_ms);
        timeout_ms -= slice_ms;
        tm_fd_set writable;
        writable.set(static_cast<std::size_t>(socket));
        if (tfSelect(nullptr, &writable, static_cast<int>(slice_ms)) != 0) {
            // A refused connection ends the wait too, so only the socket's own error tells
            // success, which is 0, from failure.
            int error = TM_ENOTSOCK;
            tfGetSockOpt(socket, TM_SO_ERROR, &error);
            return error;
        }
    }
    return TM_ETIMEDOUT;
}

int connect(int socket, const tm_sockaddr &server, std::uint32_t timeout_ms,
            const std::atomic<bool> *is_cancelled)
{
    set_blocking(socket, false);
    int error = tfConnect(socket, server) == 0 ? 0 : tfGetSocketError(socket);
    if (error == TM_EINPROGRESS)
        error = wait_for_connection(socket, timeout_ms, is_cancelled);
    set_blocking(socket, true);
    return error;
}

}  // namespace

int tcp_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms,
                const std::atomic<bool> *is_cancelled)
{
    tm_sockaddr server{.port = port};
    const std::uint32_t start = tx_time_get();
    if (dns_resolve_hostname(host, &server.ipv4, is_cancelled, timeout_ms) != 0) {
        NET_LOG(LOG_ERR, "dns: Unable to resolve hostname %s\n", host);
        return -1;
    }
    int socket = tfSocket(TM_AF_INET, TM_SOCK_STREAM);
    tfSetSockOpt(socket, TM_SO_SNDTIMEO, static_cast<int>(timeout_ms));
    const std::uint32_t passed_ms = (tx_time_get() - start) * TX_MSEC_PER_TICK;
    // The lookup may have taken longer than the limit: with 1000 ms allowed and 1200 passed, min()
    // leaves 0, where a plain unsigned subtraction would wrap to a huge wait.
    int error = connect(socket, server, timeout_ms - std::min(timeout_ms, passed_ms), is_cancelled);
    if (error == 0)
        return socket;
    NET_LOG(LOG_ERR, "Can't connect to %s:%u: %s\n", host, port, tcpip_strerror(error));
    tfClose(socket);
    return -1;
}

bool tcp_can_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms,
                     const std::atomic<bool> *is_cancelled)
{
    int socket = tcp_connect(host, port, timeout_ms, is_cancelled);
    if (socket < 0)
        return false;
    tfClose(socket);
    return true;
}
