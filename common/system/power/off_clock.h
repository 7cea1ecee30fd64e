// off_clock.h: for how long something has been so, on a clock that goes on while the core sleeps.
#pragma once

#include <cstdint>

class off_clock {
public:
    // Says whether it is so now, and after how many minutes it is enough; 0: never. To be called
    // every second or so.
    void update(bool condition, std::uint32_t minutes);

    bool runs() const { return runs_; }
    std::uint32_t ticks_left() const;
    bool is_over() const { return runs_ && ticks_left() == 0; }

    // The core is about to sleep: has it wake in time for the next update.
    void limit_sleep() const;

private:
    bool runs_ = false;
    std::uint32_t since_ = 0;
    std::uint32_t ticks_ = 0;
};
