/*
 * Turns a row of the class table into a scanvar: plain fields first, then the curves, tones and
 * sharpening that are built from them. scanvar_new_quality does this, and the fax functions start
 * from its result, add halftoning and give it a fax id. A scanvar also gets hooks from its class,
 * which build the affected tables again when gamma, contrast or brightness changes later. When no
 * scanvar can be made, null passes through the whole chain.
 */
#include "common/scan/quality/classes.h"

#include <algorithm>
#include <utility>

#include "common/scan/quality/class_table.h"
#include "common/scan/quality/curves.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/tables.h"
#include "common/scan/support/scanlog.h"

namespace {

using enum scan_quality;
using enum quality_class::conversion;
using enum quality_class::curve_source;
using enum quality_class::tone_table;
using enum quality_class::filter_mode;

// --- hooks: what is built again when a user changes a setting

void rebuild_curves(scanvar &sv)
{
    // Unlike build_curves, this copies no fixed curve afterwards. Classes with the colour
    // conversion off have no curves to build.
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

// Also better and best faxes get the normal tones then.
void rebuild_fax_tones(scanvar &sv)
{
    quality_copy_tones(sv, quality_fax_tones(fax_quality::normal));
    scanvar_build_pic_tone(sv);
}

// What each quality_class::hook_set rebuilds, by the setting that has changed. In the order of the
// enumerators: none, mono, colour, fax, draft.
constexpr struct {
    void (*gamma)(scanvar &);
    void (*contrast)(scanvar &);
    void (*brightness)(scanvar &);
} hook_sets[] = {
    {},
    {rebuild_curves, rebuild_mono_tones, rebuild_mono_tones},
    {rebuild_curves_and_pic_tones, quality_build_color_tones, quality_build_color_tones},
    {rebuild_curves, rebuild_fax_tones, rebuild_fax_tones},
    // Without a curve, the gamma acts in the PIC.
    {rebuild_curves_and_pic_tones, rebuild_mono_tones, rebuild_mono_tones},
};

// --- from a row of the table to a scanvar

void set_fields(scanvar &sv, const quality_class &c)
{
    sv.id = c.id;
    sv.is_black_and_white = c.is_black_and_white;
    sv.cmode = c.cmode;
    sv.use_pie = true;
    sv.pieout = c.cmode == SCAN_CMODE_COLOR ? PIE_PIXEL_RGB : PIE_PIXEL_MONO;

    sv.csc_enable = c.stages != no_conversion;
    // The two bypasses follow from the stages: curves_only gives false here and true for YCC,
    // all_bypassed gives true for both, and all_stages gives false for both.
    sv.csc_rgbsrgb_bypass = c.stages == all_bypassed;
    sv.csc_rgbycc_bypass = sv.csc_yccrgb_bypass = c.stages != all_stages;
    sv.csc_rgb_matrix = c.rgb_matrix;
    sv.csc_rgbycc_matrix = c.ycc_matrix;
    sv.csc_yccrgb_matrix = quality_class::ycc_to_rgb;
    // A class has either one table for all colours or one for each, so at most one of these two
    // groups is valid; with no_curve, neither is.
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
    sv.mf_enable_var_coeff = c.filter_use == kernel_filter;
    sv.mf_y_radius = c.y_radius;
    sv.mf_var_coeff_y = c.y.coefficients;
    sv.mf_var_coeff_y_shift = c.y.shift;
    sv.mf_var_coeff_y_sf = c.y.scale_factor;
    sv.mf_var_coeff_chroma = c.chroma.coefficients;
    sv.mf_var_coeff_chroma_shift = c.chroma.shift;
    sv.mf_var_coeff_chroma_sf = c.chroma.scale_factor;
    sv.sharpness = c.sharpness;

    const auto &hooks = hook_sets[c.hooks];
    sv.gamma_hook = hooks.gamma;
    sv.contrast_hook = hooks.contrast;
    sv.brightness_hook = hooks.brightness;
}

// Calibration targets that bring paper white nearer to the brightest level than usual.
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
    // Comes first, so that the fixed curves are copied after it and have the last word. For a
    // computed class, nothing is copied and this result stands.
    scanvar_build_color_curves(sv);
    // Loaded before quality_curve is asked below, so that the curves of the file can take effect.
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
        quality_copy_tones(sv, quality_fax_tones(c.fax_tones_of));
    scanvar_build_pic_tone(sv);
    scanvar_build_sharpening(sv);
}

bool factory_test_armed;

}  // namespace

scanvar *scanvar_new_quality(scan_quality quality)
{
    const quality_class &c = quality_get_class(quality);
    scanvar *sv = scanvar_new();
    if (!sv)
        return nullptr;
    set_fields(*sv, c);
    // Set before the stored file is merged, so that the file's settings come after these.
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

// Reading the flag also clears it, so arming serves a single scan that asks, however often it was
// armed before.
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
    // Set before the merge, which so finds the fax id; the merges in scanvar_new_quality ran under
    // the id of the base class. This merge is also the last step, after the callers' own settings.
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
    constexpr int neutral_level = 5;
    // By fax_quality.
    constexpr struct {
        scan_quality quality;
        const char *text;
    } choices[] = {{fax_normal, "Fax IQ normal set!!\n"},
                   {fax_better, "Fax IQ better set!!\n"},
                   {fax_best, "Fax IQ best set!!\n"},
                   {mono_text, "Fax IQ default set!!\n"}};
    // Values past text are taken as text, which keeps the index inside the table. The rows must
    // stay in the order of fax_quality.
    const auto &choice = choices[static_cast<std::size_t>(std::min(quality, fax_quality::text))];
    scanlog_print2(choice.text);
    scanvar *sv = add_halftone(scanvar_new_quality(choice.quality));
    if (!sv)
        return nullptr;
    // Level 5 gives 15 x 5 + 25 = 100 percent, level 1 gives 40 and level 11 gives 190. A level
    // outside 1 to 11, such as 0 or 12, counts as 5.
    sv->contrast = 15 * (level >= 1 && level <= 11 ? level : neutral_level) + 25;
    sv->brightness = 100;
    // The tones of mono_text were built with its own brightness of 25, so they have to be built
    // again for the values set above. The fax classes have tones that are copied, and keep them.
    if (choice.quality == mono_text)
        quality_build_mono_tones(*sv);
    return as_fax_class(sv, SCAN_CLASS_MONO_FAX_TEXT);
}

scanvar *scanvar_new_fax_mixed()
{
    scanvar *sv = add_halftone(scanvar_new_quality(mono_text));
    // Replaces the hook of the mono classes, which also builds the PIC's tone table: here a change
    // of brightness builds only the mono tones. The contrast hook stays as it was.
    if (sv)
        sv->brightness_hook = quality_build_mono_tones;
    return as_fax_class(sv, SCAN_CLASS_MONO_FAX_MIXED);
}
