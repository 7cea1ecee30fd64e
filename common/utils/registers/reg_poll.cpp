#include "common/utils/registers/reg_poll.h"

#include "common/devices/cpu/cpu_support.h"
#include "kits/board/bus.h"

int reg_poll(std::uint32_t address, std::uint32_t value, std::uint32_t mask,
             std::uint32_t delay_usec, int attempts, reg_poll_mode mode)
{
    for (; attempts > 0; --attempts) {
        bool equal = (bus_read32(address) & mask) == value;
        if (equal == (mode == reg_poll_until_equal))
            return 0;
        if (delay_usec != 0)
            cpu_spin_delay_usec(delay_usec);
    }
    return -1;
}
