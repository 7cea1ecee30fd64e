#include "common/scan/settings/scanplat.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/quality/classes.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/tables.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

// In hundredths of an inch.
constexpr std::int32_t longest_flatbed_scan = 1175, longest_feeder_scan = 1472;

scancap capabilities{
    .has_adf = true,
    .has_flatbed = true,
    .has_duplex = false,
    .has_nsensor = false,
    .fb_horiz_dpi = {300, 600, 1200},
    .fb_vert_dpi = {300, 600, 1200},
    .adf_horiz_dpi = {300, 600},
    .adf_vert_dpi = {300, 600},
    .scan_data_type = {SCAN_DATA_TYPE_XRGB, SCAN_DATA_TYPE_MONO, SCAN_DATA_TYPE_RGBX,
                       SCAN_DATA_TYPE_RGB, SCAN_DATA_TYPE_PLANAR},
};

// What the product adds to the settings of a class.
using product_settings = SCANERR (*)(scanvar &sv);

SCANERR nothing(scanvar &)
{
    return SCANERR_NONE;
}

SCANERR cal_targets(scanvar &sv)
{
    if (sv.cmode == SCAN_CMODE_COLOR)
        scanvar_set_color_cal_targets(sv);
    else
        scanvar_set_mono_cal_targets(sv);
    return SCANERR_NONE;
}

// The tone of a kind of copy, and one corner of its filter's kernel (see quality_kernel in
// common/scan/quality/class_table.h).
struct copy_look {
    std::int32_t gamma;  // in tenths
    std::uint16_t black_clip, white_clip;
    scan_matrix y_coefficients;  // mf_var_coeff_y
};

SCANERR mono_copy_scanvar_init(scanvar &sv, const copy_look &copy)
{
    constexpr std::int8_t gain = -16;  // of Y, as for a sharpness of 50
    constexpr std::uint32_t gains = (gain & 0xFF) << gains_y_bit;
    sv.use_hp = false;
    sv.brightness_hook = nullptr;
    sv.mf_ai_lut_valid = true;
    if (SCANERR scerr = uint32_array_ensure(sv.mf_ai_lut_valid, sv.mf_ai_lut, PIE_FILTER_LUT_SIZE))
        return scerr;
    std::ranges::fill(sv.mf_ai_lut.entries(), gains);
    sv.mf_enable_var_coeff = true;
    sv.mf_var_coeff_y_shift = sv.mf_var_coeff_chroma_shift = 8;
    sv.mf_var_coeff_y_sf = sv.mf_var_coeff_chroma_sf = 2048;

    SCANERR scerr =
        scanvar_set_black_white_clip(sv, {copy.black_clip, 0, 0}, {copy.white_clip, 0, 0});
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scanvar_set_black_white_clip failed; scerr=%d\n", __func__, scerr);
        return scerr;
    }
    scerr = scanvar_set_gamma(sv, copy.gamma);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scanvar_set_gamma failed; scerr=%d\n", __func__, scerr);
        return scerr;
    }
    sv.mf_var_coeff_y = copy.y_coefficients;
    sv.use_fw_margins = false;
    return SCANERR_NONE;
}

SCANERR draft(scanvar &sv)
{
    return mono_copy_scanvar_init(sv, {.gamma = 10,
                                       .black_clip = 40,
                                       .white_clip = 180,
                                       .y_coefficients = {0, 0, 0, 0, 0, 0, 0, 0, 15}});
}

SCANERR film(scanvar &sv)
{
    return mono_copy_scanvar_init(sv, {.gamma = 17,
                                       .black_clip = 10,
                                       .white_clip = 200,
                                       .y_coefficients = {0, 0, 1, 3, 6, 0, 0, 3, 15}});
}

SCANERR without_margins(scanvar &sv)
{
    sv.use_fw_margins = false;
    return cal_targets(sv);
}

scanvar *add_product_settings(scanvar *sv, product_settings add)
{
    if (!sv)
        return nullptr;
    if (add(*sv) != SCANERR_NONE) {
        scanvar_delete(sv);
        return nullptr;
    }
    scanvar_siq_merge(*sv);
    return sv;
}

}  // namespace

scancap scanplat_get_scancap()
{
    return capabilities;
}

void scanplat_set_has_adf(bool fitted)
{
    capabilities.has_adf = fitted;
}

bool scanplat_has_adf()
{
    return capabilities.has_adf;
}

std::int32_t scanplat_get_max_scan_length(scan_doc_src source)
{
    DBG_ASSERT_TEXT_VALUE("0", source == SCAN_DOC_FLATBED || source == SCAN_DOC_ADF, source);
    return source == SCAN_DOC_FLATBED ? longest_flatbed_scan : longest_feeder_scan;
}

// --- settings for each purpose

#define SCANVAR(purpose, quality, settings)                                                        \
    scanvar *scanplat_new_##purpose##_scanvar()                                                    \
    {                                                                                              \
        return add_product_settings(scanvar_new_quality(scan_quality::quality), settings);         \
    }

SCANVAR(mono_copy_draft, mono_copy_draft, draft)
SCANVAR(mono_copy_text, mono_copy_text, cal_targets)
SCANVAR(mono_copy_mixed, mono_copy_mixed, cal_targets)
SCANVAR(mono_copy_film, mono_copy_film, film)
SCANVAR(mono_copy_picture, mono_copy_picture, cal_targets)
SCANVAR(color_copy_draft, color_copy_draft, nothing)
SCANVAR(color_copy_text, color_copy_text, nothing)
SCANVAR(color_copy_mixed, color_copy_mixed, nothing)
SCANVAR(color_copy_film, color_copy_film, nothing)
SCANVAR(color_copy_picture, color_copy_picture, nothing)

SCANVAR(mono_scan, mono_scan_true, cal_targets)
SCANVAR(pc_color_scan, color_scan_true, cal_targets)
SCANVAR(phone_mono_scan, mono_scan_true, cal_targets)
SCANVAR(phone_color_scan, color_scan_true, cal_targets)
SCANVAR(file_mono0_scan, mono_threshold, cal_targets)
SCANVAR(file_mono_scan, mono_scan_true, cal_targets)
SCANVAR(file_color_scan, color_scan_true, cal_targets)
SCANVAR(wsd_bw_scan, mono_threshold, without_margins)
SCANVAR(wsd_gray_scan, mono_scan_true, cal_targets)
SCANVAR(wsd_color_scan, color_scan_blue_first, cal_targets)
SCANVAR(smjob_mono0_scan, mono_threshold, cal_targets)
SCANVAR(smjob_mono_scan, mono_scan_true, cal_targets)
SCANVAR(smjob_color_scan, color_scan_true, cal_targets)

scanvar *scanplat_new_color_scan_scanvar()
{
    return add_product_settings(scanvar_new_quality(scanvar_take_factory_test()
                                                        ? scan_quality::color_factory_test
                                                        : scan_quality::color_scan_blue_first),
                                cal_targets);
}

scanvar *scanplat_new_fax_text_scanvar()
{
    return add_product_settings(scanvar_new_fax_text(), cal_targets);
}

scanvar *scanplat_new_fax_mixed_scanvar()
{
    return add_product_settings(scanvar_new_fax_mixed(), cal_targets);
}

scanvar *scanplat_new_cal_mono_scanvar()
{
    return scanvar_new_mono_calibration();
}

scanvar *scanplat_new_cal_color_scanvar()
{
    return scanvar_new_color_calibration();
}
