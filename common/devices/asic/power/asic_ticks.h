// asic_ticks.h: accounts for the time during which the kernel's tick is stopped.
#pragma once

#include <cstdint>

void asic_ticks_stop();
void asic_ticks_go_on();

// The system's tick count for these readings of the clocks.
std::uint32_t asic_ticks_at(std::uint64_t usec_since_start, std::uint64_t usec_asleep,
                            std::uint32_t kernel_ticks);
