#include "common/scan/to_host/scan_setup.h"

#include <algorithm>
#include <iterator>

#include "common/scan/client/scan_area.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::int32_t smallest_window = 10;  // in hundredths of an inch

bool is_within(std::int32_t value, std::int32_t low, std::int32_t high)
{
    return value >= low && value <= high;
}

// --- the check

bool has_good_data_type(const scan_job_settings_t &settings)
{
    if (settings.data_type == SCAN_DATA_TYPE_PLANAR &&
        (settings.sends_calibration() || settings.bits_per_pixel == 16))
        return true;
    return is_within(settings.data_type, 1, 0xFF) &&
           scancap_has_data_type(static_cast<std::uint8_t>(settings.data_type));
}

bool has_good_resolution(const scan_job_settings_t &settings)
{
    const scancap scanner = scancap_get();
    return static_cast<std::uint32_t>(settings.resolution) <=
           *std::ranges::max_element(scanner.fb_horiz_dpi);
}

bool has_good_window(const scan_job_settings_t &settings)
{
    const scan_window area = scanapp_default_settings().scannable_area;
    const auto &[top, left, bottom, right] = settings.window;
    return is_within(bottom, area.top + smallest_window, area.bottom) &&
           is_within(left, area.left, area.right) &&
           is_within(right, area.left + smallest_window, area.right) &&
           is_within(top, area.top, area.bottom) && bottom - top >= smallest_window &&
           right - left >= smallest_window;
}

scan_scale scale_of(const scan_job_settings_t &settings)
{
    return {{settings.x_numerator, settings.x_denominator},
            {settings.y_numerator, settings.y_denominator}};
}

SCANERR check_scale(const scan_job_settings_t &settings)
{
    scan_scale scale = scale_of(settings);
    for (std::int32_t term : {scale.x.numer, scale.x.denom, scale.y.numer, scale.y.denom}) {
        if (!is_within(term, 1, SCANVAR_MAX_SCALE_TERM))
            return SCANERR_INVALID_PARAM;
    }
    return scanvar_reduce_and_verify_xyscale(scale);
}

template <typename... Values>
SCANERR refuse(const char *format, Values... values)
{
    scanlog_print1(format, static_cast<long>(values)...);
    return SCANERR_INVALID_PARAM;
}

// --- the window

// Moves the area on the glass, in hundredths of an inch. The distances were measured with the
// hosts' programs: with wrong ones, a page is shifted against what the user has chosen there.
void adjust_on_flatbed(scan_rectangle &area, const scan_job_settings_t &settings)
{
    if (settings.RemoteScan) {
        area.x += 9;
        area.y += 3;
        area.height -= 4;
    }
    switch (settings.resolution) {
    case 75:
    case 150:
    case 300:
        area.x -= 1;
        break;
    case 600:
        area.x += settings.scan_type == scan_wire_color ? 1 : -1;
        break;
    }
    area.x = std::max(0, area.x);  // without a mechanism, the glass has no margin
}

SCANERR setup_scan_area(scanvar &sv, const scan_job_settings_t &settings)
{
    const auto &[top, left, bottom, right] = settings.window;
    scan_rectangle area = scan_area_for_sensor(sv, {left, top, right - left, bottom - top});
    if (sv.doc_src == SCAN_DOC_FLATBED)
        adjust_on_flatbed(area, settings);
    return scanvar_set_area(sv, area);
}

// --- source and format

SCANERR choose_document_source(scanvar &sv, const scan_job_settings_t &settings,
                               scan_setup_choice &choice)
{
    const int wanted = settings.document_source();
    const bool from_adf = scancap_get().has_adf && wanted != scan_wire_flatbed;
    choice.flatbed_chosen = !from_adf;
    choice.duplexscan = from_adf && wanted == scan_wire_feeder_by_hand;
    scanlog_print2("%s   docsrc=%d from host,duplexscan=%d\n", __func__, wanted, choice.duplexscan);
    return scanvar_set_document_source(sv, from_adf ? SCAN_DOC_ADF : SCAN_DOC_FLATBED);
}

constexpr struct {
    std::int32_t data_type;
    scan_pieout format;
} formats[] = {
    {SCAN_DATA_TYPE_XRGB, PIE_PIXEL_XRGB}, {SCAN_DATA_TYPE_PLANAR, PIE_PIXEL_PLANE},
    {SCAN_DATA_TYPE_MONO, PIE_PIXEL_MONO}, {SCAN_DATA_TYPE_RGBX, PIE_PIXEL_RGBX},
    {SCAN_DATA_TYPE_RGB, PIE_PIXEL_RGB},
};

SCANERR choose_format(scanvar &sv, const scan_job_settings_t &settings)
{
    // Mono has one format, whatever the host asks for. The rows of a remote scan become a JPEG
    // file, and the compressor takes only these two.
    const bool is_mono = settings.scan_type == scan_wire_mono;
    if (is_mono || settings.RemoteScan) {
        scanvar_set_pieout(sv, is_mono ? PIE_PIXEL_MONO : PIE_PIXEL_RGB);
        return SCANERR_NONE;
    }
    for (const auto &[data_type, format] : formats) {
        if (data_type == settings.data_type) {
            scanvar_set_pieout(sv, format);
            return SCANERR_NONE;
        }
    }
    scanlog_print1("SCAN: Invalid Scan data type value %lx\n",
                   static_cast<long>(settings.data_type));
    return SCANERR_INVALID_PARAM;
}

}  // namespace

scan_job_settings_t scanapp_default_settings()
{
    scan_job_settings_t settings;
    settings.scannable_area.bottom = scanplat_get_max_scan_length(SCAN_DOC_ADF);
    return settings;
}

SCANERR VerifySettings(const scan_job_settings_t &settings)
{
    if (settings.bits_per_pixel != 8 && settings.bits_per_pixel != 16)
        return refuse("VerifySettings bad BPP=%ld\n", settings.bits_per_pixel);
    if (!is_within(settings.scan_type, scan_wire_mono, scan_wire_unknown_type))
        return refuse("VerifySettings bad scantype=%ld\n", settings.scan_type);
    if (!has_good_data_type(settings))
        return refuse("VerifySettings bad data_type=%ld\n", settings.data_type);
    if (!is_within(settings.gamma, 10, 100))
        return refuse("VerifySettings bad gamma=%ld\n", settings.gamma);
    if (!has_good_resolution(settings))
        return refuse("VerifySettings bad resolution=%ld\n", settings.resolution);
    if (SCANERR scerr = check_scale(settings); scerr != SCANERR_NONE)
        return scerr;
    const auto &[top, left, bottom, right] = settings.window;
    if (!has_good_window(settings))
        return refuse("VerifySettings bad area=%ld,%ld,%ld,%ld\n", top, left, bottom, right);
    return SCANERR_NONE;
}

SCANERR scanapp_create_scanvar(const scan_job_settings_t &settings, bool is_phone, scanvar *&sv)
{
    using maker = scanvar *(*)();  // first for mono, then for colour
    static constexpr maker for_phones[] = {scanplat_new_phone_mono_scan_scanvar,
                                           scanplat_new_phone_color_scan_scanvar};
    static constexpr maker for_remote_computers[] = {scanplat_new_mono_scan_scanvar,
                                                     scanplat_new_pc_color_scan_scanvar};
    static constexpr maker for_computers[] = {scanplat_new_mono_scan_scanvar,
                                              scanplat_new_color_scan_scanvar};
    if (sv) {
        scanlog_print2("deleting user's previous scanvars\n");
        scanvar_delete(sv);
    }
    if (!is_within(settings.scan_type, scan_wire_mono, scan_wire_color))
        return SCANERR_INVALID_PARAM;
    const maker *makers = !settings.RemoteScan ? for_computers
                          : is_phone           ? for_phones
                                               : for_remote_computers;
    if (is_within(settings.document_source(), scan_wire_flatbed, scan_wire_feeder_by_hand))
        sv = makers[settings.scan_type]();
    if (sv)
        return SCANERR_NONE;
    scanlog_print1("out of memory for scanap scanvar\n");
    return SCANERR_OUT_OF_MEMORY;
}

SCANERR setup_scan_params(scanvar &sv, const scan_job_settings_t &settings,
                          scan_setup_choice &choice)
{
    if (settings.sends_calibration()) {
        scanvar_set_capture_cal(sv, true);
        scanlog_print2("%s cal to host enabled\n", __func__);
    }
    if (settings.skips_calibration()) {
        scanvar_set_cal_mode(sv, SCAN_CAL_MODE_OFF);
        scanlog_print2("%s disable cal for this scan\n", __func__);
    }
    choice.started_from_adf = scancap_get().has_adf && adf_get_paper_present();

    SCANERR scerr = choose_document_source(sv, settings, choice);
    if (scerr == SCANERR_NONE)
        scerr = scanvar_set_dpi(sv, static_cast<std::uint32_t>(settings.resolution));
    if (scerr == SCANERR_NONE)
        scerr = scanvar_set_xyscale(sv, scale_of(settings));
    if (scerr == SCANERR_NONE)
        scerr = scanvar_set_bpp(sv, settings.RemoteScan ? 8 : settings.bits_per_pixel);
    if (scerr == SCANERR_NONE)
        scerr = setup_scan_area(sv, settings);
    return scerr == SCANERR_NONE ? choose_format(sv, settings) : scerr;
}
