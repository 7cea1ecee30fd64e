// w5j2_firmware_image.h: the W5J2's firmware, in the blocks in which the module takes it.
//
// A block is
//
//     command (4): 1, or 4 for the last one | address in the module (4) | length (4)
//         | checksum of the data (4) | data (600, or fewer in the last one)
#pragma once

#include <array>
#include <cstdint>

// It stands in for the maker's image, which isn't available (../../firmware_image.h), and has its
// size.
constexpr std::size_t w5j2_firmware_size = 232580;
const std::array<std::uint8_t, w5j2_firmware_size> &w5j2_firmware_image();
