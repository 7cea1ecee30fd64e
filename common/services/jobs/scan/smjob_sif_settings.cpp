/*
 * Makes the scanvar that tells the scanner what to do for a network job, either from the client's
 * record or, without one, from defaults and the state of the feeder. Both ways start from a
 * scanvar chosen by colour mode, then set source, resolution and pixel format. The client's region
 * is also converted to hundredths of an inch and fitted by scan_area_for_sensor(); the default
 * scan keeps the area its scanvar came with.
 */
#include "common/services/jobs/scan/smjob_sif_settings.h"

#include "common/scan/client/scan_area.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/services/jobs/scan/ippscan_settings.h"
#include "common/services/jobs/smjob_log.h"

namespace {

scanvar *new_settings(escl_color mode)
{
    switch (mode) {
    case escl_black_and_white:
        return scanplat_new_smjob_mono0_scan_scanvar();
    case escl_gray8:
        return scanplat_new_smjob_mono_scan_scanvar();
    // Both colour depths get the same scan, so escl_rgb48 is treated like escl_rgb24.
    default:
        return scanplat_new_smjob_color_scan_scanvar();
    }
}

}  // namespace

scanvar *smjob_sif_scan_config_from_ippscan(const ippscan_settings_t &settings)
{
    SMJOB_LOG(LOG_INFO,
              "SMJOBSIF: show job setting is sif: res=%d,%d, color=%d,scanRegion={%d,%d,offset:%d,"
              "%d},UnitsofInch=%d,format=%d\n",
              settings.x_resolution, settings.y_resolution, settings.color_mode, settings.width,
              settings.height, settings.x_offset, settings.y_offset, settings.region_units,
              settings.document_format);
    scanvar *sv = new_settings(settings.color_mode);
    if (!sv)
        return nullptr;
    // Source and resolution are set before scan_area_for_sensor() is given the scanvar.
    scanvar_set_document_source(*sv, settings.input_source == escl_platen ? SCAN_DOC_FLATBED
                                                                          : SCAN_DOC_ADF);
    if (scanvar_set_dpi(*sv, static_cast<std::uint32_t>(settings.x_resolution)) != SCANERR_NONE)
        sv->dpi = 0;  // so that the scanvar isn't fit

    // The default height of 3550 becomes (3550 * 100 + 150) / 300 = 1183 hundredths of an inch.
    // Offsets and lengths are rounded separately.
    auto to_hinches = [&](std::int32_t length) { return settings.region_length(length, 100); };
    scan_rectangle area{to_hinches(settings.x_offset), to_hinches(settings.y_offset),
                        to_hinches(settings.width), to_hinches(settings.height)};
    SMJOB_LOG(LOG_INFO, "SMJOBSIF: scan_width=%d,scan_height=%d,scan_xoffset=%d,scan_yoffset=%d\n",
              area.width, area.height, area.x, area.y);
    area = scan_area_for_sensor(*sv, area);
    SMJOB_LOG(LOG_DEBUG, "SMJOBSIF: %s: user_x = %d,  user_y = %d\n", __func__, area.x, area.y);
    SMJOB_LOG(LOG_DEBUG, "SMJOBSIF: %s: user_width = %d,  user_height = %d\n", __func__, area.width,
              area.height);
    scanvar_set_area(*sv, area);
    // Black and white is scanned with the grey pixel format as well.
    scanvar_set_pieout(*sv, settings.is_color() ? PIE_PIXEL_RGB : PIE_PIXEL_MONO);
    return sv;
}

scanvar *smjob_sif_default_scan_config()
{
    scanvar *sv = new_settings(escl_rgb24);
    if (!sv)
        return nullptr;
    scanvar_set_pieout(*sv, PIE_PIXEL_RGB);
    const bool has_adf = scancap_get().has_adf;
    // The paper sensor is asked only if there is a feeder.
    const bool from_adf = has_adf && adf_get_paper_present();
    if (!has_adf)
        SMJOB_LOG(LOG_INFO, "SMJOBSIF: no adf - scan flatbed\n");
    else if (from_adf)
        SMJOB_LOG(LOG_INFO, "SMJOBSIF: scan adf\n");
    else
        SMJOB_LOG(LOG_INFO, "SMJOBSIF: scan flatbed\n");
    scanvar_set_document_source(*sv, from_adf ? SCAN_DOC_ADF : SCAN_DOC_FLATBED);
    scanvar_set_dpi(*sv, ippscan_settings_t::default_dpi);
    return sv;
}
