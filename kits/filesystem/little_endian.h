// little_endian.h: the numbers in the records of a FAT volume.
#pragma once

#include <cstdint>

// Puts the value together bytewise, so the machine's byte order and the alignment don't matter:
// 0x34, 0x12 gives 0x1234.
inline std::uint32_t get16(const std::uint8_t *bytes)
{
    return bytes[0] | bytes[1] << 8;
}

inline std::uint32_t get32(const std::uint8_t *bytes)
{
    return get16(bytes) | get16(bytes + 2) << 16;
}

// Drops the bits above 16, which put32() relies on.
inline void put16(std::uint8_t *bytes, std::uint32_t value)
{
    bytes[0] = static_cast<std::uint8_t>(value);
    bytes[1] = static_cast<std::uint8_t>(value >> 8);
}

inline void put32(std::uint8_t *bytes, std::uint32_t value)
{
    put16(bytes, value);
    put16(bytes + 2, value >> 16);
}
