#include "common/scan/client/scan_area.h"

#include <algorithm>

#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanvar_settings.h"

namespace {

// Sheets pass the sensor centred, and it sees them mirrored.
std::int32_t find_left_in_feeder(const scan_rectangle &region, std::int32_t middle)
{
    // A region at the left edge is a whole sheet of that width, if there are such narrow ones.
    constexpr std::int32_t narrowest_sheet = 200;
    if (region.x == 0 && region.width >= narrowest_sheet)
        return middle - region.width / 2;
    // Others are counted from the sheet's left edge. How wide the sheet is isn't known, so this is
    // the mean of half an A4 sheet (413) and half a Letter sheet (425).
    constexpr std::int32_t middle_to_edge = 419;
    return middle + middle_to_edge - region.x - region.width;
}

}  // namespace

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
        if (scanmech_get_adf_margins(dpi, settings.cmode, margins) == SCANERR_NONE) {
            // The left margin is where the middle of each sheet passes.
            region.x = find_left_in_feeder(region, margins.left_margin_hinches);
            // What lies beyond the sensor is left out.
            region.width += std::min(0, region.x);
            region.x = std::max(0, region.x);
        }
    }
    return region;
}
