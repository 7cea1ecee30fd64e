// color_reg_enhance_config.h: settings of the colour registration enhancement, which lets
// neighbouring colours overlap (trapping), so that no white shows between them.
//
// Fields that are named after bits (`trap_b8_9`) go there as they are, in the control register of
// their part. What those without a comment do isn't known.
#pragma once

#include <cstdint>

struct color_reg_enhance_cfg_t {
    std::uint8_t cre_b31;  // bypasses the block
    std::uint8_t ctl_b3;
    std::uint8_t ctl_b2;
    std::uint8_t ctl_b1;
    std::uint8_t ctl_b0;

    std::uint8_t trap_b31;  // enables trapping
    std::uint8_t trap_b8_9;
    std::uint8_t trap_b6;
    std::uint8_t trap_b5;
    std::uint8_t trap_b4;
    std::uint8_t trap_b3;
    std::uint8_t trap_b2;  // traps colours that are two pixels away, too
    std::uint8_t trap_b1;
    std::uint8_t trap_b0;  // traps black only

    // For cyan, magenta, yellow and black: values that differ by no more count as the same colour.
    std::uint8_t trap_threshold[4];
    std::uint8_t trap_intensity_pct;
    std::uint8_t trap_intensity_threshold;
    std::uint8_t trap_black_line_threshold;  // the least value that counts as black
    std::uint8_t adjacent_black_pixels;
    std::uint16_t trap_max;
    // For each colour. Cyan and magenta use 16 entries, yellow 8.
    std::uint8_t intensity[4][32];
    std::uint8_t fade[4][32];

    std::uint8_t sharp_b31, sharp_b8_9;
    std::uint8_t sharp_scale[4], sharp_offset[4];

    std::uint8_t edge_b31;
    std::uint16_t edge_threshold[4];
    std::uint8_t edge_scale[4];
    std::uint16_t edge_offset[4];

    std::uint8_t coring_b31, coring_b8_9, coring_b1, coring_b0;
    std::uint8_t coring_threshold[4];
    std::uint16_t coring_threshold_cmyk;
    std::uint8_t coring_scale[4];

    std::uint8_t pile_b31, pile_b8_9, pile_b1, pile_b0;
    std::uint16_t pile_edge_threshold;
    std::uint8_t pile_threshold[4], pile_lead_scale[4], pile_trail_scale[4];
};

// What the command "trap" tunes.
extern color_reg_enhance_cfg_t color_reg_enhance_trapping;

// Registers the command "trap" at the first call.
void color_reg_enhance_cfg_init();
