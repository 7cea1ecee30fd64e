// asic_ticks.h: accounts for the time during which the kernel's tick is stopped.
#pragma once

#include <cstdint>

void asic_ticks_stop();
// Does nothing when the tick wasn't stopped.
void asic_ticks_go_on();

// What asic_pwr_get_system_ticks() returns for these readings of the hardware timer, of the time
// that the tick was stopped, and of the kernel's tick.
std::uint32_t asic_ticks_at(std::uint64_t usec_since_start, std::uint64_t usec_asleep,
                            std::uint32_t kernel_ticks);
