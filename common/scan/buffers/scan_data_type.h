// scan_data_type.h: the pixel formats that a scan can have.
#pragma once

#include <cstdint>

enum scan_data_type : std::uint8_t {
    SCAN_DATA_NULL_TYPE = 0,
    SCAN_DATA_TYPE_XRGB = 1,    // 32 bits a pixel
    SCAN_DATA_TYPE_PLANAR = 2,  // three planes: each buffer has the type of its colour
    SCAN_DATA_TYPE_RED = 3,
    SCAN_DATA_TYPE_GREEN = 4,
    SCAN_DATA_TYPE_BLUE = 5,
    SCAN_DATA_TYPE_MONO = 6,
    SCAN_DATA_TYPE_HP1BPP = 7,  // halftoned, in 1, 2 or 4 bits a pixel
    SCAN_DATA_TYPE_HP2BPP = 8,
    SCAN_DATA_TYPE_HP4BPP = 9,
    SCAN_DATA_TYPE_RGBX = 11,
    SCAN_DATA_TYPE_RGB = 14,  // 24 bits a pixel
};

// "(unknown)" for a number without a name.
const char *scan_data_type_name(std::uint32_t type);
