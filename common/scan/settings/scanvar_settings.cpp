// scanvar_settings.cpp: what is asked for, and the resolution and scale that follow from it.
#include "common/scan/settings/scanvar_settings.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/settings/scanvar_parts.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::uint32_t lowest_dpi = 75, highest_dpi = 9600;

bool is_pic_depth(std::int32_t bits_per_pixel)
{
    return bits_per_pixel == 8 || bits_per_pixel == 16;
}

bool exceeds(const fraction &f)
{
    return f.numer > SCANVAR_MAX_SCALE_TERM || f.denom > SCANVAR_MAX_SCALE_TERM;
}

// The hardware scales from 1/16 to 8.
bool is_possible(const fraction &f)
{
    return 16LL * f.numer >= f.denom && f.numer <= 8LL * f.denom;
}

// --- what depends on resolution, scale and document source

SCANERR scanvar_calc_hardware_dpi(scanvar &sv)
{
    if (sv.doc_src != SCAN_DOC_FLATBED && sv.doc_src != SCAN_DOC_ADF &&
        sv.doc_src != SCAN_DOC_ADF_DUPLEX)
        return SCANERR_INVALID_PARAM;
    SCANERR scerr = scancap_pick_horiz_dpi(sv.doc_src, sv.dpi, sv.hw_dpi_horiz);
    if (scerr == SCANERR_NONE)
        scerr = scancap_pick_vert_dpi(sv.doc_src, sv.dpi, sv.hw_dpi_vert);
    scanlog_print2("%s dpi user=%d horiz=%d vert=%d\n", __func__, sv.dpi, sv.hw_dpi_horiz,
                   sv.hw_dpi_vert);
    return scerr;
}

SCANERR scanvar_calc_scale(scanvar &sv)
{
    DBG_ASSERT(sv.hw_dpi_horiz > 0 && sv.hw_dpi_vert > 0);
    scan_scale scale = sv.scale;
    auto dpi = static_cast<std::int32_t>(sv.dpi);
    if (sv.dpi != sv.hw_dpi_horiz) {
        scale.x = fraction_multiply(
            scale.x, fraction_reduce({dpi, static_cast<std::int32_t>(sv.hw_dpi_horiz)}));
        scanlog_print2("%s change scale from x=%d/%d to x=%d/%d\n", __func__, sv.scale.x.numer,
                       sv.scale.x.denom, scale.x.numer, scale.x.denom);
    }
    if (sv.dpi != sv.hw_dpi_vert) {
        scale.y = fraction_multiply(
            scale.y, fraction_reduce({dpi, static_cast<std::int32_t>(sv.hw_dpi_vert)}));
        scanlog_print2("%s change scale from y=%d/%d to y=%d/%d\n", __func__, sv.scale.y.numer,
                       sv.scale.y.denom, scale.y.numer, scale.y.denom);
    }
    SCANERR scerr = scanvar_reduce_and_verify_xyscale(scale);
    if (scerr == SCANERR_NONE)
        sv.pie_scale = scale;
    return scerr;
}

void scanvar_calc_scaler_mode(scanvar &sv)
{
    const auto &[x, y] = sv.pie_scale;
    if (x.numer < x.denom || y.numer < y.denom) {
        sv.xy_scaler_mode = PIE_XY_SCALER_RAPR;
        scanlog_print2("%s scaling down so use RAPR\n", __func__);
    } else if (x == fraction{1, 1} && y == fraction{1, 1}) {
        sv.xy_scaler_mode = PIE_XY_SCALER_RAPR;
        scanlog_print2("%s not scaling so use RAPR\n", __func__);
    } else {
        sv.xy_scaler_mode = PIE_XY_SCALER_LINEAR;
        scanlog_print2("%s scaling up so use Linear\n", __func__);
    }

    // For tests: "scan ds set force_scaler 2" chooses PIE_XY_SCALER_LINEAR.
    std::int32_t forced;
    if (scands_get("force_scaler", forced) != SCANERR_NONE)
        return;
    if (forced >= 0 && forced <= PIE_XY_SCALER_LINEAR)
        sv.xy_scaler_mode = forced;
    else
        scanlog_print1("%s ignore invalid force_scaler=%d\n", __func__, forced);
}

// Computes all that depends on resolution, scale and document source. When nothing fits, the
// hardware's resolutions are 0, and the scan can't run.
SCANERR derive(scanvar &sv)
{
    SCANERR scerr = scanvar_calc_hardware_dpi(sv);
    if (scerr == SCANERR_NONE)
        scerr = scanvar_calc_scale(sv);
    if (scerr != SCANERR_NONE)
        sv.hw_dpi_horiz = sv.hw_dpi_vert = 0;
    scanvar_calc_scaler_mode(sv);
    return scerr;
}

}  // namespace

// --- resolution and scale

SCANERR scanvar_set_dpi(scanvar &sv, std::uint32_t dpi)
{
    scanvar_check(&sv);
    if (dpi < lowest_dpi || dpi > highest_dpi)
        return SCANERR_INVALID_PARAM;
    sv.dpi = dpi;
    return derive(sv);
}

SCANERR scanvar_set_xyscale(scanvar &sv, const scan_scale &scale)
{
    scanvar_check(&sv);
    scan_scale reduced = scale;
    if (SCANERR scerr = scanvar_reduce_and_verify_xyscale(reduced); scerr != SCANERR_NONE)
        return scerr;
    sv.scale = reduced;
    return derive(sv);
}

scan_scale scanvar_get_xyscale(const scanvar &sv)
{
    return sv.scale;
}

scan_scale scanvar_get_pie_scale(const scanvar &sv)
{
    return sv.pie_scale;
}

SCANERR scanvar_reduce_and_verify_xyscale(scan_scale &scale)
{
    for (const fraction &f : {scale.x, scale.y}) {
        if (f.numer <= 0 || f.denom <= 0)
            return SCANERR_INVALID_PARAM;
    }
    scan_scale reduced{fraction_reduce(scale.x), fraction_reduce(scale.y)};
    if (exceeds(reduced.x) || exceeds(reduced.y)) {
        scanlog_print1("%s scale factor(s) out of range\n", __func__);
        return SCANERR_INVALID_PARAM;
    }
    if (!is_possible(reduced.x) || !is_possible(reduced.y)) {
        scanlog_print1("%s scale capability exceeded\n", __func__);
        return SCANERR_INVALID_PARAM;
    }
    scale = reduced;
    return SCANERR_NONE;
}

void scanvar_set_xy_scaler_mode(scanvar &sv, std::int32_t mode)
{
    DBG_ASSERT_TEXT_VALUE("mode==PIE_XY_SCALER_LINEAR || mode==PIE_XY_SCALER_RAPR",
                          mode == PIE_XY_SCALER_LINEAR || mode == PIE_XY_SCALER_RAPR, mode);
    sv.xy_scaler_mode = mode;
}

// --- area and source

SCANERR scanvar_set_area(scanvar &sv, const scan_rectangle &area)
{
    scanvar_check(&sv);
    if (!scan_area_is_on_glass(area))
        return SCANERR_INVALID_PARAM;
    sv.user_area_hinch = area;
    scanlog_print2("%s x=%d y=%d width=%d height=%d\n", __func__, area.x, area.y, area.width,
                   area.height);
    return SCANERR_NONE;
}

scan_rectangle scanvar_get_area(const scanvar &sv)
{
    return sv.user_area_hinch;
}

SCANERR scanvar_set_document_source(scanvar &sv, std::uint32_t source)
{
    scanvar_check(&sv);
    if (source >= SCAN_DOC_SOURCES)
        return SCANERR_INVALID_PARAM;
    sv.doc_src = static_cast<scan_doc_src>(source);
    if (sv.doc_src == SCAN_DOC_ADF || sv.doc_src == SCAN_DOC_ADF_DUPLEX)
        sv.line_rev = true;
    // The feeder has other resolutions than the flatbed. What doesn't fit shows when the scan is
    // to start.
    derive(sv);
    return SCANERR_NONE;
}

void scanvar_set_line_rev(scanvar &sv, bool on)
{
    scanvar_check(&sv);
    sv.line_rev = on;
}

void scanvar_set_callback(scanvar &sv, scan_callback callback)
{
    sv.scan_callback_fn = callback;
}

// --- the format of the rows

SCANERR scanvar_set_bpp(scanvar &sv, std::int32_t bits_per_pixel)
{
    if (sv.use_hp) {
        if (bits_per_pixel != 1 && bits_per_pixel != 2 && bits_per_pixel != 4)
            return SCANERR_INVALID_PARAM;
        sv.hp_bpp = static_cast<std::uint32_t>(bits_per_pixel);
        return SCANERR_NONE;
    }
    if (!sv.use_pie)
        return scanvar_set_pic_bpp(sv, bits_per_pixel);
    switch (bits_per_pixel) {
    case 8:
        sv.pieout = sv.cmode == SCAN_CMODE_MONO ? PIE_PIXEL_MONO : PIE_PIXEL_PLANE;
        return SCANERR_NONE;
    case 16:
        sv.use_pie = false;
        return scanvar_set_pic_bpp(sv, bits_per_pixel);
    case 24:
        sv.pieout = PIE_PIXEL_RGB;
        return SCANERR_NONE;
    case 32:
        if (sv.pieout != PIE_PIXEL_RGBX)
            sv.pieout = PIE_PIXEL_XRGB;
        return SCANERR_NONE;
    }
    scanlog_print1("%s invalid bpp=%d\n", __func__, bits_per_pixel);
    return SCANERR_INVALID_PARAM;
}

std::uint32_t scanvar_get_bpp(const scanvar &sv)
{
    if (sv.use_hp)
        return sv.hp_bpp;
    if (!sv.use_pie)
        return static_cast<std::uint32_t>(sv.pic_bpp);
    switch (sv.pieout) {
    case PIE_PIXEL_XRGB:
    case PIE_PIXEL_RGBX:
        return 32;
    case PIE_PIXEL_MONO:
    case PIE_PIXEL_PLANE:
        return 8;
    case PIE_PIXEL_RGB:
        return 24;
    }
    dbg_assert_value("0", __FILE__, __LINE__, sv.pieout);
}

SCANERR scanvar_set_pic_bpp(scanvar &sv, std::int32_t bits_per_pixel)
{
    if (!is_pic_depth(bits_per_pixel))
        return SCANERR_INVALID_PARAM;
    sv.pic_bpp = bits_per_pixel;
    return SCANERR_NONE;
}

SCANERR scanvar_set_pic_scale(scanvar &sv, fraction horizontal)
{
    if (horizontal.numer <= 0 || horizontal.denom <= 0)
        return SCANERR_INVALID_PARAM;
    sv.pic_scale = {fraction_reduce(horizontal), {1, 1}};
    sv.use_pic_scale = true;
    scanlog_print2("%s x=%d/%d\n", __func__, sv.pic_scale.x.numer, sv.pic_scale.x.denom);
    return SCANERR_NONE;
}

void scanvar_set_pieout(scanvar &sv, scan_pieout format)
{
    scanvar_check(&sv);
    sv.pieout = format;
}

void scanvar_set_pie_row_align(scanvar &sv, std::int32_t bytes)
{
    DBG_ASSERT_TEXT_VALUE("ICE_DMA_IS_ALIGNED(bytes)",
                          ICE_DMA_IS_ALIGNED(static_cast<std::uint32_t>(bytes)), bytes);
    sv.pie_row_align_bytes = bytes;
}

void scanvar_set_use_pie(scanvar &sv, bool on)
{
    sv.use_pie = on;
}

void scanvar_set_use_hp(scanvar &sv, bool on)
{
    sv.use_hp = on;
}

void scanvar_set_capture_cal(scanvar &sv, bool on)
{
    sv.capture_cal = on;
}

void scanvar_set_cal_mode(scanvar &sv, std::uint8_t mode)
{
    sv.cal_mode = mode;
}

void scanvar_disable_iq(scanvar &sv)
{
    sv.csc_enable = sv.tcns_enable = sv.mf_enable = false;
    sv.mf_te_enable = sv.pic_bdr_enable = sv.mf_enable_var_coeff = false;
}

// --- what follows for the hardware

scan_resolution scanvar_get_hw_dpi(const scanvar &sv)
{
    return {sv.hw_dpi_horiz, sv.hw_dpi_vert};
}

scan_rectangle scanvar_get_pixel_area(const scanvar &sv)
{
    return sv.scan_area_pixels;
}

void scanvar_set_pixel_area(scanvar &sv, const scan_rectangle &area)
{
    DBG_ASSERT_TEXT("width>0 && height>0", area.width > 0 && area.height > 0);
    DBG_ASSERT_TEXT("sv->pic_bpp==8||sv->pic_bpp==16", is_pic_depth(sv.pic_bpp));
    DBG_ASSERT_TEXT("ICE_DMA_IS_ALIGNED(bytes_per_row)",
                    ICE_DMA_IS_ALIGNED(static_cast<std::uint32_t>(area.width * sv.pic_bpp / 8)));
    sv.scan_area_pixels = area;
    scanlog_print2("%s x=%ld y=%ld width=%ld height=%ld\n", __func__, area.x, area.y, area.width,
                   area.height);
}
