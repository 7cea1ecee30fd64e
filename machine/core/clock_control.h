// clock_control.h: the core's interface to the clock. Devices use clock.h.
#pragma once

#include "machine/core/clock.h"

namespace machine {

class clock {
public:
    nanoseconds now{0};
    nanoseconds next = nanoseconds::max();  // when the first event is due
    std::multimap<nanoseconds, event *> events;

    // Lets time pass, and carries out what falls due.
    void advance(nanoseconds time)
    {
        now += time;
        if (now >= next)
            run_due();
    }
    void run_due();
    // Sets `next`, after a change of `events`.
    void find_next();
};

extern clock board_clock;

}  // namespace machine
