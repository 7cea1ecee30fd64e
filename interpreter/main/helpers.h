// helpers.h: rotating an array in place.
#pragma once

#include <cstdint>

// Rotates the words so that the one at index i moves to (i + shift) mod count.
void arrayRotateWords(std::uint32_t *array, int count, int shift);
