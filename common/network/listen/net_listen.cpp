#include "common/network/listen/net_listen.h"

#include "common/network/log/net_log.h"

int net_listen(const char *name, std::uint16_t port, tm_socket_callback on_client, void *user)
{
    constexpr int backlog = 128;
    int socket = tfSocket(TM_AF_INET6, TM_SOCK_STREAM);
    int on = 1;
    tfSetSockOpt(socket, TM_TCP_DEFER_ACCEPT, 1);
    if (socket < 0 || tfBind(socket, {.family = TM_AF_INET6, .port = port}) != 0 ||
        tfListen(socket, backlog) != 0 || tfIoctl(socket, TM_FIONBIO, &on) != 0) {
        int error = tfGetSocketError(socket);
        if (error != TM_ENETDOWN)  // a model without a network
            NET_LOG(LOG_ERR, "%s: can't listen on port %u: %s\n", name, port,
                    tcpip_strerror(error));
        tfClose(socket);
        return -1;
    }
    tfRegisterSocketCB(socket, on_client, TM_CB_ACCEPT, user);
    return socket;
}
