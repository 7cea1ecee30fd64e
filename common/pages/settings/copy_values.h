// copy_values.h: values of the copier's settings. The copier stores them, and a report prints them.
// Those of quality and poster are in copied_page.h.
#pragma once

#include <cstdint>

// How much of a sheet an image covers, as users choose it. copy_scales.h has what 2 to 11 mean.
enum copy_resize_t : std::uint8_t {
    copy_resize_none = 0,
    copy_full_page = 1,
    copy_a4_to_letter = 2,
    copy_letter_to_a4 = 3,
    copy_legal_to_letter = 4,
    copy_legal_to_a4 = 5,
    copy_a5_to_a4 = 6,
    copy_a5_to_b5 = 7,
    copy_b5_to_a4 = 8,
    copy_a4_to_b5 = 9,
    copy_b5_to_a5 = 10,
    copy_a4_to_a5 = 11,
    copy_seventy_percent = 12,
    copy_resize_2up = 13,
    copy_resize_4up = 14,
    copy_resize_4up_portrait = 15,
    copy_resize_clone_2x2 = 16,
    copy_resize_clone_3x3 = 17,
    copy_resize_clone_4x4 = 18,
    // 19 to 21 are those of copy_poster_t.
    copy_resize_custom = 22,  // by CopyConf::resize_percentage
    copy_resize_region = 23,  // 100%; the debug command "copy region" sets it
};

// Brightness goes from 0 (light) to 4 (dark). 5 is automatic and counts as 2; 6 and more are as
// dark as 4.
constexpr std::uint32_t copy_brightness_darkest = 4;
constexpr std::uint8_t copy_brightness_auto = 5;
