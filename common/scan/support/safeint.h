// safeint.h: integer scaling that halts instead of overflowing.
#pragma once

#include <cstdint>

// value * numer / denom, rounded down. No term is negative. Halts when `numer` is 0, too.
std::uint32_t safeint_scale_ulong(std::uint32_t value, std::uint32_t numer, std::uint32_t denom);
std::int32_t safeint_scale(std::int32_t value, std::int32_t numer, std::int32_t denom);

// Rounded to the nearest integer, halves up. Both terms are below 2^24.
std::uint32_t safeint_div_round(std::uint32_t numer, std::uint32_t denom);
// Rounds twice, up and then to the nearest, so the result can be one too large: 5 / 4 gives 2, but
// 7 / 4 becomes 10 / 4 and gives 3.
std::uint32_t safeint_div_round_up(std::uint32_t numer, std::uint32_t denom);
