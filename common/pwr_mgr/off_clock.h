// off_clock.h: for how long something has been so, on a clock that goes on while the core sleeps.
#pragma once

#include <cstdint>

class off_clock {
public:
    // Whether `condition` has held for so many minutes, and for longer than 0. Call it every second
    // or so.
    bool is_over(bool condition, std::uint32_t minutes);

    // The core is about to sleep: has it wake in time for the next call.
    void limit_sleep() const;

    std::uint32_t ticks_left() const;
    bool runs() const { return runs_; }

private:
    bool runs_ = false;
    std::uint32_t since_ = 0;
    std::uint32_t ticks_ = 0;
};
