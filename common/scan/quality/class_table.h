// class_table.h: what the quality classes differ in. classes.cpp makes a scanvar of a row.
#pragma once

#include <cstdint>

#include "common/scan/enhancement/pie_color.h"
#include "common/scan/quality/classes.h"
#include "common/scan/quality/curves.h"
#include "common/scan/settings/scanvar.h"

// The filter's coefficients are the upper left corner of a symmetric kernel of 5 x 5, with the
// middle as the last. Greys keep their level when the kernel's sum is 1, after the shift and times
// scale_factor / 2048.
struct quality_kernel {
    scan_matrix coefficients{};
    std::int32_t shift = 0, scale_factor = 0;
};

// PIE's colour shift: see piecs_settings in pie_color.h.
struct quality_color_shift {
    bool enable;
    scan_triple<std::uint32_t> mmode, mult;
};

struct quality_class {
    // Which stages of the colour conversion work.
    enum conversion : std::uint8_t {
        no_conversion,  // it is switched off
        curves_only,    // the curves and the RGB matrix
        all_bypassed,   // it is switched on, and changes nothing
        all_stages,     // the curves, the RGB matrix, and the ways to YCC and back
    };
    enum curve_source : std::uint8_t {
        no_curve,
        computed,           // one for all colours, from gamma and clip levels
        one_curve,          // for all colours, from curves.h
        three_curves,       // from there too
        calibrated_curves,  // the same, once the service technician's file has been read
    };
    enum tone_table : std::uint8_t { no_tones, mono_tones, color_tones, fax_tones };
    // Only kernel_filter uses the class's kernels.
    enum filter_mode : std::uint8_t { no_filter, plain_filter, kernel_filter };
    enum filter_radius : std::uint8_t { radius_1_0, radius_1_5, radius_2_0 };
    // Which tables are built again when a user changes a setting.
    enum hook_set : std::uint8_t { no_hooks, mono_hooks, color_hooks, fax_hooks, draft_hooks };

    // 16384 is 1.
    static constexpr scan_matrix unit_matrix{16384, 0, 0, 0, 16384, 0, 0, 0, 16384};
    // BT.601 in 12-bit fixed point. Negative coefficients are 14-bit two's complement.
    static constexpr scan_matrix rgb_to_ycc{1225, 2404, 467,   15693, 15027,
                                            2048, 2048, 14669, 16051};
    static constexpr scan_matrix ycc_to_rgb{4096, 0, 5743, 4096, 14975, 13459, 4096, 7258, 0};
    static constexpr quality_color_shift usual_shift{
        false, {piecs_next_row, piecs_no_row, piecs_previous_row}, {11, 0, 11}};

    scan_quality quality;
    scan_class id;
    scan_cmode cmode;
    bool is_black_and_white = false;  // by a threshold

    conversion stages = curves_only;
    scan_matrix rgb_matrix = unit_matrix;
    scan_matrix ycc_matrix = rgb_to_ycc;

    curve_source curves = one_curve;
    quality_curve_number curve = curve_factory_test;
    // Whether the clip levels are checked before a scan. They are used in any case.
    bool clips_valid = true;
    std::uint16_t white = 255, black = 0;  // the clip levels
    int gamma = 0;                         // in tenths

    tone_table tones = no_tones;
    bool tones_enabled = true;
    fax_quality fax_tones_of = fax_quality::normal;
    int contrast = 100, brightness = 100;  // in percent, like the sharpness
    bool pic_tones = true;                 // the PIC's tone table, from gamma and clip levels

    quality_color_shift shift = usual_shift;
    filter_mode filter_use = no_filter;
    filter_radius y_radius = radius_1_0;
    quality_kernel y{}, chroma{};
    int sharpness = 50;

    bool light_copy = false;  // has calibration targets of its own
    hook_set hooks = mono_hooks;
};

const quality_class &quality_get_class(scan_quality quality);
