// random.h: pseudo-random numbers for timing and tests. Never for keys or secrets: they can be
// guessed, and two threads may draw the same one.
#pragma once

#include <cstdint>

constexpr std::uint32_t utils_default_seed = 1'234'567;  // until utils_srand() sets another
void utils_srand(std::uint32_t seed);
// 0 to 99,999,999.
std::uint32_t utils_rand();
// At least 0 and below 1.
double utils_rand_unit();
