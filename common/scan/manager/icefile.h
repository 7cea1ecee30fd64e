// icefile.h: what size a scan wants of a picture that takes the place of what the sensor sees.
//
// With SCAN_CONFIG_ICEFILE, scanlib_sources.cpp runs such a scan. It sets the size here, and
// common/scan/test_input brings the picture.
#pragma once

#include <cstdint>

struct icefile_image_info {
    std::uint32_t total_rows;
    std::uint32_t pixels_per_row;
    std::uint32_t rows_per_buffer;  // only logged
};

void icefile_set_image_info(const icefile_image_info &info);
icefile_image_info icefile_get_image_info();
// Whether a scan runs that takes such a picture.
bool icefile_is_awaited();
