// helpers.h: small services that the graphics and the languages share.
#pragma once

#include <cstdint>

// Rotates the words so that the one at index i moves to (i + shift) mod count.
void arrayRotateWords(std::uint32_t *array, int count, int shift);

// What the last failed allocation asked for; "unknown" before the first.
const char *PMlastFailure();
