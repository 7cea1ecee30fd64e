// count_time.h: how long one count lasts in the blocks whose control register slows the counter
// down by powers of ten.
#pragma once

#include "machine/core/clock.h"

namespace machine {

// The fastest count, times ten to the given power.
constexpr nanoseconds count_time(nanoseconds fastest, unsigned power)
{
    for (; power > 0; --power)
        fastest *= 10;
    return fastest;
}

}  // namespace machine
