// nup_layout.h: where images lie on a sheet that holds several. All lengths are dots of 600 dpi.
#pragma once

#include <cstdint>

#include "common/pages/job/print_records.h"

struct nup_pos_t {
    std::int32_t x = 0;  // of the image's upper left corner, after the turn
    std::int32_t y = 0;
    std::uint8_t quarters = 0;  // by which the image is turned clockwise
};

// `cell` counts from 1. The page says how many cells there are, and in which order they are filled.
// For other numbers than 2, 4, 9 and 16, all lie in the sheet's upper left corner.
nup_pos_t calc_nup_image_position(const PAGE_DATA &page, std::uint32_t cell);

// The sides of an ID card; `side` is 1 or 2. A card that was found and straightened has another
// place than the whole scanned area. `all_found` says whether it was found on all sides up to this
// one.
nup_pos_t calc_id_card_position(const PAGE_DATA &page, std::uint32_t side, bool all_found);

// The same for cards that come from the ID-card correction generator.
nup_pos_t calc_id_up_position(const PAGE_DATA &page, std::uint32_t side, bool all_found);
