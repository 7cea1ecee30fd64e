// jpeg_page_info.h: what the header of a scanned page says (jpeg_page_file.h writes such files).
#pragma once

#include <cstdint>

struct jpeg_page_info {
    std::uint32_t width, height;  // in pixels
    std::uint32_t dpi;
    std::uint32_t components;  // 1: grey, 3: colour
    std::uint32_t length;      // of the file, in bytes

    bool is_grey() const { return components == 1; }
};

// Returns 0, or -1 when that is no readable baseline JPEG file with a resolution.
int GetJpegParam(const char *path, jpeg_page_info &info);
