// polling.h: polls a device's status, with a busy wait between reads. The functions return 0, or -1
// when the status never matched.
#pragma once

#include <cstdint>

enum class poll_until : std::uint8_t { differs, equals };

// Reads up to `maximum` times, until what the mask leaves of the status equals `expected`, or
// differs.
int utils_poll_masked(std::uint32_t (*read)(), std::uint32_t expected, std::uint32_t mask,
                      std::uint32_t delay_usec, std::uint32_t maximum, poll_until sense);

// The same for a register. Without a positive number of attempts it reads nothing, and returns -1.
int reg_poll(std::uint32_t address, std::uint32_t value, std::uint32_t mask,
             std::uint32_t delay_usec, int attempts, poll_until sense);
