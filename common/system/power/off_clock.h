// off_clock.h: tells when the printer is to switch itself off, after a condition has held for some
// minutes. The clock runs on while the core sleeps.
#pragma once

#include <cstdint>

class off_clock {
public:
    // Takes the condition's state and its limit in minutes (0: none). Call it about once a second.
    void update(bool condition, std::uint32_t minutes);

    bool runs() const { return runs_; }
    std::uint32_t ticks_left() const;
    bool is_over() const { return runs_ && ticks_left() == 0; }

    // Before the core sleeps: makes it wake in time for the next update.
    void limit_sleep() const;

private:
    bool runs_ = false;
    std::uint32_t since_ = 0;
    std::uint32_t ticks_ = 0;
};
