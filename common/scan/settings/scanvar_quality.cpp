// scanvar_quality.cpp: the settings of image quality.
#include <algorithm>

#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/tables.h"
#include "common/scan/settings/scanvar_parts.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

using rebuild_hook = void (*scanvar::*)(scanvar &);

// Stores a value that the image-quality file doesn't lock, and rebuilds what depends on it.
template <typename T>
SCANERR change(scanvar &sv, siq_id id, T scanvar::*field, T value,
               std::initializer_list<rebuild_hook> hooks)
{
    // A locked setting is no error: the caller gets SCANERR_NONE, the field keeps its old value
    // and no hook runs.
    if (scanvar_siq_locked(sv, id))
        return SCANERR_NONE;
    sv.*field = value;
    // Hooks get only the scanvar, so the value has to be stored before they run. They run in the
    // order of the list, and a null one is skipped.
    for (rebuild_hook hook : hooks) {
        if (sv.*hook)
            (sv.*hook)(sv);
    }
    scanvar_siq_merge(sv);
    return SCANERR_NONE;
}

}  // namespace

SCANERR scanvar_set_gamma(scanvar &sv, std::int32_t tenths)
{
    scanlog_print2("%s gamma=%d\n", __func__, tenths);
    // This comes before the range check, so a class without the hook answers
    // SCANERR_NOT_IMPLEMENTED whatever the value.
    if (!sv.gamma_hook)
        return SCANERR_NOT_IMPLEMENTED;
    // 10 to 100 tenths are a gamma of 1.0 to 10.0; 22, for example, means 2.2.
    if (tenths < 10 || tenths > 100)
        return SCANERR_INVALID_PARAM;
    return change(sv, siq_gamma, &scanvar::gamma, tenths, {&scanvar::gamma_hook});
}

SCANERR scanvar_set_contrast(scanvar &sv, std::int32_t percent)
{
    scanlog_print2("%s contrast %d\n", __func__, percent);
    if (!sv.contrast_hook)
        return SCANERR_NOT_IMPLEMENTED;
    return change(sv, siq_contrast, &scanvar::contrast, percent, {&scanvar::contrast_hook});
}

SCANERR scanvar_set_brightness(scanvar &sv, std::int32_t percent)
{
    scanlog_print2("%s brightness=%d\n", __func__, percent);
    if (!sv.brightness_hook)
        return SCANERR_NOT_IMPLEMENTED;
    return change(sv, siq_brightness, &scanvar::brightness, percent, {&scanvar::brightness_hook});
}

SCANERR scanvar_set_copy_brightness(scanvar &sv, std::uint8_t level)
{
    scanlog_print2("%s %d\n", __func__, level);
    // Only the brightness hook decides whether the level can be set. The gamma and contrast hooks
    // may be null, as change() skips those.
    if (!sv.brightness_hook)
        return SCANERR_NOT_IMPLEMENTED;
    // 0 stands for "not set" in the field, so a level can be replaced here but not taken back.
    if (level < 1 || level > 11)
        return SCANERR_INVALID_PARAM;
    return change(sv, siq_copy_brightness, &scanvar::copy_brightness, level,
                  {&scanvar::gamma_hook, &scanvar::brightness_hook, &scanvar::contrast_hook});
}

SCANERR scanvar_set_sharpness(scanvar &sv, std::int32_t percent)
{
    scanvar_check(&sv);
    scanlog_print2("%s %d\n", __func__, percent);
    if (scanvar_siq_locked(sv, siq_sharpness))
        return SCANERR_NONE;
    sv.sharpness = percent;
    // The percent is stored first because the builder gets nothing but the scanvar. When building
    // fails, the error is returned before the merge, with the new percent already in place.
    if (SCANERR scerr = scanvar_build_sharpening(sv); scerr != SCANERR_NONE)
        return scerr;
    scanvar_siq_merge(sv);
    return SCANERR_NONE;
}

SCANERR scanvar_set_black_white_clip(scanvar &sv, const scan_triple<std::uint16_t> &bc,
                                     const scan_triple<std::uint16_t> &wc)
{
    scanvar_check(&sv);
    scanlog_print2("%s bc=%d,%d,%d wc=%d,%d,%d\n", __func__, bc[0], bc[1], bc[2], wc[0], wc[1],
                   wc[2]);
    // Each clip has its own lock: with only the black one locked, the white one still changes.
    if (!scanvar_siq_locked(sv, siq_black_clip)) {
        sv.black_clip = bc;
        sv.black_clip_valid = true;
    }
    if (!scanvar_siq_locked(sv, siq_white_clip)) {
        sv.white_clip = wc;
        sv.white_clip_valid = true;
    }
    // Both clips are in place by now, so the rebuilt curves and tone table see the final pair.
    // Each is rebuilt only when the scan has it in use.
    if (sv.csc_enable)
        scanvar_build_color_curves(sv);
    if (sv.pic_bdr_lut_valid)
        scanvar_build_pic_tone(sv);
    scanvar_siq_merge(sv);
    return SCANERR_NONE;
}

SCANERR scanvar_set_black_white_clip_all(scanvar &sv, std::uint16_t black, std::uint16_t white)
{
    return scanvar_set_black_white_clip(sv, {black, black, black}, {white, white, white});
}

SCANERR scanvar_set_rgb_tint(scanvar &sv, const scan_triple<std::int32_t> &tint)
{
    scanvar_check(&sv);
    sv.rgb_tint = tint;
    scanvar_build_color_curves(sv);
    scanvar_siq_merge(sv);
    return SCANERR_NONE;
}

SCANERR scanvar_set_mf_ai_lut(scanvar &sv, const std::uint8_t *y, const std::uint8_t *cbcr)
{
    // Only a table that is already valid can be replaced. The luma values are required, while a
    // null cbcr gives entries with a chroma of 0.
    if (!sv.mf_ai_lut_valid || !y)
        return SCANERR_INVALID_PARAM;
    SCANERR scerr = uint32_array_ensure(sv.mf_ai_lut_valid, sv.mf_ai_lut, PIE_FILTER_LUT_SIZE);
    if (scerr != SCANERR_NONE)
        return scerr;
    // Both inputs need PIE_FILTER_LUT_SIZE bytes. Each byte is widened before the shift, so that
    // no bits are lost when the two share one 32-bit entry.
    for (std::int32_t i = 0; i < PIE_FILTER_LUT_SIZE; ++i)
        sv.mf_ai_lut.data[i] = static_cast<std::uint32_t>(y[i]) << gains_y_bit |
                               (cbcr ? cbcr[i] : 0u) << gains_chroma_bit;
    return SCANERR_NONE;
}

SCANERR scanvar_set_mf_var_coeff(scanvar &sv, const scan_matrix *y, const scan_matrix *chroma)
{
    constexpr std::int32_t largest = 511;
    sv.mf_enable_var_coeff = true;
    // A null matrix leaves the coefficients of its kind as they were.
    for (auto [from, to] : {std::pair{y, &sv.mf_var_coeff_y}, {chroma, &sv.mf_var_coeff_chroma}}) {
        if (!from)
            continue;
        *to = {};
        // A coefficient of 511 passes and 512 doesn't. The target was cleared just before, so a
        // refused matrix leaves zeros, and a refused y returns before chroma is looked at.
        if (std::ranges::any_of(*from, [](std::int32_t c) { return c > largest; }))
            return SCANERR_INVALID_PARAM;
        *to = *from;
    }
    return SCANERR_NONE;
}
