// byte_order.h: fields of stored records and protocols, to and from the processor's byte order.
//
// The processor is little-endian. The 16-bit forms keep the low 16 bits of what they are given.
#pragma once

#include <cstdint>

constexpr std::uint32_t cpu_to_be32(std::uint32_t value)
{
    return __builtin_bswap32(value);
}

constexpr std::uint32_t be32_to_cpu(std::uint32_t value)
{
    return __builtin_bswap32(value);
}

constexpr std::uint32_t le32_to_cpu(std::uint32_t value)
{
    return value;
}

constexpr std::uint32_t cpu_to_be16(std::uint32_t value)
{
    return __builtin_bswap16(static_cast<std::uint16_t>(value));
}

constexpr std::uint32_t be16_to_cpu(std::uint32_t value)
{
    return cpu_to_be16(value);
}

constexpr std::uint32_t cpu_to_le16(std::uint32_t value)
{
    return static_cast<std::uint16_t>(value);
}

constexpr std::uint32_t le16_to_cpu(std::uint32_t value)
{
    return static_cast<std::uint16_t>(value);
}
