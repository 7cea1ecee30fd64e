// helpers.h: a small service that the graphics and the languages share.
#pragma once

#include <cstdint>

// Rotates the words so that the one at index i moves to (i + shift) mod count.
void arrayRotateWords(std::uint32_t *array, int count, int shift);
