#include "common/devices/cpu/cpu_support.h"
#include "common/utils/startup/utils.h"

int utils_poll_masked(std::uint32_t (*read)(), std::uint32_t expected, std::uint32_t mask,
                      std::uint32_t delay_usec, std::uint32_t maximum, poll_until sense)
{
    for (; maximum > 0; --maximum) {
        bool equals = (read() & mask) == expected;
        if (equals == (sense == poll_until::equals))
            return 0;
        if (delay_usec > 0)
            cpu_spin_delay_usec(delay_usec);
    }
    return -1;
}
