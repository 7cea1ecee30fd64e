// event_loop.h: the loop of a thread that waits for Ethernet frames and for time-outs.
//
// A loop runs once. Only stop() and wake() may be called from other threads.
#pragma once

#include <functional>
#include <vector>

#include "common/network/raw_socket/raw_socket.h"

class event_loop {
public:
    using handler = void (*)(void *context);

    // `ready` is called while a frame waits in the socket.
    void add_read_sock(int socket, handler ready, void *context);
    void remove_read_sock(int socket);

    // Calls `expired` once, after this time. Those that are due together are called in the order in
    // which they came.
    void add_timeout(unsigned milliseconds, handler expired, void *context);
    // Removes all that were added with these two.
    void remove_timeout(handler expired, void *context);

    // Calls `drain` whenever it wakes, 100 ms apart at most, until stop().
    void run(const std::function<void()> &drain);
    void stop();
    bool is_stopped() const { return stopped_; }
    // Ends the waiting of all loops.
    static void wake() { raw_socket_select_wakeup(); }

private:
    struct reader {
        int socket;
        handler ready;
        void *context;
    };
    struct timeout {
        std::uint32_t due;  // in ticks
        handler expired;
        void *context;
    };

    std::uint32_t ms_to_wait() const;
    void run_first_timeout();
    void serve(const raw_socket_set &readable);

    std::vector<reader> readers_;
    std::vector<timeout> timeouts_;  // the earliest first
    volatile bool stopped_ = false;
};
