#include "common/copy/to_host/link_header.h"

#include <bit>

#include "common/base/bytes/byte_order.h"

std::array<std::uint8_t, 20> cth_make_header(std::uint32_t code)
{
    constexpr std::uint32_t magic = 0x788ABEFD;
    static std::uint32_t sequence = 0;
    return std::bit_cast<std::array<std::uint8_t, 20>>(
        std::array{cpu_to_be32(magic), cpu_to_be32(code), 0u, 0u, cpu_to_be32(++sequence)});
}
