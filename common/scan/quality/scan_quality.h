// scan_quality.h: what the settings of a scan need of its image-quality class: the tables that
// follow from them, and the image-quality file that a host may have stored.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"

// The settings of such a file that users change too, by their keywords' ids (siq_keywords.cpp).
enum siq_id : std::uint32_t {
    siq_white_clip = 20,
    siq_black_clip = 21,
    siq_gamma = 22,
    siq_contrast = 23,
    siq_brightness = 24,
    siq_copy_brightness = 26,
    siq_sharpness = 27,
};
// Whether the stored file of the scanvar's class has this setting. The file's value then stays.
bool scanvar_siq_locked(const scanvar &sv, siq_id id);
// Applies the stored file of the scanvar's class.
void scanvar_siq_merge(scanvar &sv);
// Prints all settings as such a file would have them.
void scanvar_siq_print(const scanvar &sv);

// --- tables, to be built again when what they depend on has changed. One whose validity flag isn't
// set is left out, and the flag is cleared when there is no memory for the table.

// From the sharpness. SCANERR_OUT_OF_MEMORY: there was no memory for the table.
SCANERR scanvar_build_sharpening(scanvar &sv);
// From gamma, clip levels and tint.
void scanvar_build_color_curves(scanvar &sv);
// From gamma and clip levels, and for black-and-white scans from the brightness.
void scanvar_build_pic_tone(scanvar &sv);
