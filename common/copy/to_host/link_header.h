// link_header.h: the header of every record that a copy sends to a host.
//
//     0x788ABEFD   code   0   0   number of the header, from 1      five words, big-endian
#pragma once

#include <array>
#include <cstdint>

// For the one thread that sends them.
std::array<std::uint8_t, 20> cth_make_header(std::uint32_t code);
