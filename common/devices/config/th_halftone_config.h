// th_halftone_config.h: settings of the threshold halftone, which turns pixels into dots by
// comparing them with the thresholds of two unit cells. The block's driver reads them when it sets
// up a page.
//
// Fields without a comment go as they are into the register (`talr`) or the bits (`tcr_b5_6`) that
// they are named after. What they do isn't known.
#pragma once

#include <cstdint>

constexpr unsigned th_levels = 256;             // of a pixel
constexpr unsigned th_cell_words = 256;         // room for a unit cell, one word a threshold
constexpr unsigned th_alternate_entries = 256;  // of the alternate halftone's table
constexpr unsigned th_stochastic_words = 4096;

struct th_halftone_cfg_t {
    std::uint8_t bypass;  // 1: pixels pass unchanged
    std::uint8_t tcr_b16;
    std::uint8_t tcr_b10;
    std::uint8_t tcr_b0;  // the alternate halftone is added only where the halftone is low
    std::uint8_t tcr_b17;
    std::uint8_t tcr_b18;  // mixes the alternate halftone with the unit cells
    std::uint8_t tcr_b19;

    // Fields with two values: one for each unit cell.
    std::uint8_t tmcr_a[2];  // rows
    std::uint8_t tmcr_b[2];  // columns
    std::uint8_t tmcr_c[2];  // how far the next row of cells is shifted
    std::uint8_t tcsr_a[2];
    std::uint8_t tcsr_b[2];
    std::uint8_t tssr_a[2];
    std::uint8_t tssr_b[2];
    std::uint16_t ttr_hi[2];  // pixels above are black
    std::uint16_t ttr_lo[2];  // pixels below are white

    std::uint8_t tcr_b5_6;
    std::uint8_t tcr_b7_9;
    std::uint8_t tcr_b3_4;
    std::uint8_t tcr_b1_2;
    std::uint8_t tcr_b12_14;
    std::uint8_t tter_hi;  // the alternate halftone's edge factor, up to 15
    std::uint8_t tter_lo;  // and its pulse width, up to 15
    std::uint16_t talr;

    const std::uint32_t *ucell_lut[2];   // th_cell_words each
    const std::uint32_t *stoc_lut;       // th_stochastic_words
    const std::uint16_t *in_lut[2];      // th_levels each: a pixel's tone
    const std::uint16_t *in_lut_alt[2];  // in place of those, when set
    const std::uint8_t *alt_lut;         // th_alternate_entries
};

enum th_halftone_t : unsigned {
    th_cyan,
    th_magenta,
    th_yellow,
    th_black,
    th_mono_400_dpi,
    th_mono_600_dpi,
    th_halftones,
};
extern th_halftone_cfg_t th_halftone_cfgs[th_halftones];
// With half the cell of th_mono_600_dpi. It can't be tuned.
extern const th_halftone_cfg_t th_halftone_small_cell_cfg;

// Registers the command "thcfg" at the first call, fills the tables, and has the command tune the
// settings for black at 600 dpi.
void th_halftone_cfg_init();

// Forgets what was tuned in the input tables.
void th_halftone_restore_inluts();

// Sets alternative input table 0 or 1 (`slot`) of th_cyan, th_magenta, th_yellow or th_black.
void th_halftone_set_cal_inlut(unsigned color_type, unsigned slot, const std::uint16_t *lut);
