#include "common/scan/settings/scanplat.h"

#include "common/base/debug/assert.h"
#include "common/scan/settings/scanvar.h"

namespace {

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

// Settings without the image-quality tables.
scanvar *make(scan_class id, scan_cmode cmode)
{
    scanvar *sv = scanvar_new();
    if (!sv)
        return nullptr;
    sv->id = id;
    sv->cmode = cmode;
    sv->use_pie = true;
    if (cmode == SCAN_CMODE_COLOR) {
        sv->pieout = PIE_PIXEL_RGB;
        scanvar_set_color_cal_targets(*sv);
    } else {
        sv->pieout = PIE_PIXEL_MONO;
        scanvar_set_mono_cal_targets(*sv);
    }
    return sv;
}

scanvar *make_mono(scan_class id)
{
    return make(id, SCAN_CMODE_MONO);
}

scanvar *make_color(scan_class id)
{
    return make(id, SCAN_CMODE_COLOR);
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

std::int32_t scanplat_get_max_scan_length(int source)
{
    DBG_ASSERT_TEXT_VALUE("0", source == SCAN_DOC_FLATBED || source == SCAN_DOC_ADF, source);
    return source == SCAN_DOC_FLATBED ? longest_flatbed_scan : longest_feeder_scan;
}

#define CONSTRUCTOR(name, make, id)                                                                \
    scanvar *scanplat_new_##name##_scanvar()                                                       \
    {                                                                                              \
        return make(id);                                                                           \
    }

CONSTRUCTOR(mono_copy_draft, make_mono, SCAN_CLASS_MONO_COPY_DRAFT)
CONSTRUCTOR(mono_copy_text, make_mono, SCAN_CLASS_MONO_COPY_TEXT)
CONSTRUCTOR(mono_copy_mixed, make_mono, SCAN_CLASS_MONO_COPY_MIXED)
CONSTRUCTOR(mono_copy_film, make_mono, SCAN_CLASS_MONO_COPY_FILM)
CONSTRUCTOR(mono_copy_picture, make_mono, SCAN_CLASS_MONO_COPY_PICTURE)
CONSTRUCTOR(color_copy_draft, make_color, SCAN_CLASS_COLOR_COPY_DRAFT)
CONSTRUCTOR(color_copy_text, make_color, SCAN_CLASS_COLOR_COPY_TEXT)
CONSTRUCTOR(color_copy_mixed, make_color, SCAN_CLASS_COLOR_COPY_MIXED)
CONSTRUCTOR(color_copy_film, make_color, SCAN_CLASS_COLOR_COPY_FILM)
CONSTRUCTOR(color_copy_picture, make_color, SCAN_CLASS_COLOR_COPY_PICTURE)
CONSTRUCTOR(fax_mixed, make_mono, SCAN_CLASS_MONO_FAX_MIXED)
CONSTRUCTOR(fax_text, make_mono, SCAN_CLASS_MONO_FAX_TEXT)
CONSTRUCTOR(mono_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)
CONSTRUCTOR(pc_color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)
CONSTRUCTOR(phone_mono_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(phone_color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)
CONSTRUCTOR(file_mono0_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(file_mono_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(file_color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)
CONSTRUCTOR(wsd_bw_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(wsd_gray_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(wsd_color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)
CONSTRUCTOR(smjob_mono0_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(smjob_mono_scan, make_mono, SCAN_CLASS_MONO_SCAN_HOST)
CONSTRUCTOR(smjob_color_scan, make_color, SCAN_CLASS_COLOR_SCAN_HOST)

scanvar *scanplat_new_cal_mono_scanvar()
{
    return scanvar_new_mono_calibration();
}

scanvar *scanplat_new_cal_color_scanvar()
{
    return scanvar_new_color_calibration();
}
