// color_reg_enhance_config.h: settings of the colour registration enhancement, which lets
// neighbouring colours overlap (trapping), so that no white shows between them.
//
// Fields that are named after bits go there as they are.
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
    std::uint8_t trap_b2;  // also two pixels away
    std::uint8_t trap_b1;
    std::uint8_t trap_b0;  // only under black

    std::uint8_t trap_threshold[4];  // cyan, magenta, yellow, black: up to there, colours are equal
    std::uint8_t trap_intensity_pct;
    std::uint8_t trap_intensity_threshold;
    std::uint8_t trap_black_line_threshold;  // from there on, it is black
    std::uint8_t adjacent_black_pixels;
};

extern color_reg_enhance_cfg_t color_reg_enhance_trapping;

// Registers the command "trap" at the first call.
void color_reg_enhance_cfg_init();
