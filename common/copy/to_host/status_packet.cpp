#include "common/copy/to_host/status_packet.h"

#include <bit>

#include "common/base/bytes/byte_order.h"

std::array<std::uint8_t, cth_status_size> cth_make_status_packet(cth_status status)
{
    static std::uint32_t number = 0;
    return std::bit_cast<std::array<std::uint8_t, cth_status_size>>(
        std::array{cpu_to_be32(cth_magic), cpu_to_be32(status), 0u, 0u, cpu_to_be32(++number)});
}
