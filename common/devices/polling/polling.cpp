#include "common/devices/polling/polling.h"

#include <algorithm>

#include "common/devices/cpu/cpu_support.h"
#include "kits/board/bus.h"

namespace {

template <typename Read>
int poll(Read read, std::uint32_t expected, std::uint32_t mask, std::uint32_t delay_usec,
         std::uint32_t maximum, bool until_equal)
{
    for (; maximum > 0; --maximum) {
        bool equals = (read() & mask) == expected;
        if (equals == until_equal)
            return 0;
        if (delay_usec > 0)
            cpu_spin_delay_usec(delay_usec);
    }
    return -1;
}

}  // namespace

int utils_poll_masked(std::uint32_t (*read)(), std::uint32_t expected, std::uint32_t mask,
                      std::uint32_t delay_usec, std::uint32_t maximum, poll_until sense)
{
    return poll(read, expected, mask, delay_usec, maximum, sense == poll_until::equals);
}

int reg_poll(std::uint32_t address, std::uint32_t value, std::uint32_t mask,
             std::uint32_t delay_usec, int attempts, poll_until sense)
{
    auto read = [=] { return bus_read32(address); };
    return poll(read, value, mask, delay_usec, std::max(attempts, 0), sense == poll_until::equals);
}
