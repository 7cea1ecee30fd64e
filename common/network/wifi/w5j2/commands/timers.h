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

    // Starts anew when it is running. Rounded up to 10 ms.
    void start(std::uint32_t ms, void (*expired)());
    // It may be calling just now.
    void stop();
    bool is_running() const { return expired_ != nullptr; }

private:
    friend struct dlan_timer_thread;

    std::uint32_t due_ = 0;
    void (*expired_)() = nullptr;
};

// Has the main loop run soon, in that thread.
void wlan_wake_main_loop();
