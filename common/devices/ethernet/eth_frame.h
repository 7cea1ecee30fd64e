// eth_frame.h: the header of an Ethernet frame: destination (6 bytes), source (6), EtherType (2).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "common/base/bytes/byte_reader.h"

constexpr std::size_t ETH_ADDRESS_SIZE = 6;
constexpr std::size_t ETH_HEADER_SIZE = 14;
constexpr std::size_t ETH_MIN_FRAME_SIZE = 60;  // without the CRC
constexpr std::size_t ETH_CRC_SIZE = 4;

using eth_address = std::array<std::uint8_t, ETH_ADDRESS_SIZE>;
constexpr eth_address ETH_BROADCAST = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

constexpr std::uint16_t ETH_TYPE_IPV4 = 0x0800;
constexpr std::uint16_t ETH_TYPE_ARP = 0x0806;
constexpr std::uint16_t ETH_TYPE_IPV6 = 0x86DD;

// Reads the header and returns the EtherType; 0 when the frame is too short.
inline std::uint16_t eth_read_type(byte_reader &frame)
{
    frame.skip(2 * ETH_ADDRESS_SIZE);
    return frame.be16();
}
