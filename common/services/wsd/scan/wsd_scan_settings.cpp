/*
 * Turns a scan ticket into a settings object for the scanner. The ticket's colour picks a preset
 * maker and an output format; source, resolution, scaling, exposure and area are then written over
 * the preset. The error of the first setter that fails is kept and skips the later checked ones,
 * and it ends as a dpi of 0 in the result rather than as null.
 */
#include "common/services/wsd/scan/wsd_scan_settings.h"

#include "common/scan/client/scan_area.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/services/wsd/scan/wsd_scan_ticket.h"

namespace {

using element = wsd_scan_element;

constexpr struct {
    scanvar *(*make)();
    scan_pieout format;
} presets[] = {
    // by wsd_scan_color
    {scanplat_new_wsd_bw_scan_scanvar, PIE_PIXEL_MONO},
    {scanplat_new_wsd_gray_scan_scanvar, PIE_PIXEL_MONO},
    {scanplat_new_wsd_color_scan_scanvar, PIE_PIXEL_RGB},
};

// From -1000 to 1000, to the scanner's 0 to 200 percent.
int map_contrast_or_brightness(int value)
{
    // 0 gives 100, which is neutral, and 255 gives 1255 / 10 = 125: the division drops the rest.
    return (value + 1000) / 10;
}

void set_exposure(scanvar &sv, const wsd_scan_ticket &ticket)
{
    constexpr int more_contrast = 20;  // than the client asks for, in percent
    scanvar_set_contrast(sv, map_contrast_or_brightness(ticket[element::contrast]) + more_contrast);
    scanvar_set_brightness(sv, map_contrast_or_brightness(ticket[element::brightness]));
    // From -100 to 100, to the same 0 to 200 percent.
    scanvar_set_sharpness(sv, ticket[element::sharpness] + 100);
}

}  // namespace

scanvar_owner wsd_scanapp_set_scan_params(const wsd_scan_ticket &ticket)
{
    // The colour is an unchecked index, so the ticket must have been through
    // wsd_scan_validate_scan_ticket(), which leaves only 0 to 2 here.
    const auto &[make, format] = presets[ticket[element::color]];
    scanvar_owner sv{make()};
    if (!sv)
        return nullptr;
    scanvar_set_document_source(*sv, ticket[element::input_source] == wsd_adf ? SCAN_DOC_ADF
                                                                              : SCAN_DOC_FLATBED);
    SCANERR scerr = scanvar_set_dpi(*sv, static_cast<std::uint32_t>(ticket[element::x_resolution]));
    if (scerr == SCANERR_NONE)
        scerr = scanvar_set_xyscale(
            *sv, {{ticket[element::scaling_width], 100}, {ticket[element::scaling_height], 100}});
    // A ticket has either this, or contrast, brightness and sharpness.
    if (!ticket.at(element::auto_exposure).is_given)
        set_exposure(*sv, ticket);
    // In hundredths of an inch.
    scan_rectangle region{ticket[element::region_x] / 10, ticket[element::region_y] / 10,
                          ticket[element::region_width] / 10, ticket[element::region_height] / 10};
    // The area is worked out from the settings as they stand, so this follows the source,
    // resolution and scaling.
    if (scerr == SCANERR_NONE)
        scerr = scanvar_set_area(*sv, scan_area_for_sensor(*sv, region));
    if (scerr != SCANERR_NONE)
        sv->dpi = 0;  // makes the settings unfit
    scanvar_set_pieout(*sv, format);
    return sv;
}
