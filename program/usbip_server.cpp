// Each connection has a host thread that reads and one that writes. Its session lives on the core's
// thread.
#include "program/usbip_server.h"

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <semaphore>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "machine/core/core.h"
#include "machine/usb/usbip_session.h"
#include "program/options.h"
#include "program/ports_file.h"
#include "program/terminal.h"

namespace {

constexpr std::uint16_t first_port = 3240, most_ports = 4000;
constexpr const char *restart_variable = "PRINTER_RESTARTED_AT_USBIP_PORT";
constexpr std::size_t read_size = 256 * 1024;
constexpr std::size_t most_unsent_bytes = 64 << 20;

std::uint16_t port;

class connection : public std::enable_shared_from_this<connection> {
public:
    explicit connection(int socket) : socket_{socket} {}
    ~connection() { close(socket_); }

    void serve(machine::usbip_device &device)
    {
        std::jthread writer{[this] { write_all(); }};
        on_core([&] {
            session_.emplace(device, machine::usbip_session::connection{
                                         [this](std::vector<std::uint8_t> message) {
                                             queue(std::move(message));
                                         },
                                         [this] { finish(); }});
        });
        std::vector<std::uint8_t> buffer(read_size);
        for (ssize_t length; (length = read(socket_, buffer.data(), buffer.size())) > 0 ||
                             (length < 0 && errno == EINTR);) {
            if (length > 0)
                on_core([&] { session_->receive(std::span{buffer}.first(length)); });
        }
        on_core([&] { session_.reset(); });
        shutdown(socket_, SHUT_RDWR);
        finish();
    }

private:
    // Runs `work` on the core's thread and waits for it, so that a fast client can't fill its
    // queue.
    void on_core(const std::function<void()> &work)
    {
        machine::post([&work, self = shared_from_this()] {
            work();
            self->work_is_done_.release();
        });
        work_is_done_.acquire();
    }

    void queue(std::vector<std::uint8_t> message)
    {
        std::lock_guard guard{lock_};
        if (unsent_.size() > most_unsent_bytes)
            shutdown(socket_, SHUT_RDWR);  // the client doesn't read
        else
            unsent_.insert(unsent_.end(), message.begin(), message.end());
        changed_.notify_one();
    }

    void finish()
    {
        std::lock_guard guard{lock_};
        is_finished_ = true;
        changed_.notify_one();
    }

    // Returns nothing once the connection is finished.
    std::vector<std::uint8_t> wait_for_unsent()
    {
        std::unique_lock guard{lock_};
        changed_.wait(guard, [this] { return is_finished_ || !unsent_.empty(); });
        return std::exchange(unsent_, {});
    }

    void write_all()
    {
        for (std::vector<std::uint8_t> data; !(data = wait_for_unsent()).empty();) {
            if (send(socket_, data.data(), data.size(), MSG_NOSIGNAL) != std::ssize(data))
                break;
        }
        shutdown(socket_, SHUT_RDWR);
    }

    int socket_;
    std::optional<machine::usbip_session> session_;
    std::binary_semaphore work_is_done_{0};

    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<std::uint8_t> unsent_;
    bool is_finished_ = false;
};

// Returns the socket, or -1.
int listen_on(std::uint16_t wanted)
{
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(listener, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(wanted), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (bind(listener, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0 ||
        listen(listener, SOMAXCONN) != 0) {
        close(listener);
        return -1;
    }
    port = wanted;
    return listener;
}

void accept_clients(int listener, machine::usbip_device *device)
{
    for (;;) {
        int socket = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket >= 0)
            std::thread{[=] { std::make_shared<connection>(socket)->serve(*device); }}.detach();
        else
            std::this_thread::sleep_for(std::chrono::milliseconds{100});  // out of descriptors, say
    }
}

}  // namespace

void usbip_server_start(machine::usb_cable &cable)
{
    const char *before = std::getenv(restart_variable);
    int listener = before ? listen_on(static_cast<std::uint16_t>(std::atoi(before))) : -1;
    for (std::uint16_t offset = 0; listener < 0 && offset < most_ports; ++offset)
        listener = listen_on(first_port + offset);
    if (listener < 0)
        refuse("can't listen for USB/IP on 127.0.0.1");
    ports_file_add("usbip", port);
    // Never destroyed: the host threads run until the program ends.
    std::thread{accept_clients, listener, new machine::usbip_device{cable}}.detach();
}

void usbip_server_announce()
{
    std::string option = port == first_port ? "" : "--tcp-port " + std::to_string(port) + " ";
    terminal_show("printer: USB        sudo usbip " + option + "attach -r 127.0.0.1 -b " +
                  machine::usbip_bus_id + "\n");
}

void usbip_server_prepare_restart()
{
    setenv(restart_variable, std::to_string(port).c_str(), true);
}
