// crc32.h: the CRC-32 that stored headers and records carry.
#pragma once

#include <cstddef>
#include <cstdint>

// The polynomial 0x04C11DB7, most significant bit first, begun with 0 and not inverted: so it isn't
// the CRC of Ethernet and zlib, and zeros have none.
std::uint32_t crc32_msb(const void *data, std::size_t length);
