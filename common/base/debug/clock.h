// clock.h: the microsecond clock that stamps log lines. The timers' driver defines it.
#pragma once

#include <cstdint>

std::uint32_t timer_get_usec();
