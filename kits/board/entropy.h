// entropy.h: the board's random numbers. Tests get the same ones in every run.
#pragma once

#include <cstdint>

// Isn't an interrupt point.
std::uint32_t board_random_word();
