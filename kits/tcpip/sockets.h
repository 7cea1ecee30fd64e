// sockets.h: TCP and UDP sockets, which work like BSD's.
//
// A call that waits holds up its own thread alone. A result of -1 is an error, which
// tfGetSocketError() tells. A socket of TM_AF_INET6 serves IPv4 too, unless TM_IPV6_V6ONLY is set;
// it reports IPv4 peers with the family TM_AF_INET.
#pragma once

#include <bitset>
#include <cstdint>
#include <span>

#include "kits/tcpip/address.h"
#include "kits/tcpip/tcpip.h"

// Sockets are numbered from 0, the lowest free number first.
constexpr int TM_MAX_SOCKETS = 128;

constexpr int TM_SOCK_STREAM = 1;
constexpr int TM_SOCK_DGRAM = 2;
constexpr int TM_IP_PROTOTCP = 6;
constexpr int TM_IP_PROTOUDP = 17;

// Returns the socket's number. `protocol` may be 0, since `type` says it already.
int tfSocket(int family, int type, int protocol = 0);
// Calls that wait for the socket fail with TM_ENOTSOCK. What was sent still arrives; a peer that
// goes on sending is reset.
int tfClose(int socket);
// Closes the socket, and resets its connection at once.
int tfAbort(int socket);

// The error of the socket's last failed call. For a number that is no socket (the -1 of a failed
// tfSocket(), or one that was closed meanwhile): that of the calling thread's last failed call.
int tfGetSocketError(int socket);

// --- connections

// Port 0 stands for any free one. The address 0 of either family stands for all own addresses.
int tfBind(int socket, const tm_sockaddr &address);
// While `backlog` connections wait for tfAccept(), further clients get no answer and try again a
// second or more later. So be generous: a waiting connection takes no socket number.
int tfListen(int socket, int backlog);
// Returns the connection's own socket. It inherits the listener's options, but blocks and has
// neither time-outs nor a callback.
int tfAccept(int socket, tm_sockaddr *peer = nullptr);
// A socket that doesn't block fails with TM_EINPROGRESS. It becomes writable when the attempt has
// ended, and TM_SO_ERROR tells how. After a failed attempt, use a new socket. A UDP socket gets the
// peer that tfSend() sends to, and receives from that one alone.
int tfConnect(int socket, const tm_sockaddr &address);

enum tm_shutdown { TM_SHUT_RD, TM_SHUT_WR, TM_SHUT_RDWR };
// Ends the stream in that direction. After TM_SHUT_RD, what arrives is thrown away.
int tfShutdown(int socket, tm_shutdown how);

int tfGetSockName(int socket, tm_sockaddr *own);
// Fails with TM_ENOTCONN before the socket is connected.
int tfGetPeerName(int socket, tm_sockaddr *peer);
// The index of the interface that carries the connection, or that the socket is bound to; else 0.
unsigned tcpip_socket_interface(int socket);

// --- data

constexpr int TM_MSG_PEEK = 0x02;      // leave the data to be read again
constexpr int TM_MSG_DONTWAIT = 0x80;  // don't block in this call

// Returns how many bytes were taken: all, unless the socket doesn't block, times out or fails.
int tfSend(int socket, const void *data, int length, int flags = 0);
// Returns how many bytes were read, or 0 when the peer has ended its stream. The TCP window opens
// only as the data are read.
int tfRecv(int socket, void *buffer, int length, int flags = 0);

// How a datagram arrived.
struct tm_packet_info {
    tm_sockaddr destination;  // an own address, a broadcast address or a group
    unsigned interface = 0;
    std::uint8_t hop_limit = 0;
    bool is_unicast = true;
};

// Never waits: TM_ENOBUFS while a thousand frames wait for the wire.
int tfSendTo(int socket, const void *data, int length, const tm_sockaddr &to, int flags = 0);
// The same as tfRecv(), and stores the sender in `from` unless that is null. Of a datagram, what
// doesn't fit the buffer is lost.
int tfRecvFrom(int socket, void *buffer, int length, tm_sockaddr *from, int flags = 0,
               tm_packet_info *info = nullptr);

// --- options

enum tm_socket_option {
    TM_SO_REUSEADDR,  // UDP: share the port. A TCP port can always be bound again after a close.
    TM_SO_BROADCAST,  // allow sending to broadcast addresses
    TM_SO_KEEPALIVE,  // seconds of silence before the peer is probed; 0: never
    TM_SO_RCVBUF,     // bytes; for TCP at most 65535, and the first window is always that
    TM_SO_SNDBUF,
    TM_SO_RCVTIMEO,  // milliseconds, also for tfAccept(); then TM_EWOULDBLOCK. 0: no limit
    TM_SO_SNDTIMEO,  // the same for tfSend(), from the last progress on; tfConnect(): TM_ETIMEDOUT
    TM_SO_ERROR,     // read only: why the connection failed, or 0
    TM_TCP_NODELAY,
    TM_IP_TTL,  // these four apply to IPv6 too
    TM_IP_MULTICAST_TTL,
    TM_IP_MULTICAST_IF,    // an interface index; 0: the default
    TM_IP_MULTICAST_LOOP,  // off unless set
    TM_IPV6_V6ONLY,        // before tfBind()
    // Of a listener: tfAccept() gives only connections that have sent something, or have ended. The
    // others wait in the backlog; when that is full, the one goes that has been silent for longest.
    TM_TCP_DEFER_ACCEPT,
    tm_socket_options,
};
int tfSetSockOpt(int socket, tm_socket_option option, int value);
int tfGetSockOpt(int socket, tm_socket_option option, int *value);

// SO_BINDTODEVICE: the socket sends and receives on that interface alone.
int tfBindToDevice(int socket, const char *interface_name);

// Membership of a multicast group on an interface. It lasts until it is left or the socket is
// closed, also while the interface is down. Joining twice fails with TM_EADDRINUSE.
int tfJoinGroup(int socket, const tm_sockaddr &group, unsigned interface);
int tfLeaveGroup(int socket, const tm_sockaddr &group, unsigned interface);

enum tm_ioctl {
    TM_FIONBIO,    // `argument`: whether calls fail with TM_EWOULDBLOCK instead of waiting
    TM_FIONREAD,   // stores how many bytes can be read at once
    TM_FIONWRITE,  // stores how many sent bytes the peer hasn't acknowledged
};
int tfIoctl(int socket, tm_ioctl request, int *argument);

// --- waiting for several sockets

using tm_fd_set = std::bitset<TM_MAX_SOCKETS>;
constexpr int TM_WAIT_FOREVER = -1;

// Waits until a socket of `readable` can be read or accepted from, or one of `writable` written to,
// without blocking; an ended or failed connection is both. Leaves only those in the sets, and
// returns how many the two hold together: 0 after the time-out. A set may be null. When one of the
// sockets is closed, it returns -1, and tfGetSocketError(-1) is TM_ENOTSOCK.
int tfSelect(tm_fd_set *readable, tm_fd_set *writable, int timeout_ms);

// --- callbacks

constexpr int TM_CB_CONNECT_COMPLT = 0x01;  // tfConnect() has succeeded
constexpr int TM_CB_ACCEPT = 0x02;          // a connection waits
constexpr int TM_CB_RECV = 0x04;            // data have arrived
constexpr int TM_CB_WRITE_READY = 0x08;     // there is room to send again
constexpr int TM_CB_REMOTE_CLOSE = 0x10;    // the peer has ended its stream
constexpr int TM_CB_SOCKET_ERROR = 0x20;    // the connection was reset or has timed out

// Runs in whichever thread called the stack, usually an interface's receive thread. It must not
// wait: post a message. Events may be merged, so read until TM_EWOULDBLOCK.
using tm_socket_callback = void (*)(int socket, int events, void *user);
// Sets the socket's one callback, and for which TM_CB_ events. What is already waiting to be read
// or accepted is reported too. A null callback ends the reports.
int tfRegisterSocketCB(int socket, tm_socket_callback callback, int events, void *user = nullptr);
