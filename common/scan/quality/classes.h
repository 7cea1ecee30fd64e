// classes.h: the built-in image quality of each kind of scan. Its values are in class_table.cpp.
//
// The product chooses among them: see oem/brivan/mfp_tesmar/scanner. If a host has stored an
// image-quality file for the class (siq.h), it is applied to each new scanvar.
#pragma once

#include "common/scan/settings/scanvar.h"

enum class scan_quality {
    // --- copies
    mono_copy_draft,
    mono_copy_text,
    mono_copy_picture,
    mono_copy_film,
    mono_copy_mixed,
    mono_copy_mixed_sharp,
    mono_copy_mixed_light,
    extra_copy_a,  // for a further kind of copy, which this product doesn't have
    extra_copy_b,  // with a tone curve of its own, which is the same now
    extra_copy_color,
    color_copy_draft,
    color_copy_text,
    color_copy_picture,
    color_copy_film,
    color_copy_mixed,
    // --- grey scans
    mono_scan_host,
    mono_scan_host_14,  // the number is the gamma in tenths
    mono_scan_host_15,
    mono_scan_host_16,
    mono_scan_true,    // gives the picture back as it was
    mono_scan_true_2,  // with a tone curve of its own, which is the same now
    mono_text,
    mono_threshold,
    mono_threshold_sharp,
    fax_normal,
    fax_better,
    fax_best,
    // --- colour scans
    gray_from_color,
    color_host_light,  // color_host with a lighter curve
    color_host,
    color_plain,      // color_host with a true curve, and without the filter
    color_scan_host,  // color_host with red and blue exchanged, and a gamma of 1.3
    color_factory_test,
    color_calibrated,  // color_host with a tone table
    color_calibrated_15,
    color_calibrated_sharp,
    color_calibrated_blue_first,
    color_calibrated_blue_first_15,
    color_calibrated_blue_first_sharp,
    color_scan_true,        // gives the picture back as it was
    color_scan_blue_first,  // the same with red and blue exchanged
};
// Null when no scanvar can be made.
scanvar *scanvar_new_quality(scan_quality quality);

// --- fax: halftoned to 1 bit. Null when no scanvar can be made.

enum class fax_quality : std::uint8_t { normal, better, best, text };
scanvar *scanvar_new_fax_text();
// `level` is the contrast: 1 to 11 for 40 to 190 percent. Any other counts as 5, for 100. Only the
// tones of fax_quality::text follow it.
scanvar *scanvar_new_fax_text(int level, fax_quality quality);
scanvar *scanvar_new_fax_mixed();

// The next colour scan to a USB host is to be one for the factory's tests.
void scanvar_arm_factory_test();
// Whether it was armed. This disarms it.
bool scanvar_take_factory_test();

// Builds and changes a scanvar of each kind. Halts when one doesn't fit; else returns SCANERR_NONE.
SCANERR scanvar_selftest();
