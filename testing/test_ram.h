// test_ram.h: how much RAM the board of a test program has. main() reads it, so only a static
// initialiser can change it.
#pragma once

#include <cstdint>

constexpr std::uint32_t product_ram_size = 128 * 1024 * 1024;

inline std::uint32_t test_ram_size = 32 * 1024 * 1024;
