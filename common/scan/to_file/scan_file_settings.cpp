/*
 * Turns a request for a scan to a file into settings for the scanner. It starts from the
 * platform's settings for the wanted colours, picks the feeder or the glass, and then sets the
 * resolution and the area to scan. The area comes last, because its position is worked out from
 * what was set before. If a step fails, the settings are deleted and the caller gets null.
 */
#include "common/scan/to_file/scan_file_settings.h"

#include <iterator>

#include "common/base/debug/dbg.h"
#include "common/pages/media/media.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/to_file/scan_file_log.h"

namespace {

// In the order of scan_file_size, in hundredths of a millimetre.
constexpr media_dims media[] = {
    {21000, 29700}, {14800, 21000}, {21000, 14800}, {18200, 25700}, {21600, 29700},
    {21590, 27940}, {9000, 5500},   {21590, 35560}, {21590, 33020}, {17300, 24900},
};

// Replaces a size that the source can't hold.
scan_file_size fit_to_source(scan_file_size size, bool from_feeder)
{
    using enum scan_file_size;
    // Each source has sizes of its own that it can't take: the feeder gets A4 for the full platen,
    // and the glass gets the full platen for legal and folio.
    if (from_feeder && size == full_platen) {
        SCAN_FILE_LOG("net scan adf so max is <full--A4>\n");
        return a4;
    }
    if (!from_feeder && (size == legal || size == folio)) {
        SCAN_FILE_LOG("net scan FB so max is FULL\n");
        return full_platen;
    }
    return size;
}

// The feeder's left margin is where the middle of each sheet passes. All in hundredths of an inch.
scan_rectangle area_in_feeder(const scanvar &sv, std::int32_t width, std::int32_t height)
{
    scan_feeder_margins margins;
    scanmech_get_adf_margins(scanvar_get_hw_dpi(sv).horizontal, sv.cmode, margins);
    // Half the width to the left of the middle: with the middle at 425, a sheet 850 wide begins at
    // 0, and one 600 wide at 125.
    return {margins.left_margin_hinches - width / 2, 0, width, height};
}

// Begins inside the sheet's corner, and ends as far before its right side; from 600 dpi on a little
// beyond that side. In hundredths of an inch.
scan_rectangle area_on_glass(const scanvar &sv, std::int32_t width, std::int32_t height)
{
    constexpr std::int32_t edge = 4;
    constexpr std::int32_t narrower_600_dpi = 2;
    // For a sheet 827 wide, the area begins at 4 and is 819 wide below 600 dpi, so it ends at 823.
    // From 600 dpi on it is 825 wide and ends at 829.
    const std::int32_t narrower = sv.dpi >= 600 ? narrower_600_dpi : 2 * edge;
    scan_flatbed_margins margins;
    scanmech_get_fb_margins(scanvar_get_hw_dpi(sv).horizontal, sv.cmode, margins);
    return {margins.left_margin_hinches_x + edge, margins.top_margin_hinches_y + edge,
            width - narrower, height};
}

// The result belongs to the caller and may be null.
scanvar *new_scanvar(scan_file_color color)
{
    switch (color) {
    case scan_file_color::color:
        return scanplat_new_file_color_scan_scanvar();
    case scan_file_color::grey:
        return scanplat_new_file_mono_scan_scanvar();
    default:
        return scanplat_new_file_mono0_scan_scanvar();
    }
}

bool set_up(scanvar &sv, const scan_to_file_request &request)
{
    // A card is taken from the glass even when there is paper in the feeder.
    const bool from_feeder =
        scanplat_has_adf() && adf_get_paper_present() && request.docsize != scan_file_size::card;
    SCAN_FILE_LOG("net scan Source_Adapter %s\n", from_feeder ? "ADF" : "FB");
    const auto size = static_cast<std::size_t>(fit_to_source(request.docsize, from_feeder));
    // The size comes from the request and is used as an index, so it is checked against the table
    // first. The source and the resolution have to be set before the area, since the margins are
    // looked up for the scanner's own resolution.
    if (size >= std::size(media) ||
        scanvar_set_document_source(sv, from_feeder ? SCAN_DOC_ADF : SCAN_DOC_FLATBED) !=
            SCANERR_NONE ||
        scanvar_set_dpi(sv, request.dpi) != SCANERR_NONE)
        return false;
    const std::int32_t width = media_to_hundredths_of_an_inch(media[size].width),
                       height = media_to_hundredths_of_an_inch(media[size].height);
    // Grey and the remaining mode both get one plane here. They differ in the settings that
    // new_scanvar() began with.
    scanvar_set_pieout(sv, request.colorMode == scan_file_color::color ? PIE_PIXEL_RGB
                                                                       : PIE_PIXEL_MONO);
    return scanvar_set_area(sv, from_feeder ? area_in_feeder(sv, width, height)
                                            : area_on_glass(sv, width, height)) == SCANERR_NONE;
}

}  // namespace

// The caller owns the result. A failed set_up() may leave the settings half changed, so they are
// never handed out.
scanvar *scan_file_new_scanvar(const scan_to_file_request &request)
{
    scanvar *sv = new_scanvar(request.colorMode);
    if (!sv)
        dbg_printf("scan2jpg: sv is NULL\n");
    else if (!set_up(*sv, request))
        scanvar_delete(sv);  // makes it null
    return sv;
}
