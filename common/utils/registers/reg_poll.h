// reg_poll.h: waits until a device's register says so.
#pragma once

#include <cstdint>

enum reg_poll_mode : int { reg_poll_until_different, reg_poll_until_equal };

// Reads the register up to `attempts` times, with a busy wait after each that failed, until the
// bits of `mask` equal `value`, or differ from it. Returns 0, or -1 when they never did.
int reg_poll(std::uint32_t address, std::uint32_t value, std::uint32_t mask,
             std::uint32_t delay_usec, int attempts, reg_poll_mode mode);
