// timers.h: one-shot timers of the W5J2's driver. What they call runs in the thread "wosl_timers",
// one after another, and the main loop runs afterwards.
#pragma once

#include <cstdint>

class dlan_timer {
public:
    dlan_timer() = default;
    ~dlan_timer() { stop(); }
    dlan_timer(const dlan_timer &) = delete;
    dlan_timer &operator=(const dlan_timer &) = delete;

    // Calls `expired` once, after this time, which is rounded up to full ticks of 10 ms. A timer
    // that is running starts anew.
    void start(std::uint32_t ms, void (*expired)());
    // Doesn't wait for a call that has begun.
    void stop();
    bool is_running() const { return expired_ != nullptr; }

private:
    friend struct dlan_timer_thread;

    std::uint32_t due_ = 0;
    void (*expired_)() = nullptr;
};

// Has the main loop run soon, in the timers' thread.
void dlan_wake_main_loop();
