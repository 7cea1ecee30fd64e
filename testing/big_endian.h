// big_endian.h: numbers as bytes, for tests that build packets and documents by hand.
#pragma once

#include <cstdint>
#include <string>

// The lowest `size` bytes of the value, the most significant first.
inline std::string big_endian(std::uint32_t value, int size = 4)
{
    std::string bytes;
    while (size-- > 0)
        bytes += static_cast<char>(value >> 8 * size);
    return bytes;
}
