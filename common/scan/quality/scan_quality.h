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
bool scanvar_siq_locked(const scanvar &sv, std::uint32_t id);
// Applies the stored file of the scanvar's class.
void scanvar_siq_merge(scanvar &sv);
// Prints all settings as such a file would have them.
void scanvar_siq_print(const scanvar &sv);

// Build these tables again after a change of what they depend on: sharpness; gamma, clip levels and
// tint; gamma and clip levels, and the brightness of black-and-white scans.
SCANERR scanvar_build_sharpening(scanvar &sv);
void scanvar_build_color_curves(scanvar &sv);
void scanvar_build_pic_tone(scanvar &sv);
