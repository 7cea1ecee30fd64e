// tcpip.h: the TCP/IP stack's sockets. They work like BSD's, and their far ends are on the host's
// network.
//
// A call that waits holds up its own thread alone. All of this may also be used within an outside
// call (see kits/kernel/outside.h). Results of -1 are errors, which tfGetSocketError() tells.
#pragma once

#include <cstdint>

constexpr int TM_AF_INET = 2;
constexpr int TM_SOCK_STREAM = 1;
constexpr int TM_IP_PROTOTCP = 6;

// Port and address stand in network byte order.
struct tm_sockaddr_in {
    std::uint8_t sin_len = 0;
    std::uint8_t sin_family = TM_AF_INET;
    std::uint16_t sin_port = 0;
    std::uint32_t sin_addr = 0;
};

// Returns the socket's number.
int tfSocket(int family, int type, int protocol);
// What waits for the socket returns with an error. What was sent still arrives.
int tfClose(int socket);

int tfConnect(int socket, const tm_sockaddr_in *address);
// Port 0 stands for any free one.
int tfBind(int socket, const tm_sockaddr_in *address);
int tfListen(int socket, int backlog);
// Returns the connection's own socket.
int tfAccept(int socket, tm_sockaddr_in *peer);
int tfGetSockName(int socket, tm_sockaddr_in *own);

// Return how many bytes were moved. Receiving returns 0 when the peer has ended its stream.
int tfSend(int socket, const void *data, int length);
int tfRecv(int socket, void *buffer, int length);

enum tm_shutdown { TM_SHUT_RD, TM_SHUT_WR, TM_SHUT_RDWR };
int tfShutdown(int socket, tm_shutdown how);

enum tm_ioctl {
    TM_FIONBIO,   // `argument`: whether calls fail with TM_EWOULDBLOCK instead of waiting
    TM_FIONREAD,  // stores how many bytes can be read at once
};
int tfIoctl(int socket, tm_ioctl request, int *argument);

// --- errors

constexpr int TM_ENOERROR = 0;
constexpr int TM_EINVAL = 222;
constexpr int TM_EMFILE = 224;
constexpr int TM_EPIPE = 232;
constexpr int TM_EWOULDBLOCK = 235;
constexpr int TM_EINPROGRESS = 236;
constexpr int TM_EALREADY = 237;
constexpr int TM_ENOTSOCK = 238;
constexpr int TM_EADDRINUSE = 248;
constexpr int TM_EADDRNOTAVAIL = 249;
constexpr int TM_ENETUNREACH = 251;
constexpr int TM_ECONNABORTED = 253;
constexpr int TM_ECONNRESET = 254;
constexpr int TM_EISCONN = 256;
constexpr int TM_ENOTCONN = 257;
constexpr int TM_ETIMEDOUT = 260;
constexpr int TM_ECONNREFUSED = 261;

// The error of the socket's last call, or TM_ENOERROR.
int tfGetSocketError(int socket);
const char *tcpip_strerror(int error);

// --- addresses

constexpr std::uint32_t TM_INADDR_NONE = 0xFFFFFFFF;

// The address of a text like "192.168.1.20", in network byte order, or TM_INADDR_NONE.
std::uint32_t tfInetAddr(const char *text);
