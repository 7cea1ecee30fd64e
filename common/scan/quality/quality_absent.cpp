// quality_absent.cpp: scans without image-quality tables, until there are some.
#include "common/scan/quality/scan_quality.h"

bool scanvar_siq_locked(const scanvar &, std::uint32_t)
{
    return false;
}

void scanvar_siq_merge(scanvar &) {}

void scanvar_siq_print(const scanvar &) {}

SCANERR scanvar_build_sharpening(scanvar &)
{
    return SCANERR_NONE;
}

void scanvar_build_color_curves(scanvar &) {}

void scanvar_build_pic_tone(scanvar &) {}
