// test_ram.h: how much RAM the board of a test program has. main() reads it, so only a static
// initialiser can change it.
#pragma once

#include <cstdint>

#include "oem/brivan/mfp_tesmar/init/startup.h"

inline std::uint32_t test_ram_size = 32 * 1024 * 1024;
