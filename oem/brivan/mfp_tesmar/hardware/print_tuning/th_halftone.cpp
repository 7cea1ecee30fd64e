// th_halftone.cpp: the threshold halftone's settings.
#include <algorithm>

#include "common/devices/devices_log.h"
#include "oem/brivan/mfp_tesmar/hardware/print_tuning/th_halftone_tables.h"

namespace {

constexpr unsigned color_types = 4;
constexpr unsigned alternative_tables = 2;

// Two cells of different size, so that their patterns don't show.
constexpr th_halftone_cfg_t two_cells(th_halftone_t halftone, std::uint16_t first_ttr_lo)
{
    return {
        .tcr_b16 = 1,
        .tcr_b0 = 1,
        .tmcr_a = {3, 4},
        .tmcr_b = {6, 8},
        .tmcr_c = {3, 4},
        .tssr_a = {63, 63},
        .tssr_b = {63, 63},
        .ttr_hi = {0xFF00, 0xFF00},
        .ttr_lo = {first_ttr_lo, 0x0100},
        .tcr_b5_6 = 1,
        .tcr_b7_9 = 1,
        .tcr_b1_2 = 1,
        .ucell_lut = {th_cell_3x6.entries, th_cell_4x8.entries},
        .stoc_lut = th_even_thresholds.entries,
        .in_lut = {th_in_luts[halftone].entries, th_no_tone.entries},
        .alt_lut = th_two_bit_output.entries,
    };
}

// `cell` has 8 rows and so many columns. The block wants two cells: the second is always the same.
// With `mix` the alternate halftone is mixed in, but its table is then all zeros.
constexpr th_halftone_cfg_t one_cell(const th_cell &cell, std::uint8_t columns,
                                     const th_in_lut &tones, bool mix)
{
    return {
        .tcr_b16 = 1,
        .tcr_b18 = mix,
        .tmcr_a = {8, 8},
        .tmcr_b = {columns, 8},
        .tssr_a = {63, 63},
        .tssr_b = {63, 63},
        .ttr_hi = {0xFFFF, 0xFFFF},
        .ttr_lo = {0, 0},
        .tcr_b5_6 = 1,
        .tcr_b1_2 = 1,
        .tcr_b12_14 = 1,
        .ucell_lut = {cell.entries, th_cell_8x8.entries},
        .stoc_lut = th_even_thresholds.entries,
        .in_lut = {tones.entries, th_default_in_lut.entries},
        .alt_lut = mix ? nullptr : th_two_bit_output.entries,
    };
}

}  // namespace

constinit th_halftone_cfg_t th_halftone_cfgs[th_halftones] = {
    two_cells(th_cyan, 0x0100),
    two_cells(th_magenta, 0x0200),
    two_cells(th_yellow, 0x0100),
    two_cells(th_black, 0x0100),
    two_cells(th_mono_400_dpi, 0x0100),
    one_cell(th_cell_8x16, 16, th_in_luts[th_mono_600_dpi], true),
};

constexpr th_halftone_cfg_t th_halftone_small_cell_cfg =
    one_cell(th_cell_8x8, 8, th_default_in_lut, false);

th_in_lut th_in_luts[th_halftones];

void th_halftone_restore_inluts()
{
    std::ranges::fill(th_in_luts, th_default_in_lut);
}

void th_halftone_set_cal_inlut(unsigned color_type, unsigned slot, const std::uint16_t *lut)
{
    LOG_LINE(devices_log_id, LOG_INFO, "%s COLOR %d inlut 0x%x\n", __func__, color_type, lut);
    if (color_type < color_types && slot < alternative_tables)
        th_halftone_cfgs[color_type].in_lut_alt[slot] = lut;
}
