// icefile.h: which rows a scan wants of the picture that takes the place of what the sensor sees.
// See SCAN_CONFIG_ICEFILE. The scan says it, in scanlib_sources.cpp, to common/scan/test_input,
// which brings the picture.
#pragma once

#include <cstdint>

struct icefile_image_info {
    std::uint32_t total_rows;
    std::uint32_t pixels_per_row;
    std::uint32_t rows_per_buffer;  // 0: as many as suit the source
};

void icefile_set_image_info(const icefile_image_info &info);
icefile_image_info icefile_get_image_info();
// Whether a scan runs that takes such a picture.
bool icefile_is_awaited();
