// ttcp_transfer.cpp: over UDP, datagrams of up to four bytes mark the start and the end.
#include "common/network/ttcp/ttcp_transfer.h"

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr int buffer_alignment = 0x4000, buffer_offset = 0;
constexpr int marker_size = 4;
constexpr int spare_end_markers = 4;
constexpr int receive_buffer_size = 8192;
constexpr std::string_view pattern_title = "TCP-UDP TEST PATTERN 1";

class transfer {
public:
    explicit transfer(const ttcp_options &options)
        : options_{options}, is_udp_{options.kind == ttcp_kind::udp_receive ||
                                     options.kind == ttcp_kind::udp_transmit},
          length_{static_cast<int>(std::clamp<std::uint32_t>(
              options.buffer_length, is_udp_ ? marker_size + 1 : 1, INT32_MAX))},
          peer_{.ipv4 = options.remote_addr, .port = options.port}
    {
    }
    ~transfer()
    {
        tfClose(connection_);
        tfClose(socket_);
    }
    transfer(const transfer &) = delete;
    transfer &operator=(const transfer &) = delete;

    // These return whether the test succeeded.
    bool transmit();
    bool receive_tcp();
    bool receive_udp();

private:
    const char *protocol() const { return is_udp_ ? "UDP" : "TCP"; }
    std::string peer_host() const { return inet_addr_to_text(peer_); }

    bool prepare(std::uint16_t own_port);
    bool connect();
    void fill_pattern();
    bool send(int length);
    int receive(int socket);
    void print_statistics(const char *direction) const;

    const ttcp_options options_;
    const bool is_udp_;
    const int length_;
    tm_sockaddr peer_;
    mem_owner<char> buffer_;
    int socket_ = -1;
    int connection_ = -1;

    std::uint32_t start_tick_ = 0;
    std::uint32_t calls_ = 0;
    std::uint64_t bytes_ = 0;
};

bool socket_failure(const char *operation)
{
    dbg_printf("*** Socket Error: %s Failed; \n", operation);
    return false;
}

bool runtime_failure(const char *operation, int error)
{
    dbg_printf("*** CRT Error: %s Failed; Error: %d (0x%8.8X)\n", operation, error, error);
    return false;
}

bool transfer::prepare(std::uint16_t own_port)
{
    buffer_.reset(static_cast<char *>(mem_malloc_limited(
        mem_system, static_cast<std::uint32_t>(length_), buffer_alignment, __FILE__, __LINE__)));
    if (!buffer_)
        return runtime_failure("malloc", ENOMEM);
    dbg_printf("  Buffer Size : %d; Alignment: %d/%d\n", length_, buffer_alignment, buffer_offset);
    socket_ = tfSocket(TM_AF_INET, is_udp_ ? TM_SOCK_DGRAM : TM_SOCK_STREAM);
    if (socket_ < 0)
        return socket_failure("socket");
    if (tfBind(socket_, {.port = own_port}) != 0)
        return socket_failure("bind");
    return true;
}

// --- transmitting

bool transfer::connect()
{
    int no_delay;
    if (tfGetSockOpt(socket_, TM_TCP_NODELAY, &no_delay) != 0)
        dbg_printf("getsockopt: TCP_NODELAY option failed\n");
    else
        dbg_printf("  TCP_NODELAY : %s (%d)\n", no_delay ? "ENABLED" : "DISABLED", no_delay);
    if (tfConnect(socket_, peer_) != 0) {
        int error = tfGetSocketError(socket_);
        dbg_printf("Connect Error %d %s\n", error, tcpip_strerror(error));
        return socket_failure("connect");
    }
    dbg_printf("  Connect     : Connected to %s:%d\n", peer_host().c_str(), peer_.port);
    return true;
}

void transfer::fill_pattern()
{
    std::span<char> rest{buffer_.get(), static_cast<std::size_t>(length_)};
    if (rest.size() > pattern_title.size())
        rest = rest.subspan(pattern_title.copy(rest.data(), rest.size()));
    char next = ' ';
    for (char &byte : rest) {
        byte = next;
        next = next == '~' ? ' ' : static_cast<char>(next + 1);
    }
}

bool transfer::send(int length)
{
    ++calls_;
    if (!is_udp_)
        return tfSend(socket_, buffer_.get(), length) == length;
    while (tfSendTo(socket_, buffer_.get(), length, peer_) != length) {
        if (int error = tfGetSocketError(socket_); error != TM_ENOBUFS) {
            dbg_printf("SendTo Error: %s\n", tcpip_strerror(error));
            return false;
        }
        tx_thread_sleep(1);  // the wire is slower than this loop
    }
    return true;
}

bool transfer::transmit()
{
    dbg_printf("%s Transmit Test\n", protocol());
    dbg_printf("  Transmit    : %s -> %s:%d\n", protocol(), peer_host().c_str(), peer_.port);
    if (!prepare(0) || (!is_udp_ && !connect()))
        return false;
    start_tick_ = tx_time_get();
    fill_pattern();
    dbg_printf("  Send Mode   : Send Pattern; Number of Buffers: %d\n", options_.buffer_count);

    if (is_udp_)
        send(marker_size);
    for (std::uint32_t sent = 0; sent < options_.buffer_count; ++sent) {
        if (!send(length_))
            return runtime_failure("IO", tfGetSocketError(socket_));
        bytes_ += static_cast<std::uint64_t>(length_);
    }
    if (is_udp_)
        send(marker_size);
    print_statistics("->");

    if (is_udp_) {  // in case the receiver has lost a marker
        tx_thread_sleep(TX_TICKS_PER_SECOND);
        for (int spare = 0; spare < spare_end_markers; ++spare)
            send(marker_size);
    }
    return true;
}

// --- receiving

int transfer::receive(int socket)
{
    ++calls_;
    int length = tfRecvFrom(socket, buffer_.get(), length_, is_udp_ ? &peer_ : nullptr);
    if (length < 0)
        dbg_printf("TTCP: recv err: %s\n", tcpip_strerror(tfGetSocketError(socket)));
    return length;
}

bool transfer::receive_tcp()
{
    if (!prepare(options_.port))
        return false;
    tfSetSockOpt(socket_, TM_SO_RCVBUF, receive_buffer_size);
    tfListen(socket_, 1);
    dbg_printf("**************\n");
    dbg_printf("  Listening...: On port %d\n", options_.port);
    connection_ = tfAccept(socket_, &peer_);
    if (connection_ < 0)
        return socket_failure("accept");
    dbg_printf("TCP Receive Test\n");
    dbg_printf("  Receive Mode: Sinking (discarding) Data\n");

    start_tick_ = tx_time_get();
    int length;
    while ((length = receive(connection_)) > 0)
        bytes_ += static_cast<std::uint64_t>(length);
    print_statistics("<-");
    return length == 0;
}

bool transfer::receive_udp()
{
    dbg_printf("UDP Receive Test\n");
    dbg_printf("  Protocol   : UDP\n");
    dbg_printf("  Port       : %d\n", options_.port);
    if (!prepare(options_.port))
        return false;

    start_tick_ = tx_time_get();
    for (int markers = 0; markers < 2;) {
        int length = receive(socket_);
        if (length < 0)
            return false;
        if (length <= marker_size) {
            ++markers;
            continue;
        }
        if (bytes_ == 0)
            dbg_printf("  recvfrom    : UDP <- %s:%d\n", peer_host().c_str(), peer_.port);
        bytes_ += static_cast<std::uint64_t>(length);
    }
    if (bytes_ != 0)
        print_statistics("<-");
    return true;
}

void transfer::print_statistics(const char *direction) const
{
    constexpr std::uint64_t kilo = 1024, second = TX_TICKS_PER_SECOND;
    std::uint64_t ticks = std::max(tx_time_get() - start_tick_, 1u);
    auto number = [](std::uint64_t value) { return static_cast<unsigned>(value); };
    dbg_printf("  Statistics  : %s %s %s:%d\n", protocol(), direction, peer_host().c_str(),
               peer_.port);
    dbg_printf("%s bytes in %d.%02d real seconds = %dKB/sec +++\n", std::to_string(bytes_).c_str(),
               number(ticks / second), number(ticks % second),
               number(bytes_ / kilo * second / ticks));
    // What is printed as "msec" is 1/1024 s.
    dbg_printf("numCalls: %d; msec/call: %d; calls/sec: %d\n", calls_,
               number(ticks * kilo / second / std::max(calls_, 1u)),
               number(calls_ * second / ticks));
}

}  // namespace

int ttcp_run(const ttcp_options &options)
{
    transfer test{options};
    bool has_succeeded;
    switch (options.kind) {
    case ttcp_kind::tcp_receive:
        has_succeeded = test.receive_tcp();
        break;
    case ttcp_kind::udp_receive:
        has_succeeded = test.receive_udp();
        break;
    case ttcp_kind::tcp_transmit:
    case ttcp_kind::udp_transmit:
        has_succeeded = test.transmit();
        break;
    default:
        return -1;
    }
    return has_succeeded ? 0 : 1;
}
