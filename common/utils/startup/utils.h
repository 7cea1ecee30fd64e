// utils.h: starts the utilities, and two helpers too small for modules of their own.
#pragma once

#include <cstdint>

// Registers the commands of the utilities.
void utils_init();

enum class poll_until : std::uint8_t { differs, equals };

// Reads a status up to `maximum` times, with a busy-wait after each, until what the mask leaves of
// it equals `expected`, or differs. Returns 0, or -1 when it never did.
int utils_poll_masked(std::uint32_t (*read)(), std::uint32_t expected, std::uint32_t mask,
                      std::uint32_t delay_usec, std::uint32_t maximum, poll_until sense);

// How many toner cartridges the printer has.
unsigned consumable_get_num_consumables();
