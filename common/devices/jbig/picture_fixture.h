// picture_fixture.h: the picture that the test and the benchmark of the JBIG driver encode.
#pragma once

#include <random>
#include <string>

#include "common/devices/jbig/jbig.h"

// Gives packed rows, in groups of 50: three of noise, then a screen with a period that invites
// template moves, and ten blank ones.
inline std::string make_picture(std::uint32_t width, std::uint32_t height)
{
    std::minstd_rand random{width};
    const std::uint32_t row_bytes = jbig_row_bytes(width);
    std::string rows(row_bytes * height, 0);
    for (std::uint32_t y = 0; y < height; ++y) {
        const bool is_noise = y % 50 < 3, is_blank = y % 50 >= 40;
        for (std::uint32_t x = 0; x < width && !is_blank; ++x) {
            if (is_noise ? random() % 3 == 0 : (x + y * y) % 7 < 2)
                rows[y * row_bytes + x / 8] |= static_cast<char>(0x80 >> x % 8);
        }
    }
    return rows;
}
