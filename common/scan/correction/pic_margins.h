// pic_margins.h: the stages of PIC that change a row's width: the margins cut it to the scan's
// area, and the chip gaps fill in pixels between the sensor's chips.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/support/scan_errors.h"

void pic_marg_reset();
void pic_marg_set_bypass(bool on);
bool pic_marg_get_bypass();
// The first and the last pixel that stay, counted from 0. The last is 4 or more.
void pic_marg_set_left(std::uint32_t left);
void pic_marg_set_right(std::uint32_t right);
std::uint32_t pic_marg_get_left();
std::uint32_t pic_marg_get_right();
void pic_marg_dump();

enum pic_marg_fit : int { pic_marg_fit_down = 1, pic_marg_fit_up = 2 };
// Moves the right margin so that a row fills whole units of 32 bytes: `fit` says whether rows
// shrink, perhaps to nothing, or grow. Unlike above, `right` is the first pixel behind the row.
// SCANERR_INVALID_PARAM: a row has less than five pixels.
SCANERR pic_marg_calc_fit(std::uint32_t left, std::uint32_t &right, std::uint32_t bits_per_pixel,
                          pic_marg_fit fit);

// --- chip gaps. No resolution of this product has an entry, so the stage stays in bypass.

// Where a sensor has its gaps, in pixels of a line.
struct pic_chipgap_entry {
    std::uint32_t first_gap_offset;
    std::uint32_t gap_to_gap_width;
    std::uint8_t gap_list[16];  // pixels to insert, up to 15 each
    std::int32_t num_gap_list;  // gaps in the list
};

void pic_chipgap_reset();
// Always returns SCANERR_NO_ENTRY, with an empty entry.
SCANERR pic_chipgap_get_entry(std::uint32_t dpi, pic_chipgap_entry &entry);
void pic_chipgap_set_bypass(bool on);
void pic_chipgap_set_location(std::uint32_t first_gap_offset, std::uint32_t gap_to_gap_width);
// The first four gaps may not all be 0.
void pic_chipgap_set_gaps(std::span<const std::uint8_t> gap_list);
// The pixels that a row gains.
std::uint32_t pic_chipgap_sum_gaps(std::span<const std::uint8_t> gap_list);
void pic_chipgap_dump();
