// crc32.h: the CRC-32 that stored headers and records carry.
#pragma once

#include <cstddef>
#include <cstdint>

// The polynomial 0x04C11DB7, most significant bit first, begun with 0 and not inverted. So it isn't
// the CRC of Ethernet and zlib, and that of zeros is 0.
std::uint32_t crc32_msb(const void *data, std::size_t length);
