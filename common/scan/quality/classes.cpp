#include "common/scan/quality/classes.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/quality/curves.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/tables.h"
#include "common/scan/support/scanlog.h"

namespace {

// --- what the rows of the table are made of

constexpr scan_matrix unit_matrix{16384, 0, 0, 0, 16384, 0, 0, 0, 16384};
constexpr scan_matrix blue_first_matrix{0, 0, 16384, 0, 16384, 0, 16384, 0, 0};
// BT.601 in 12-bit fixed point. Negative coefficients are 14-bit two's complement.
constexpr scan_matrix rgb_to_ycc{1225, 2404, 467, 15693, 15027, 2048, 2048, 14669, 16051};
constexpr scan_matrix rgb_to_y{1425, 2404, 662, 0, 0, 0, 0, 0, 0};
constexpr scan_matrix ycc_to_rgb{4096, 0, 5743, 4096, 14975, 13459, 4096, 7258, 0};

// The filter's coefficients are one corner of a kernel of 5 x 5, in 9 bits each. The sums of A to E
// and Z are 1, with the shift and the scale factor that belong to them.
struct kernel {
    scan_matrix coefficients{};
    std::int32_t shift = 0, scale_factor = 0;
};
constexpr scan_matrix set_a{4566, 12764, 5644, 8668, 64, 64, 4620, 64, 64};
constexpr scan_matrix set_b{12723, 8634, 4627, 20922, 102, 102, 8211, 102, 104};
constexpr scan_matrix set_c{4558, 12756, 6158, 8660, 65, 66, 4622, 66, 68};
constexpr scan_matrix set_d{8660, 12760, 6164, 8664, 64, 64, 9748, 64, 64};
constexpr scan_matrix set_e{4564, 12760, 7692, 8664, 64, 64, 4620, 64, 64};
constexpr scan_matrix set_f{-4, -4, -4, -4, 8, 8, -4, 8, 16};
constexpr kernel kernel_a{set_a, 8, 3121};
constexpr kernel kernel_b{set_b, 7, 2060};
constexpr kernel kernel_c{set_c, 7, 2730};
constexpr kernel kernel_d{set_d, 8, 3350};
constexpr kernel kernel_e{set_e, 7, 2350};
constexpr kernel kernel_z{{0, 0, 0, 0, 0, 0, 0, 0, 64}, 6, 2048};
constexpr kernel fax_chroma{{}, 9, 2621};
constexpr kernel fax_kernel(std::int32_t scale_factor)
{
    return {set_f, 7, scale_factor};
}

struct color_shift {
    bool enable;
    scan_triple<std::uint32_t> mmode, mult;
};
constexpr color_shift shift_s0{false, {0, 0, 0}, {0, 0, 0}};
constexpr color_shift shift_s1{false, {0, 2, 1}, {11, 0, 11}};
constexpr color_shift shift_on{true, {0, 0, 0}, {0, 0, 0}};

enum conversion : std::uint8_t { no_conversion, curves_only, all_bypassed, all_stages };
enum tone_table : std::uint8_t { no_tones, mono_tones, color_tones, fax_tones };
enum filter_mode : std::uint8_t { no_filter, plain_filter, filter };

// The curves are computed from the settings, or one for all colours or three from the bank. The
// next number is that of the curve.
enum curve_source : std::uint8_t { no_curve, computed, one_curve, three_curves, calibrated_curves };

// --- hooks: what is built again when a user changes a setting

void rebuild_curves(scanvar &sv)
{
    if (sv.csc_enable)
        scanvar_build_color_curves(sv);
}

void rebuild_curves_and_pic_tones(scanvar &sv)
{
    rebuild_curves(sv);
    scanvar_build_pic_tone(sv);
}

void rebuild_mono_tones(scanvar &sv)
{
    quality_build_mono_tones(sv);
    scanvar_build_pic_tone(sv);
}

void rebuild_fax_tones(scanvar &sv)
{
    quality_copy_tones(sv, quality_fax_tones(0));
    scanvar_build_pic_tone(sv);
}

struct hook_set {
    void (*gamma)(scanvar &);
    void (*contrast)(scanvar &);
    void (*brightness)(scanvar &);
};
constexpr hook_set no_hooks{};
constexpr hook_set mono_hooks{rebuild_curves, rebuild_mono_tones, rebuild_mono_tones};
constexpr hook_set color_hooks{rebuild_curves_and_pic_tones, quality_build_color_tones,
                               quality_build_color_tones};
constexpr hook_set fax_hooks{rebuild_curves, rebuild_fax_tones, rebuild_fax_tones};
// Without a curve, the gamma acts in the PIC.
constexpr hook_set draft_hooks{rebuild_curves_and_pic_tones, rebuild_mono_tones,
                               rebuild_mono_tones};

// --- the classes

struct quality_class {
    scan_quality quality;
    scan_class id;
    scan_cmode cmode;

    conversion stages = curves_only;
    scan_matrix rgb_matrix = unit_matrix;
    scan_matrix ycc_matrix = rgb_to_ycc;

    curve_source curves = one_curve;
    int curve = 0;
    bool clips_valid = true;
    std::uint16_t white = 255, black = 0;
    int gamma = 0;

    tone_table tones = no_tones;
    bool tones_enabled = true;
    int fax_tones_number = 0;
    int contrast = 100, brightness = 100;
    bool pic_tones = true;

    color_shift shift = shift_s1;
    filter_mode filter_use = no_filter;
    std::int32_t y_radius = 0;
    kernel y{}, chroma{};
    int sharpness = 50;

    bool light_copy = false;
    hook_set hooks = mono_hooks;
};

using enum scan_quality;
constexpr scan_cmode grey = SCAN_CMODE_MONO;
constexpr scan_cmode colored = SCAN_CMODE_COLOR;

// A class that differs from another in a few settings.
constexpr quality_class variant(quality_class base, scan_quality quality, auto change)
{
    base.quality = quality;
    change(base);
    return base;
}

constexpr quality_class mixed_copy{.quality = mono_copy_mixed,
                                   .id = SCAN_CLASS_MONO_COPY_MIXED,
                                   .cmode = grey,
                                   .curve = quality_mono_curve(3),
                                   .white = 235,
                                   .black = 20,
                                   .gamma = 22,
                                   .filter_use = filter,
                                   .y = kernel_d,
                                   .chroma = {{}, kernel_d.shift, kernel_d.scale_factor}};
constexpr quality_class sharp_mixed_copy =
    variant(mixed_copy, mono_copy_mixed_sharp, [](quality_class &c) {
        c.curve = quality_mono_curve(4);
        c.white = 255;
        c.black = 3;
        c.gamma = 20;
        c.y = c.chroma = kernel_e;
    });

constexpr quality_class extra_copy{.quality = extra_copy_a,
                                   .id = SCAN_CLASS_COPY_EXTRA,
                                   .cmode = grey,
                                   .curve = quality_mono_curve(6),
                                   .clips_valid = false,
                                   .white = 235,
                                   .black = 30,
                                   .gamma = 22,
                                   .tones = mono_tones,
                                   .filter_use = plain_filter,
                                   .sharpness = 400};

constexpr quality_class mono_host{.quality = mono_scan_host,
                                  .id = SCAN_CLASS_MONO_SCAN_HOST,
                                  .cmode = grey,
                                  .curve = 15,
                                  .gamma = 12,
                                  .shift = shift_s0,
                                  .filter_use = filter,
                                  .y = kernel_a,
                                  .chroma = kernel_a};
constexpr quality_class mono_true = variant(mono_host, mono_scan_true, [](quality_class &c) {
    c.curve = 16;
    c.gamma = 20;
    c.tones = mono_tones;
    c.sharpness = 80;
});

constexpr quality_class text_scan{.quality = mono_text,
                                  .id = SCAN_CLASS_MONO_SCAN_HOST,
                                  .cmode = grey,
                                  .curves = computed,
                                  .white = 73,
                                  .black = 72,
                                  .gamma = 10,
                                  .tones = mono_tones,
                                  .brightness = 25,
                                  .shift = shift_s0,
                                  .filter_use = plain_filter,
                                  .sharpness = 110};
constexpr quality_class threshold = variant(text_scan, mono_threshold, [](quality_class &c) {
    c.curves = one_curve;
    c.curve = 15;
    c.gamma = 14;
    c.brightness = 100;
    c.shift = shift_s1;
    c.filter_use = no_filter;
    c.sharpness = 80;
});

constexpr quality_class fax{.quality = fax_normal,
                            .id = SCAN_CLASS_MONO_SCAN_HOST,
                            .cmode = grey,
                            .curve = 23,
                            .clips_valid = false,
                            .white = 190,
                            .black = 50,
                            .gamma = 12,
                            .tones = fax_tones,
                            .shift = shift_s0,
                            .filter_use = filter,
                            .y_radius = 2,
                            .y = fax_kernel(3197),
                            .chroma = fax_chroma,
                            .sharpness = 180,
                            .hooks = fax_hooks};

constexpr quality_class color_to_host{.quality = color_host,
                                      .id = SCAN_CLASS_COLOR_SCAN_HOST,
                                      .cmode = colored,
                                      .stages = all_stages,
                                      .curves = calibrated_curves,
                                      .curve = 3,
                                      .gamma = 18,
                                      .shift = shift_on,
                                      .filter_use = filter,
                                      .y = kernel_a,
                                      .chroma = kernel_z,
                                      .hooks = color_hooks};
constexpr quality_class calibrated_color =
    variant(color_to_host, color_calibrated, [](quality_class &c) { c.tones = color_tones; });
constexpr quality_class color_true =
    variant(calibrated_color, color_scan_true, [](quality_class &c) {
        c.curves = three_curves;
        c.curve = 18;
        c.gamma = 20;
    });

constexpr void with_blue_first(quality_class &c)
{
    c.rgb_matrix = blue_first_matrix;
}
constexpr quality_class calibrated_blue_first =
    variant(calibrated_color, color_calibrated_blue_first, with_blue_first);
constexpr void with_gamma_15(quality_class &c)
{
    c.gamma = 15;
}
constexpr void with_sharpness_110(quality_class &c)
{
    c.sharpness = 110;
}

// Only its id and colour mode: no enhancement at all.
constexpr quality_class bare_copy(scan_quality quality, scan_class id)
{
    return {.quality = quality,
            .id = id,
            .cmode = colored,
            .stages = no_conversion,
            .curves = no_curve,
            .pic_tones = false,
            .shift = shift_s0,
            .hooks = no_hooks};
}

constexpr quality_class draft_copy{.quality = mono_copy_draft,
                                   .id = SCAN_CLASS_MONO_COPY_DRAFT,
                                   .cmode = grey,
                                   .stages = no_conversion,
                                   .curves = no_curve,
                                   .gamma = 10,
                                   .shift = shift_s0,
                                   .light_copy = true,
                                   .hooks = draft_hooks};

constexpr quality_class classes[] = {
    draft_copy,
    {.quality = mono_copy_text,
     .id = SCAN_CLASS_MONO_COPY_TEXT,
     .cmode = grey,
     .curve = quality_mono_curve(1),
     .white = 225,
     .black = 70,
     .gamma = 20,
     .tones = mono_tones,
     .filter_use = plain_filter,
     .sharpness = 400},
    {.quality = mono_copy_picture,
     .id = SCAN_CLASS_MONO_COPY_PICTURE,
     .cmode = grey,
     .curve = quality_mono_curve(2),
     .white = 240,
     .black = 5,
     .gamma = 26,
     .filter_use = filter,
     .y = kernel_a,
     .chroma = kernel_a,
     .hooks = color_hooks},
    variant(draft_copy, mono_copy_film, [](quality_class &c) { c.id = SCAN_CLASS_MONO_COPY_FILM; }),
    mixed_copy,
    sharp_mixed_copy,
    variant(sharp_mixed_copy, mono_copy_mixed_light, [](quality_class &c) { c.gamma = 18; }),
    extra_copy,
    variant(extra_copy, extra_copy_b, [](quality_class &c) { c.curve = quality_mono_curve(5); }),
    {.quality = extra_copy_color,
     .id = SCAN_CLASS_COPY_EXTRA,
     .cmode = colored,
     .rgb_matrix = blue_first_matrix,
     .curves = three_curves,
     .curve = 12,
     .white = 250,
     .gamma = 15,
     .tones = color_tones,
     .tones_enabled = false,
     .filter_use = filter,
     .y = kernel_b,
     .chroma = kernel_b,
     .hooks = color_hooks},

    bare_copy(color_copy_draft, SCAN_CLASS_COLOR_COPY_DRAFT),
    {.quality = color_copy_text,
     .id = SCAN_CLASS_COLOR_COPY_TEXT,
     .cmode = colored,
     .curves = computed,
     .gamma = 24,
     .tones = color_tones,
     .pic_tones = false,
     .shift = shift_s0,
     .hooks = no_hooks},
    bare_copy(color_copy_picture, SCAN_CLASS_COLOR_COPY_PICTURE),
    bare_copy(color_copy_film, SCAN_CLASS_COLOR_COPY_FILM),
    bare_copy(color_copy_mixed, SCAN_CLASS_COLOR_COPY_MIXED),

    mono_host,
    variant(mono_host, mono_scan_host_14,
            [](quality_class &c) {
                c.gamma = 14;
                c.curve = 21;
            }),
    variant(mono_host, mono_scan_host_15,
            [](quality_class &c) {
                c.gamma = 15;
                c.tones = mono_tones;
            }),
    variant(mono_host, mono_scan_host_16,
            [](quality_class &c) {
                c.gamma = 16;
                c.tones = mono_tones;
            }),
    mono_true,
    variant(mono_true, mono_scan_true_2, [](quality_class &c) { c.curve = 17; }),
    text_scan,
    threshold,
    variant(threshold, mono_threshold_sharp,
            [](quality_class &c) {
                c.gamma = 12;
                c.sharpness = 100;
            }),
    fax,
    variant(fax, fax_better,
            [](quality_class &c) {
                c.white = 255;
                c.curve = 24;
                c.fax_tones_number = 1;
                c.y = fax_kernel(2548);
                c.sharpness = 380;
            }),
    variant(fax, fax_best,
            [](quality_class &c) {
                c.white = 255;
                c.black = 25;
                c.curve = 22;
                c.fax_tones_number = 2;
                c.y = fax_kernel(3050);
                c.sharpness = 380;
            }),

    {.quality = gray_from_color,
     .id = SCAN_CLASS_COLOR_SCAN_HOST,
     .cmode = colored,
     .stages = all_bypassed,
     .ycc_matrix = rgb_to_y,
     .curves = calibrated_curves,
     .curve = 9,
     .white = 215,
     .gamma = 12,
     .filter_use = filter,
     .y = kernel_c,
     .chroma = kernel_c,
     .hooks = color_hooks},
    variant(color_to_host, color_host_light, [](quality_class &c) { c.curve = 6; }),
    color_to_host,
    variant(color_to_host, color_plain,
            [](quality_class &c) {
                c.curve = 18;
                c.gamma = 20;
                c.filter_use = no_filter;
                c.sharpness = 100;
            }),
    variant(color_to_host, color_scan_host,
            [](quality_class &c) {
                c.rgb_matrix = blue_first_matrix;
                c.gamma = 13;
            }),
    variant(color_to_host, color_factory_test,
            [](quality_class &c) {
                c.rgb_matrix = blue_first_matrix;
                c.curve = 0;
                c.gamma = 10;
                c.pic_tones = false;
                c.filter_use = no_filter;
                c.sharpness = 100;
            }),
    calibrated_color,
    variant(calibrated_color, color_calibrated_15, with_gamma_15),
    variant(calibrated_color, color_calibrated_sharp, with_sharpness_110),
    calibrated_blue_first,
    variant(calibrated_blue_first, color_calibrated_blue_first_15, with_gamma_15),
    variant(calibrated_blue_first, color_calibrated_blue_first_sharp, with_sharpness_110),
    color_true,
    variant(color_true, color_scan_blue_first, with_blue_first),
};

// --- from a row to a scanvar

void set_fields(scanvar &sv, const quality_class &c)
{
    sv.id = c.id;
    sv.cmode = c.cmode;
    sv.use_pie = true;
    sv.pieout = c.cmode == SCAN_CMODE_COLOR ? PIE_PIXEL_RGB : PIE_PIXEL_MONO;

    sv.csc_enable = c.stages != no_conversion;
    sv.csc_rgbsrgb_bypass = c.stages == all_bypassed;
    sv.csc_rgbycc_bypass = sv.csc_yccrgb_bypass = c.stages != all_stages;
    sv.csc_rgb_matrix = c.rgb_matrix;
    sv.csc_rgbycc_matrix = c.ycc_matrix;
    sv.csc_yccrgb_matrix = ycc_to_rgb;
    sv.csc_rgb_lut_valid = c.curves == computed || c.curves == one_curve;
    sv.csc_r_lut_valid = sv.csc_g_lut_valid = sv.csc_b_lut_valid =
        c.curves == three_curves || c.curves == calibrated_curves;

    sv.white_clip_valid = sv.black_clip_valid = c.clips_valid;
    sv.white_clip.fill(c.white);
    sv.black_clip.fill(c.black);
    sv.gamma = c.gamma;
    sv.contrast = c.contrast;
    sv.brightness = c.brightness;
    sv.tcns_enable = c.tones != no_tones && c.tones_enabled;
    sv.tcns_lut_valid = c.tones != no_tones;
    sv.pic_bdr_enable = sv.pic_bdr_lut_valid = c.pic_tones;

    sv.cis_colorshift_enable = c.shift.enable;
    sv.cis_colorshift_round_mode = 1;
    sv.cis_colorshift_mmode = c.shift.mmode;
    sv.cis_colorshift_mult = c.shift.mult;

    sv.mf_enable = sv.mf_ai_lut_valid = c.filter_use != no_filter;
    sv.mf_enable_var_coeff = c.filter_use == filter;
    sv.mf_y_radius = c.y_radius;
    sv.mf_var_coeff_y = c.y.coefficients;
    sv.mf_var_coeff_y_shift = c.y.shift;
    sv.mf_var_coeff_y_sf = c.y.scale_factor;
    sv.mf_var_coeff_chroma = c.chroma.coefficients;
    sv.mf_var_coeff_chroma_shift = c.chroma.shift;
    sv.mf_var_coeff_chroma_sf = c.chroma.scale_factor;
    sv.sharpness = c.sharpness;

    sv.gamma_hook = c.hooks.gamma;
    sv.contrast_hook = c.hooks.contrast;
    sv.brightness_hook = c.hooks.brightness;
}

// Calibration targets that leave little below paper white.
void set_light_copy_targets(scanvar &sv)
{
    sv.cal_white_digital_valid = sv.cal_black_digital_valid = true;
    sv.cal_white_analog_valid = sv.cal_black_analog_valid = true;
    sv.cal_white_digital = {61153, 0, 0};
    sv.cal_black_digital = {1028, 0, 0};
    sv.cal_white_analog.fill(52429);
    sv.cal_black_analog.fill(2560);
}

void build_curves(scanvar &sv, const quality_class &c)
{
    scanvar_build_color_curves(sv);
    if (c.curves == calibrated_curves)
        quality_load_calibrated_curves();
    if (c.curves == one_curve)
        quality_copy_curve(sv.csc_rgb_lut_valid, sv.csc_rgb_lut, quality_curve(c.curve));
    if (c.curves == three_curves || c.curves == calibrated_curves) {
        quality_copy_curve(sv.csc_r_lut_valid, sv.csc_r_lut, quality_curve(c.curve));
        quality_copy_curve(sv.csc_g_lut_valid, sv.csc_g_lut, quality_curve(c.curve + 1));
        quality_copy_curve(sv.csc_b_lut_valid, sv.csc_b_lut, quality_curve(c.curve + 2));
    }
}

void build_tables(scanvar &sv, const quality_class &c)
{
    build_curves(sv, c);
    if (c.tones == mono_tones)
        quality_build_mono_tones(sv);
    else if (c.tones == color_tones)
        quality_build_color_tones(sv);
    else if (c.tones == fax_tones)
        quality_copy_tones(sv, quality_fax_tones(c.fax_tones_number));
    scanvar_build_pic_tone(sv);
    scanvar_build_sharpening(sv);
}

bool factory_test_armed;

}  // namespace

scanvar *scanvar_new_quality(scan_quality quality)
{
    const quality_class &c = classes[static_cast<std::size_t>(quality)];
    DBG_ASSERT(c.quality == quality);
    scanvar *sv = scanvar_new();
    if (!sv)
        return nullptr;
    set_fields(*sv, c);
    if (c.light_copy)
        set_light_copy_targets(*sv);
    // The stored file's settings go into the tables; then come the tables that it has itself.
    scanvar_siq_merge(*sv);
    build_tables(*sv, c);
    scanvar_siq_merge(*sv);
    return sv;
}

void scanvar_arm_factory_test()
{
    factory_test_armed = true;
}

bool scanvar_take_factory_test()
{
    return std::exchange(factory_test_armed, false);
}

// --- fax

namespace {

scanvar *add_halftone(scanvar *sv)
{
    if (!sv)
        return nullptr;
    sv->use_hp = true;
    sv->hp_bpp = 1;
    sv->hp_size_lut_valid = sv->hp_density_lut_valid = true;
    quality_build_halftone(*sv);
    sv->hp_alg_accum_err = sv->hp_alg_doadot = 1;
    sv->hp_alg_errweight1 = 1;
    sv->hp_alg_errweight2 = 5;
    sv->hp_alg_errweight3 = 3;
    return sv;
}

scanvar *as_fax_class(scanvar *sv, scan_class id)
{
    if (!sv)
        return nullptr;
    sv->id = id;
    sv->line_rev = true;
    scanvar_siq_merge(*sv);
    return sv;
}

}  // namespace

scanvar *scanvar_new_fax_text()
{
    return as_fax_class(add_halftone(scanvar_new_quality(mono_text)), SCAN_CLASS_MONO_FAX_TEXT);
}

scanvar *scanvar_new_fax_text(int level, fax_quality quality)
{
    constexpr int middle_level = 5;
    constexpr struct {
        scan_quality quality;
        const char *text;
    } choices[] = {{fax_normal, "Fax IQ normal set!!\n"},
                   {fax_better, "Fax IQ better set!!\n"},
                   {fax_best, "Fax IQ best set!!\n"},
                   {mono_text, "Fax IQ default set!!\n"}};
    const auto &choice = choices[std::min<std::size_t>(static_cast<std::size_t>(quality), 3)];
    scanlog_print2(choice.text);
    scanvar *sv = add_halftone(scanvar_new_quality(choice.quality));
    if (!sv)
        return nullptr;
    sv->contrast = 15 * (level >= 1 && level <= 11 ? level : middle_level) + 25;
    sv->brightness = 100;
    if (choice.quality == mono_text)
        quality_build_mono_tones(*sv);
    return as_fax_class(sv, SCAN_CLASS_MONO_FAX_TEXT);
}

scanvar *scanvar_new_fax_mixed()
{
    scanvar *sv = add_halftone(scanvar_new_quality(mono_text));
    if (sv)
        sv->brightness_hook = quality_build_mono_tones;
    return as_fax_class(sv, SCAN_CLASS_MONO_FAX_MIXED);
}
