/*
 * Carries bytes between a socket and a session on the core's thread. The calling host thread
 * reads, and hands each piece over with on_core(), which blocks until the session has taken it.
 * What the session sends goes into a locked queue that a second thread empties. Either thread ends
 * the other by shutting the socket down: reads then return 0, and sends fail.
 */
#include "program/core_stream.h"

#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <semaphore>
#include <thread>
#include <unistd.h>
#include <utility>

#include <sys/socket.h>

#include "machine/core/core.h"

namespace {

constexpr std::size_t read_size = 256 * 1024;
constexpr std::size_t most_unsent_bytes = 64 << 20;

class connection : public std::enable_shared_from_this<connection> {
public:
    explicit connection(int socket) : socket_{socket} {}

    void serve(const std::function<std::unique_ptr<core_session>(core_client)> &begin)
    {
        // Joined when serve() returns, so the caller can't close the socket while the writer still
        // uses it.
        std::jthread writer{[this] { write_all(); }};
        on_core([&] {
            // Both functions hold a bare `this`, so the session mustn't leave copies that are
            // called after serve() has returned.
            session_ = begin({[this](std::vector<std::uint8_t> data) { queue(std::move(data)); },
                              [this] { finish(); }});
        });
        read_all();
        on_core([&] { session_.reset(); });
        // Wakes a writer that is stuck in send() to a client that doesn't read; without it, the
        // join could wait forever.
        shutdown(socket_, SHUT_RDWR);
        finish();
    }

private:
    // Runs `work` on the core's thread and waits for it, so that a fast client can't fill its
    // queue. `self` keeps the semaphore alive until release() has returned: the waiting thread may
    // have ended the connection by then.
    void on_core(const std::function<void()> &work)
    {
        machine::post([&work, self = shared_from_this()] {
            work();
            self->work_is_done_.release();
        });
        work_is_done_.acquire();
    }

    void read_all()
    {
        std::vector<std::uint8_t> buffer(read_size);
        for (bool goes_on = true; goes_on;) {
            // 0 is the client's end and stops the loop, as errors do. EAGAIN, from a socket with a
            // time limit, leaves the decision to the session; EINTR just reads again.
            ssize_t length = read(socket_, buffer.data(), buffer.size());
            if (length > 0)
                on_core([&] { goes_on = session_->receive(std::span{buffer}.first(length)); });
            else if (length < 0 && errno == EAGAIN)
                on_core([&] { goes_on = session_->may_be_silent(); });
            else
                goes_on = length < 0 && errno == EINTR;
        }
    }

    void queue(std::vector<std::uint8_t> data)
    {
        std::lock_guard guard{lock_};
        // Tested before the piece is added, so the queue can pass 64 MiB by one piece. What the
        // writer has already taken doesn't count.
        if (unsent_.size() > most_unsent_bytes)
            shutdown(socket_, SHUT_RDWR);  // the client doesn't read
        else
            unsent_.insert(unsent_.end(), data.begin(), data.end());
        changed_.notify_one();
    }

    void finish()
    {
        std::lock_guard guard{lock_};
        is_finished_ = true;
        changed_.notify_one();
    }

    // Returns nothing once the connection is finished and all has been taken.
    std::vector<std::uint8_t> wait_for_unsent()
    {
        std::unique_lock guard{lock_};
        changed_.wait(guard, [this] { return is_finished_ || !unsent_.empty(); });
        // Takes the whole queue at once, so that send() runs without the lock and a slow client
        // never holds up the core's thread in queue().
        return std::exchange(unsent_, {});
    }

    void write_all()
    {
        for (;;) {
            std::vector<std::uint8_t> data = wait_for_unsent();
            if (data.empty() ||
                send(socket_, data.data(), data.size(), MSG_NOSIGNAL) != std::ssize(data))
                break;
        }
        shutdown(socket_, SHUT_RDWR);
    }

    int socket_;
    std::unique_ptr<core_session> session_;
    // One is enough: only the thread in serve() calls on_core(), one piece of work at a time.
    std::binary_semaphore work_is_done_{0};

    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<std::uint8_t> unsent_;
    bool is_finished_ = false;
};

}  // namespace

void core_stream_serve(int socket,
                       const std::function<std::unique_ptr<core_session>(core_client)> &begin)
{
    // Has to be owned by a shared_ptr, since on_core() calls shared_from_this().
    std::make_shared<connection>(socket)->serve(begin);
}
