// scanvar_settings.h: how clients and the scan library change the settings of a scan.
#pragma once

#include "common/scan/settings/scanvar.h"

// --- what is asked for. Wrong values are refused with SCANERR_INVALID_PARAM.
//
// The hardware scans with few resolutions and scales to the others, from 1/16 to 8 in all. When
// resolution and scale need more than that together, the one that is set last returns an error, yet
// stays set: no scan can run until one of them changes.

// 75 to 9600.
SCANERR scanvar_set_dpi(scanvar &sv, std::uint32_t dpi);
// From 1/16 to 8.
SCANERR scanvar_set_xyscale(scanvar &sv, const scan_scale &scale);
scan_scale scanvar_get_xyscale(const scanvar &sv);
scan_scale scanvar_get_pie_scale(const scanvar &sv);
// In hundredths of an inch.
SCANERR scanvar_set_area(scanvar &sv, const scan_rectangle &area);
scan_rectangle scanvar_get_area(const scanvar &sv);
// A scan_doc_src. The feeder also has the rows mirrored, and they stay so when the flatbed is
// chosen later.
SCANERR scanvar_set_document_source(scanvar &sv, std::uint32_t source);
// Whether rows are mirrored.
void scanvar_set_line_rev(scanvar &sv, bool on);
void scanvar_set_callback(scanvar &sv, scan_callback callback);

// Chooses the format of the rows by their depth: 8, 16, 24 or 32 bits, or 1, 2 or 4 when they are
// halftoned. 16 bits switch the image enhancement (PIE) off, after which there is no 24 or 32.
SCANERR scanvar_set_bpp(scanvar &sv, std::int32_t bits_per_pixel);
std::uint32_t scanvar_get_bpp(const scanvar &sv);
void scanvar_set_pieout(scanvar &sv, scan_pieout format);
void scanvar_set_pie_row_align(scanvar &sv, std::int32_t bytes);
void scanvar_set_xy_scaler_mode(scanvar &sv, std::int32_t mode);        // PIE_XY_SCALER_...
SCANERR scanvar_set_pic_bpp(scanvar &sv, std::int32_t bits_per_pixel);  // 8 or 16
SCANERR scanvar_set_pic_scale(scanvar &sv, fraction horizontal);
void scanvar_set_use_pie(scanvar &sv, bool on);
void scanvar_set_use_hp(scanvar &sv, bool on);  // halftoning
// The client gets the calibration's results, and no page.
void scanvar_set_capture_cal(scanvar &sv, bool on);
// SCAN_CAL_MODE_OFF; with any other mode the scan is calibrated.
void scanvar_set_cal_mode(scanvar &sv, std::uint8_t mode);
// Switches colour conversion, tone tables and filter off.
void scanvar_disable_iq(scanvar &sv);

// --- image quality. SCANERR_NOT_IMPLEMENTED: the class has no such setting. SCANERR_INVALID_PARAM:
// the value is out of range.
//
// The stored image-quality file locks the tones, sharpness and clip levels that it names: their
// functions return 0 and leave them as they are.

SCANERR scanvar_set_gamma(scanvar &sv, std::int32_t tenths);  // 10 to 100
SCANERR scanvar_set_contrast(scanvar &sv, std::int32_t percent);
SCANERR scanvar_set_brightness(scanvar &sv, std::int32_t percent);
SCANERR scanvar_set_copy_brightness(scanvar &sv, std::uint8_t level);  // 1 to 11
SCANERR scanvar_set_sharpness(scanvar &sv, std::int32_t percent);
SCANERR scanvar_set_black_white_clip(scanvar &sv, const scan_triple<std::uint16_t> &black,
                                     const scan_triple<std::uint16_t> &white);
SCANERR scanvar_set_black_white_clip_all(scanvar &sv, std::uint16_t black, std::uint16_t white);
SCANERR scanvar_set_rgb_tint(scanvar &sv, const scan_triple<std::int32_t> &tint);
// Tables of PIE_FILTER_LUT_SIZE bytes; the second may be null. SCANERR_INVALID_PARAM: the class has
// no filter.
SCANERR scanvar_set_mf_ai_lut(scanvar &sv, const std::uint8_t *y, const std::uint8_t *cbcr);
// Either may be null. One with a coefficient above 511 is refused, and the old one is lost.
SCANERR scanvar_set_mf_var_coeff(scanvar &sv, const scan_matrix *y, const scan_matrix *chroma);

// --- what follows for the hardware

struct scan_resolution {
    std::uint32_t horizontal, vertical;
};
scan_resolution scanvar_get_hw_dpi(const scanvar &sv);

// Computes the area in pixels from the one that is asked for. SCANERR_INVALID_PARAM: the sensor
// sees nothing of it.
SCANERR scanvar_calc_pixel_area(scanvar &sv);
void scanvar_set_pixel_area(scanvar &sv, const scan_rectangle &area);
scan_rectangle scanvar_get_pixel_area(const scanvar &sv);

// Reduces the terms. Refuses a scale that the hardware doesn't have, and then changes nothing.
SCANERR scanvar_reduce_and_verify_xyscale(scan_scale &scale);
