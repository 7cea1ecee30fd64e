#include "testing/loopback.h"

#include <algorithm>
#include <list>

#include "kits/kernel/kernel.h"

namespace {

constexpr int patience_ms = 60'000;
constexpr int backlog = 128;
constexpr std::size_t largest_read = 65'536;
constexpr unsigned clock_priority = 12;
constexpr std::uint32_t ticks_per_stack_tick = 10;  // the kernel's have 10 ms, the stack's 100

test_socket open_socket(int family, int type, const char *device)
{
    test_socket opened{tfSocket(family, type)};
    if (device)
        tfBindToDevice(opened.number(), device);
    return opened;
}

}  // namespace

void start_loopback()
{
    if (tfStartTreck() != TM_ENOERROR)
        return;  // it runs already
    start_test_thread(
        [] {
            for (;;) {
                tx_thread_sleep(ticks_per_stack_tick);
                tfTimerUpdate();
                tfTimerExecute();
            }
        },
        clock_priority);
}

void start_test_thread(std::function<void()> work, unsigned priority)
{
    struct test_thread {
        std::function<void()> work;
        tx_thread thread;
    };
    static std::list<test_thread> threads;
    test_thread &added = threads.emplace_back(test_thread{std::move(work)});
    tx_thread_start(
        added.thread, "test helper",
        [](std::uintptr_t self) { reinterpret_cast<test_thread *>(self)->work(); }, priority,
        reinterpret_cast<std::uintptr_t>(&added));
}

test_socket::test_socket(int number) : number_{number}
{
    if (!is_open())
        return;
    tfSetSockOpt(number_, TM_SO_RCVTIMEO, patience_ms);
    tfSetSockOpt(number_, TM_SO_SNDTIMEO, patience_ms);
}

test_socket &test_socket::operator=(test_socket other)
{
    std::swap(number_, other.number_);
    return *this;
}

test_socket test_socket::connect(std::uint16_t loopback_port)
{
    return connect({.ipv4 = TM_INADDR_LOOPBACK, .port = loopback_port});
}

test_socket test_socket::connect(const tm_sockaddr &server, const char *device)
{
    test_socket client = open_socket(server.family, TM_SOCK_STREAM, device);
    if (tfConnect(client.number_, server) != 0)
        client.close();
    return client;
}

test_socket test_socket::listen(std::uint16_t port, const char *device)
{
    test_socket listener = open_socket(TM_AF_INET6, TM_SOCK_STREAM, device);
    if (tfBind(listener.number_, {.port = port}) != 0 || tfListen(listener.number_, backlog) != 0)
        listener.close();
    return listener;
}

test_socket test_socket::udp(std::uint16_t port, const char *device)
{
    test_socket bound = open_socket(TM_AF_INET6, TM_SOCK_DGRAM, device);
    if (tfBind(bound.number_, {.port = port}) != 0)
        bound.close();
    return bound;
}

test_socket test_socket::accept() const
{
    return test_socket{tfAccept(number_)};
}

std::uint16_t test_socket::port() const
{
    tm_sockaddr own;
    tfGetSockName(number_, &own);
    return own.port;
}

bool test_socket::write(std::string_view data) const
{
    return tfSend(number_, data.data(), static_cast<int>(data.size())) == std::ssize(data);
}

bool test_socket::send_to(const tm_sockaddr &to, std::string_view data) const
{
    return tfSendTo(number_, data.data(), static_cast<int>(data.size()), to) == std::ssize(data);
}

std::string test_socket::read_some(tm_sockaddr *from) const
{
    char buffer[largest_read];
    return std::string(buffer, std::max(tfRecvFrom(number_, buffer, sizeof buffer, from), 0));
}

std::string test_socket::read(std::size_t count) const
{
    std::string data(count, '\0');
    std::size_t filled = 0;
    while (filled < count) {
        int length = tfRecv(number_, &data[filled], static_cast<int>(count - filled));
        if (length <= 0)
            break;
        filled += static_cast<std::size_t>(length);
    }
    data.resize(filled);
    return data;
}

std::string test_socket::read_through(std::string_view end) const
{
    std::string data;
    char byte;
    while (!data.ends_with(end) && tfRecv(number_, &byte, 1) == 1)
        data += byte;
    return data;
}

std::string test_socket::read_to_end() const
{
    std::string data, piece;
    do {
        piece = read_some();
        data += piece;
    } while (!piece.empty());
    return data;
}

void test_socket::close()
{
    if (is_open())
        tfClose(release());
}
