// Each connection has a host thread that reads and one that writes. Its session lives on the core's
// thread.
#include "program/usbip_server.h"

#include <condition_variable>
#include <mutex>
#include <semaphore>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>

#include <sys/socket.h>

#include "machine/core/core.h"
#include "machine/usb/usbip_session.h"
#include "program/local_port.h"
#include "program/terminal.h"

namespace {

constexpr std::uint16_t usual_port = 3240;
// Who has attached the printer may rest for ever. Others are asking for something, or have no
// business here.
constexpr std::chrono::seconds longest_silence{10};
constexpr std::size_t read_size = 256 * 1024;
constexpr std::size_t most_unsent_bytes = 64 << 20;

std::uint16_t port;

class connection : public std::enable_shared_from_this<connection> {
public:
    explicit connection(int socket) : socket_{socket} {}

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
        local_client_limit_silence(socket_, longest_silence);
        std::vector<std::uint8_t> buffer(read_size);
        for (ssize_t length; (length = read(socket_, buffer.data(), buffer.size())) > 0 ||
                             (length < 0 && may_be_silent(errno));) {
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

    bool may_be_silent(int error)
    {
        bool has_device = false;
        if (error == EAGAIN)
            on_core([&] { has_device = session_->has_device(); });
        return has_device || error == EINTR;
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

}  // namespace

void usbip_server_start(machine::usb_cable &cable)
{
    // Never destroyed: the host threads run until the program ends.
    auto *device = new machine::usbip_device{cable};
    port = local_port_open(
        {.name = "usbip", .number = usual_port, .most_clients = 8, .serve = [device](int socket) {
             std::make_shared<connection>(socket)->serve(*device);
         }});
}

void usbip_server_announce()
{
    std::string option = port == usual_port ? "" : "--tcp-port " + std::to_string(port) + " ";
    terminal_show("printer: USB        sudo usbip " + option + "attach -r 127.0.0.1 -b " +
                  machine::usbip_bus_id + "\n");
}
