/*
 * Sums the data in 64 bits and folds the carries back in at the end, before taking the complement.
 */
#include "common/base/digest/checksum.h"

#include <cstdint>

int inet_checksum(const void *data, std::size_t length)
{
    auto bytes = static_cast<const std::uint8_t *>(data);
    std::uint64_t sum = 0;
    for (; length > 1; length -= 2, bytes += 2)
        sum += static_cast<unsigned>(bytes[0] << 8 | bytes[1]);
    if (length == 1)
        sum += *bytes;
    // For example, 0x10001 becomes 1 + 1 = 2.
    while (sum > 0xFFFF)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<int>(~sum & 0xFFFF);
}
