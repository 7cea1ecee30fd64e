// arvo_firmware_image.h: what stands in for the ARVO2100's firmware (see ../../firmware_image.h),
// one image for each of its two memories.
//
// Each ends with the checksum of all before it. The one for the data memory begins with what the
// running firmware reports about itself:
//
//     label (128) | version (2) | api (2) | build (2) | type (2) | capabilities (4)
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

using arvo_iccm = std::array<std::uint8_t, 0x20000>;  // the memory for instructions
using arvo_dccm = std::array<std::uint8_t, 0x8000>;   // the memory for data

const arvo_iccm &arvo_iccm_image();
const arvo_dccm &arvo_dccm_image();

constexpr std::size_t arvo_label_size = 128;

// Those capabilities that matter here. ../messages/indications.cpp has the names of all.
enum arvo_capability : std::uint32_t {
    ARVO_NEW_RATE_POLICY = 1 << 1,
    ARVO_NO_CONFIRM = 1 << 3,     // frames need no confirm
    ARVO_RADIO_TESTS = 1 << 12,   // the command "wifitest"
    ARVO_RATE_CONTROL = 1 << 13,  // the module chooses the rate of repeated frames
};
