// copy_scales.h: the scales that turn one paper into another, as users choose them.
#pragma once

#include "common/copy/settings/copy_conf.h"

struct copy_scale {
    copy_resize_t code;
    std::uint32_t percentage;  // a little less than the true one, so that the edges aren't lost
    std::uint32_t shown;       // to users
    media_size_t original;
    media_size_t paper;
};

constexpr copy_scale copy_scales[] = {
    {copy_a4_to_letter, 93, 94, media_a4, media_letter},
    {copy_letter_to_a4, 97, 97, media_letter, media_a4},
    {copy_legal_to_letter, 78, 78, media_legal, media_letter},
    {copy_legal_to_a4, 83, 83, media_legal, media_a4},
    {copy_a5_to_a4, 140, 141, media_a5, media_a4},
    {copy_a5_to_b5, 120, 122, media_a5, media_jis_b5},
    {copy_b5_to_a4, 115, 115, media_jis_b5, media_a4},
    {copy_a4_to_b5, 86, 86, media_a4, media_jis_b5},
    {copy_b5_to_a5, 81, 81, media_jis_b5, media_a5},
    {copy_a4_to_a5, 70, 70, media_a4, media_a5},
};

// Null for a code of copy_resize_t that stands for anything else.
constexpr const copy_scale *copy_scale_find(std::uint8_t code)
{
    for (const copy_scale &scale : copy_scales) {
        if (scale.code == code)
            return &scale;
    }
    return nullptr;
}
