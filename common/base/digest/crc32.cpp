/*
 * Computes the CRC one byte at a time, with a table that is built at compile time.
 */
#include "common/base/digest/crc32.h"

#include <array>

namespace {

constexpr std::uint32_t polynomial = 0x04C11DB7;

constexpr auto table = [] {
    std::array<std::uint32_t, 256> entries{};
    for (std::uint32_t i = 0; i < entries.size(); ++i) {
        std::uint32_t entry = i << 24;
        // Entry 1 reaches the top bit after seven shifts, and the eighth turns it into the
        // polynomial itself.
        for (int bit = 0; bit < 8; ++bit)
            entry = entry << 1 ^ (entry >> 31 ? polynomial : 0);
        entries[i] = entry;
    }
    return entries;
}();

}  // namespace

std::uint32_t crc32_msb(const void *data, std::size_t length)
{
    auto bytes = static_cast<const std::uint8_t *>(data);
    std::uint32_t crc = 0;
    // The shift binds tighter than the XOR, so the index stays below 256.
    for (; length > 0; --length, ++bytes)
        crc = crc << 8 ^ table[*bytes ^ crc >> 24];
    return crc;
}
