#include "common/network/sockets/tcp_connect.h"

#include "common/network/dns/dns.h"
#include "common/network/log/net_log.h"
#include "kits/tcpip/sockets.h"

int tcp_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms)
{
    tm_sockaddr server{.port = port};
    if (dns_resolve_hostname(host, &server.ipv4) != 0) {
        NET_LOG(LOG_ERR, "dns: Unable to resolve hostname %s\n", host);
        return -1;
    }
    int socket = tfSocket(TM_AF_INET, TM_SOCK_STREAM);
    tfSetSockOpt(socket, TM_SO_SNDTIMEO, static_cast<int>(timeout_ms));
    if (tfConnect(socket, server) == 0)
        return socket;
    NET_LOG(LOG_ERR, "Can't connect to %s:%u: %s\n", host, port,
            tcpip_strerror(tfGetSocketError(socket)));
    tfClose(socket);
    return -1;
}

bool tcp_can_connect(const char *host, std::uint16_t port, std::uint32_t timeout_ms)
{
    int socket = tcp_connect(host, port, timeout_ms);
    return socket >= 0 && tfClose(socket) == 0;
}
