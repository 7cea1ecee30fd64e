// firmware_image.h: helps to make the images that stand in for the modules' firmware.
//
// The makers' images aren't available. Ours have their size and form, and checksums by which a
// module notices a lost, damaged or misplaced block.
#pragma once

#include <cstdint>
#include <span>

// The CRC-32 of Ethernet and zlib.
inline std::uint32_t firmware_crc(std::span<const std::uint8_t> data)
{
    std::uint32_t crc = 0xFFFFFFFF;
    for (std::uint8_t byte : data) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

// Fills `to`, where the module's program would be, with pseudo-random bytes, so that no two blocks
// are equal.
inline void firmware_fill(std::span<std::uint8_t> to, std::uint32_t seed)
{
    for (std::uint8_t &byte : to) {
        seed = seed * 1664525 + 1013904223;
        byte = static_cast<std::uint8_t>(seed >> 24);
    }
}
