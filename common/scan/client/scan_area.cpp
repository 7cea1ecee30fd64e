#include "common/scan/client/scan_area.h"

#include <algorithm>

#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanvar_settings.h"

scan_rectangle scan_area_for_sensor(const scanvar &settings, scan_rectangle region)
{
    std::uint32_t dpi = scanvar_get_hw_dpi(settings).horizontal;
    if (settings.doc_src == SCAN_DOC_FLATBED) {
        scan_flatbed_margins margins;
        if (scanmech_get_fb_margins(dpi, settings.cmode, margins) == SCANERR_NONE) {
            region.x += margins.left_margin_hinches_x;
            region.y += margins.top_margin_hinches_y;
            region.width = std::min(region.width, margins.right_margin_hinches_x - region.x);
            region.height = std::min(region.height, margins.bottom_margin_hinches_y - region.y);
        }
    } else if (settings.doc_src == SCAN_DOC_ADF) {
        scan_feeder_margins margins;
        if (scanmech_get_adf_margins(dpi, settings.cmode, margins) == SCANERR_NONE)
            // The left margin is where the middle of each sheet passes.
            region.x = std::max(0, region.x + margins.left_margin_hinches - region.width / 2);
    }
    return region;
}
