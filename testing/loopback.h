// loopback.h: the TCP/IP stack without a network, and sockets for tests. All in simulated time.
//
//     start_loopback();
//     start_my_server();
//     test_socket client = test_socket::connect(80);
//     client.write("GET / HTTP/1.0\r\n\r\n");
//     EXPECT_THAT(client.read_to_end(), HasSubstr("200 OK"));
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "kits/tcpip/sockets.h"

// Starts the stack, and a thread that drives its clock. For tests that don't start the interface
// manager, which does both in the printer. Needs a running kernel.
void start_loopback();

// Runs `work` in a new kernel thread.
void start_test_thread(std::function<void()> work, unsigned priority = 15);

// Owns a socket. Its calls give up after a minute without progress.
class test_socket {
public:
    // Takes an open socket over. By default there is none.
    explicit test_socket(int number = -1);
    test_socket(test_socket &&other) noexcept : number_{other.release()} {}
    test_socket &operator=(test_socket other);
    ~test_socket() { close(); }

    // These give a socket that isn't open when they fail. `device` names the interface to use.
    static test_socket connect(std::uint16_t loopback_port);
    static test_socket connect(const tm_sockaddr &server, const char *device = nullptr);
    static test_socket listen(std::uint16_t port, const char *device = nullptr);
    static test_socket udp(std::uint16_t port = 0, const char *device = nullptr);
    test_socket accept() const;

    bool is_open() const { return number_ >= 0; }
    int number() const { return number_; }
    // Gives the socket away, which is then the caller's to close.
    int release() { return std::exchange(number_, -1); }
    std::uint16_t port() const;  // that of its own end

    // Returns whether all was taken.
    bool write(std::string_view data) const;
    bool send_to(const tm_sockaddr &to, std::string_view data) const;
    // What has arrived, or one datagram. Empty at the end, after an error or a time-out.
    std::string read_some(tm_sockaddr *from = nullptr) const;
    // These return less when the stream ends early. read_through() ends with `end`.
    std::string read(std::size_t count) const;
    std::string read_through(std::string_view end) const;
    std::string read_to_end() const;

    void end_writing() const { tfShutdown(number_, TM_SHUT_WR); }
    void reset() { tfAbort(release()); }  // closes with an RST
    void close();

private:
    int number_;
};
