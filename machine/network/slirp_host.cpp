#include "machine/network/slirp_host.h"

#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>

#include <slirp/libslirp.h>

#include "machine/core/core.h"

namespace machine {
namespace {

constexpr int backlog = 128;
constexpr std::uint32_t longest_poll_ms = 1000;

constexpr struct {
    int slirp;
    short host;
} poll_events[] = {{SLIRP_POLL_IN, POLLIN},
                   {SLIRP_POLL_OUT, POLLOUT},
                   {SLIRP_POLL_PRI, POLLPRI},
                   {SLIRP_POLL_ERR, POLLERR},
                   {SLIRP_POLL_HUP, POLLHUP}};

in_addr address_of(const char *text)
{
    return {inet_addr(text)};
}

// The callbacks' argument is the list of frames for the printer. Timers serve only IPv6.
constexpr SlirpCb callbacks{
    .send_packet = [](const void *data, std::size_t length, void *to_printer) -> ssize_t {
        static_cast<std::vector<frame> *>(to_printer)
            ->push_back(copy_of({static_cast<const std::uint8_t *>(data), length}));
        return static_cast<ssize_t>(length);
    },
    .guest_error = [](const char *, void *) {},
    .clock_get_ns = [](void *) -> std::int64_t {
        return std::chrono::steady_clock::now().time_since_epoch() / 1ns;
    },
    .register_poll_fd = [](int, void *) {},
    .unregister_poll_fd = [](int, void *) {},
    .notify = [](void *) {},
};

int add_descriptor(int descriptor, int events, void *list)
{
    auto &descriptors = *static_cast<std::vector<pollfd> *>(list);
    pollfd &added = descriptors.emplace_back(pollfd{.fd = descriptor});
    for (auto [slirp, host] : poll_events)
        added.events |= events & slirp ? host : 0;
    return static_cast<int>(descriptors.size() - 1);
}

int events_of_descriptor(int index, void *list)
{
    int events = 0;
    for (auto [slirp, host] : poll_events)
        events |= (*static_cast<std::vector<pollfd> *>(list))[index].revents & host ? slirp : 0;
    return events;
}

// libslirp would share a UDP port with another program that allows it.
bool udp_port_is_free(std::uint16_t port)
{
    int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in own{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = address_of("127.0.0.1")};
    bool is_free = bind(probe, reinterpret_cast<sockaddr *>(&own), sizeof own) == 0;
    close(probe);
    return is_free;
}

// libslirp's send() to a client that has left would end the program.
void block_broken_pipe_signal()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

slirp_host::slirp_host(cable::frame_handler deliver)
    : deliver_{std::move(deliver)}, wake_up_{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)}
{
    SlirpConfig config{.version = 1,
                       .in_enabled = true,
                       .vnetwork = {address_of(host_address).s_addr & address_of(mask).s_addr},
                       .vnetmask = address_of(mask),
                       .vhost = address_of(host_address),
                       .vdhcp_start = address_of(printer_address),
                       .vnameserver = address_of(dns_address)};
    slirp_ = slirp_new(&config, &callbacks, &to_printer_);
}

bool slirp_host::forward(std::span<const port_forward> forwards)
{
    in_addr loopback = address_of("127.0.0.1");
    auto failed = std::ranges::find_if_not(forwards, [&](const port_forward &wanted) {
        return (!wanted.is_udp || udp_port_is_free(wanted.host_port)) &&
               slirp_add_hostfwd(slirp_, wanted.is_udp, loopback, wanted.host_port,
                                 address_of(printer_address), wanted.printer_port) == 0;
    });
    if (failed == forwards.end())
        return true;
    for (const port_forward &opened : std::span{forwards.begin(), failed})
        slirp_remove_hostfwd(slirp_, opened.is_udp, loopback, opened.host_port);
    return false;
}

void slirp_host::start()
{
    // So far the forwards are libslirp's only sockets.
    std::uint32_t unused = 0;
    list_descriptors(unused);
    for (const pollfd &opened : descriptors_) {
        forward_descriptors_.push_back(opened.fd);
        // libslirp's own backlog is 1. A UDP port can't listen; libslirp would let another program
        // share it, and take what arrives.
        if (int shares = 0; listen(opened.fd, backlog) != 0)
            setsockopt(opened.fd, SOL_SOCKET, SO_REUSEADDR, &shares, sizeof shares);
    }
    std::thread{[this] {
        block_broken_pipe_signal();
        for (;;)
            run_once();
    }}.detach();
}

void slirp_host::send(frame_view sent)
{
    std::unique_lock guard{lock_};
    from_printer_.push_back(copy_of(sent));
    bool is_first = from_printer_.size() == 1;
    guard.unlock();
    if (is_first)
        wake();
}

void slirp_host::admit_clients(bool admit)
{
    admits_clients_ = admit;
    wake();
}

void slirp_host::wake() const
{
    eventfd_write(wake_up_, 1);
}

void slirp_host::list_descriptors(std::uint32_t &timeout_ms)
{
    descriptors_.clear();
    slirp_pollfds_fill(slirp_, &timeout_ms, add_descriptor, &descriptors_);
    if (admits_clients_)
        return;
    for (pollfd &listed : descriptors_) {
        if (std::ranges::count(forward_descriptors_, listed.fd) != 0)
            listed.events = 0;
    }
}

void slirp_host::run_once()
{
    std::uint32_t timeout_ms = longest_poll_ms;
    list_descriptors(timeout_ms);
    descriptors_.push_back({.fd = wake_up_, .events = POLLIN});
    int ready = poll(descriptors_.data(), descriptors_.size(), static_cast<int>(timeout_ms));
    slirp_pollfds_poll(slirp_, ready < 0, events_of_descriptor, &descriptors_);

    eventfd_t wake_ups;
    eventfd_read(wake_up_, &wake_ups);
    std::unique_lock guard{lock_};
    std::vector<frame> arrived = std::exchange(from_printer_, {});
    guard.unlock();
    for (const frame &sent : arrived)
        slirp_input(slirp_, sent.data(), static_cast<int>(sent.size()));

    if (!to_printer_.empty())
        post([this, frames = std::exchange(to_printer_, {})] {
            std::ranges::for_each(frames, deliver_);
        });
}

}  // namespace machine
