// test_ram.h: how much RAM the board of a test program has.
#pragma once

#include <cstdint>

#include "oem/brivan/mfp_tesmar/init/startup.h"

inline std::uint32_t test_ram_size = 32 * 1024 * 1024;

// Gives the board as much as the product has. main() reads the size before any test runs, so this
// needs an object at namespace scope:
//
//     const test_with_product_ram ram;
struct test_with_product_ram {
    test_with_product_ram() { test_ram_size = product_ram_size; }
};
