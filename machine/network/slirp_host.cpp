#include "machine/network/slirp_host.h"

#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <fcntl.h>
#include <linux/tcp.h>
#include <sys/eventfd.h>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>
#include <utility>

#include <slirp/libslirp.h>

#include "machine/core/core.h"

namespace machine {
namespace {

constexpr std::uint32_t longest_poll_ms = 1000;
// For the printer's own files, such as sheets.
constexpr rlim_t spare_descriptors = 64;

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

bool has_clients_waiting(int listener)
{
    pollfd asked{.fd = listener, .events = POLLIN};
    return poll(&asked, 1, 0) == 1;
}

// How long a connection has stood on which nothing was sent in either direction, or -1.
int silent_ms(int socket)
{
    // <netinet/tcp.h> names these states, but has an older tcp_info than <linux/tcp.h>, and the two
    // can't be included together. In close_wait, the client has left.
    constexpr std::uint8_t established = 1, close_wait = 8;
    tcp_info info{};
    socklen_t size = sizeof info;
    bool is_silent = getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
                     (info.tcpi_state == established || info.tcpi_state == close_wait) &&
                     info.tcpi_data_segs_in == 0 && info.tcpi_data_segs_out == 0;
    return is_silent ? static_cast<int>(info.tcpi_last_data_recv) : -1;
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

// libslirp opens a socket of its own, at any port. The caller's takes its place.
bool slirp_host::forward(const port_forward &wanted)
{
    if (slirp_add_hostfwd(slirp_, wanted.is_udp, address_of("127.0.0.1"), 0,
                          address_of(printer_address), wanted.printer_port) != 0)
        return false;
    list_descriptors();
    auto is_new = [this](const pollfd &each) { return !is_forward(each); };
    // Its clients' sockets have the same buffer. One that grew to megabytes would take nothing for
    // minutes while a slow client empties it, and the printer would give the client up.
    constexpr int send_buffer = 64 * 1024;
    setsockopt(wanted.socket, SOL_SOCKET, SO_SNDBUF, &send_buffer, sizeof send_buffer);
    int opened = std::ranges::find_if(descriptors_, is_new)->fd;
    forward_descriptors_.push_back(opened);
    return dup3(wanted.socket, opened, O_CLOEXEC) == opened;
}

void slirp_host::start()
{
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

bool slirp_host::is_forward(const pollfd &listed) const
{
    return std::ranges::count(forward_descriptors_, listed.fd) != 0;
}

// The next client gets the lowest free descriptor.
bool slirp_host::has_room() const
{
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    int next = fcntl(wake_up_, F_DUPFD_CLOEXEC, 0);
    close(next);
    return next >= 0 && next + spare_descriptors < files.rlim_cur;
}

// The printer drops silent clients only for new ones, which can't reach it without room.
void slirp_host::drop_silent_client() const
{
    if (std::ranges::none_of(forward_descriptors_, has_clients_waiting))
        return;
    int longest = std::ranges::max(descriptors_, {}, [](const pollfd &each) {
                      return silent_ms(each.fd);
                  }).fd;
    constexpr sockaddr nobody{.sa_family = AF_UNSPEC};
    if (silent_ms(longest) >= 0)
        connect(longest, &nobody, sizeof nobody);  // resets the connection
}

std::uint32_t slirp_host::list_descriptors()
{
    std::uint32_t timeout_ms = longest_poll_ms;
    descriptors_.clear();
    slirp_pollfds_fill(slirp_, &timeout_ms, add_descriptor, &descriptors_);
    return timeout_ms;
}

void slirp_host::hold_back_clients()
{
    if (may_lack_room_)
        may_lack_room_ = !has_room();
    if (admits_clients_ && !may_lack_room_)
        return;
    if (admits_clients_)
        drop_silent_client();
    for (pollfd &listed : descriptors_) {
        if (is_forward(listed))
            listed.events = 0;
    }
}

void slirp_host::run_once()
{
    std::uint32_t timeout_ms = list_descriptors();
    hold_back_clients();
    descriptors_.push_back({.fd = wake_up_, .events = POLLIN});
    int ready = poll(descriptors_.data(), descriptors_.size(), static_cast<int>(timeout_ms));
    bool client_enters = std::ranges::any_of(
        descriptors_, [this](const pollfd &each) { return each.revents != 0 && is_forward(each); });
    if (client_enters)
        may_lack_room_ = true;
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
