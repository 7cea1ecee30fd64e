// entropy.h: the board's source of random numbers.
#pragma once

#include <cstdint>

namespace machine {

// The same sequence in every run, until use_host_entropy() is called.
std::uint32_t random_word();
// From now on the numbers are unpredictable.
void use_host_entropy();

}  // namespace machine
