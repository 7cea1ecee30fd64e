// scanvar_area.cpp: the scan's area in pixels of the sensor and lines of the scan.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/buffers/icebuf.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/sensor/scansen.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

namespace {

// What is asked for, as far as a document can be long, and in pixels.
scan_rectangle get_wanted_area(const scanvar &sv)
{
    const scan_rectangle wanted = scanvar_get_area(sv);
    scanlog_print2("scanvar_calc_pixel_area user area hinches x=%ld y=%ld width=%ld height=%ld\n",
                   wanted.x, wanted.y, wanted.width, wanted.height);
    const scan_doc_src device = sv.doc_src == SCAN_DOC_FLATBED ? SCAN_DOC_FLATBED : SCAN_DOC_ADF;
    std::int32_t max_length = scanplat_get_max_scan_length(device);
    std::int32_t height = std::min(wanted.height, max_length - wanted.y);
    if (height < wanted.height)
        scanlog_print1("scanvar_calc_pixel_area truncating length=%d to max length=%d\n",
                       wanted.height, height);

    auto h = static_cast<std::int32_t>(sv.hw_dpi_horiz / 100);
    auto v = static_cast<std::int32_t>(sv.hw_dpi_vert / 100);
    constexpr std::int32_t widest = 10000;  // the sensor's width limits it further
    scan_rectangle area{wanted.x * h, wanted.y * v, std::min(wanted.width, widest) * h, height * v};
    scanlog_print2("scanvar_calc_pixel_area user area pixels x=%ld y=%ld width=%ld height=%ld\n",
                   area.x, area.y, area.width, area.height);
    return area;
}

}  // namespace

SCANERR scanvar_calc_pixel_area(scanvar &sv)
{
    DBG_ASSERT_TEXT("hw_dpi%100==0", sv.hw_dpi_horiz > 0 && sv.hw_dpi_horiz % 100 == 0 &&
                                         sv.hw_dpi_vert > 0 && sv.hw_dpi_vert % 100 == 0);
    scan_rectangle area = get_wanted_area(sv);
    if (area.height <= 0)
        return SCANERR_INVALID_PARAM;

    sensor_margins margins;
    SCANERR scerr = scansen_get_margins(sv.hw_dpi_horiz, margins);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    auto leftmost = static_cast<std::uint32_t>(margins.left);
    auto rightmost = static_cast<std::uint32_t>(margins.left + margins.active);
    area.x += margins.left;
    auto right = static_cast<std::uint32_t>(area.x + area.width);
    if (scan_get_debug_flags() & SCAN_CONFIG_NOXMARGINS) {
        leftmost = 0;
        area.x = 0;
        right = rightmost;
        scanlog_print2("%s setting horizontal pixel margins to max x=%d width=%d\n", __func__,
                       area.x, right);
    }

    // A row fills whole units of the DMA: the next larger ones, when the sensor is as wide.
    auto left = static_cast<std::uint32_t>(area.x);
    auto bits_per_pixel = static_cast<std::uint32_t>(sv.pic_bpp);
    const std::uint32_t wanted_right = right;
    scerr = pic_marg_calc_fit(left, right, bits_per_pixel, pic_marg_fit_up);
    if (sv.line_rev) {
        // The client sees the right end first. So that its rows begin where they should, the added
        // pixels go to the left end.
        const std::uint32_t added = std::min(right - wanted_right, left - leftmost);
        left -= added;
        right -= added;
    }
    if (scerr == SCANERR_NONE && right > rightmost) {
        scanlog_print2("%s right_margin_pixel=%d exceeds max=%d so truncating instead\n", __func__,
                       right, rightmost);
        right = rightmost;
        scerr = pic_marg_calc_fit(left, right, bits_per_pixel, pic_marg_fit_down);
    }
    if (scerr != SCANERR_NONE || right <= left)
        return SCANERR_INVALID_PARAM;
    area.x = static_cast<std::int32_t>(left);
    area.width = static_cast<std::int32_t>(right - left);
    scanlog_print2("%s final scan area x=%ld y=%ld width=%ld height=%ld\n", __func__, area.x,
                   area.y, area.width, area.height);
    scanvar_set_pixel_area(sv, area);
    return SCANERR_NONE;
}
