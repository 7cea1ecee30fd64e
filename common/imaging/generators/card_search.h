// card_search.h: finds the one ID card on a scanned page, cuts it out, straightens it, and turns it
// upright as far as its look tells.
//
// Pages and cards have a byte for each pixel; 0 is white. The search goes through these steps:
//
//     the dark region must have the size and the ink of one card
//     the straight line through most points of the card's upper edge gives its angle
//     the region is turned by that angle, then by a quarter if the card stands and should lie, or
//     the other way round
//     the card is cropped, and turned by a half when its look says that it is upside down
#pragma once

#include "common/imaging/generators/dots_buffers.h"

struct pixel_window {
    std::uint32_t top, bottom, left, right;  // inclusive
};

// Where the dark number on a card's front is, when the card is upright and when it is upside down.
struct card_marks {
    pixel_window upright, upside_down;
};

struct card_rules {
    // The region: rows and columns with ink, and a margin around them.
    std::uint32_t step;               // only each so many rows and columns are looked at
    std::uint8_t ink;                 // the least value of a dark pixel
    std::uint32_t least_ink_in_line;  // dark pixels in a row or column that counts
    std::uint32_t margin_rows, margin_columns;
    std::uint32_t largest_region;       // in pixels
    std::uint32_t least_ink, most_ink;  // dark pixels in the region

    // A card stands if it has more rows than columns, by more than this part of its rows.
    double portrait_excess;

    // The crop: rows and columns of the straightened image with ink, all of which are looked at,
    // and a margin around them. Then both sides are lengthened to a multiple of crop_step.
    std::uint32_t least_ink_in_crop_line, crop_margin_rows, crop_margin_columns, crop_step;

    // The front has a photograph: a large area without white.
    std::uint32_t photo_ink;     // the least sum of 3 by 3 pixels in it
    std::uint32_t photo_blocks;  // how many squares of 36 by 36 pixels must fit, overlapping
    card_marks marks, a5_marks;  // of a card that lies, and of one that stands
};

// For pages that came with 8 bits a pixel, and for those that came with 2 and were expanded.
extern const card_rules card_rules_for_8_bits, card_rules_for_2_bits;

struct found_card {
    owned_dots image;
    bool shows_front = false;
};

// Returns false when there is no card, or no memory to look for it. Cards lie on their long side;
// in copy_id_mode_a5 they stand.
bool find_card(const dots &page, const card_rules &rules, copy_id_mode_t mode, found_card &card);

// The part of the page that has its ink in the middle, and at most that size. It lies in the page's
// memory. A blank page's part is its upper left one.
dots find_inked_part(const dots &page, std::uint32_t most_width, std::uint32_t most_rows);
