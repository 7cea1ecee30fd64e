// arvo_firmware_image.h: the ARVO2100's firmware, one image for each of its two memories.
//
// Each ends with the checksum of all before it. The one for the data memory begins with what the
// running firmware reports about itself:
//
//     label (128) | version (2) | api (2) | build (2) | type (2) | capabilities (4)
#pragma once

#include <array>
#include <cstdint>

const std::array<std::uint8_t, 0x20000> &arvo_iccm_image();  // instructions
const std::array<std::uint8_t, 0x8000> &arvo_dccm_image();   // data
