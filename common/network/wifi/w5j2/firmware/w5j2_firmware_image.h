// w5j2_firmware_image.h: the W5J2's firmware, in the blocks in which the module takes it.
//
// A block is
//
//     command (4): 1, or 4 for the last one | address in the module (4) | length (4)
//         | checksum of the data (4) | data (600, or fewer in the last one)
#pragma once

#include <array>
#include <cstdint>

const std::array<std::uint8_t, 232580> &w5j2_firmware_image();
