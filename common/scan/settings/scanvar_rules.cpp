// scanvar_rules.cpp: which settings a scan can run with. Hosts choose many of them, one by one, so
// they are judged together before anything starts.
#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/scan/settings/scancap.h"
#include "common/scan/settings/scanvar_parts.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scanlog.h"

namespace {

// A grey scan uses the first value only, so whatever the other two hold can't make it unfit. The
// span points into the caller's triple, which must outlive it.
template <typename T>
std::span<const T> used_colours(const scanvar &sv, const scan_triple<T> &triple)
{
    return std::span{triple}.first(sv.cmode == SCAN_CMODE_COLOR ? 3 : 1);
}

// A group that isn't valid passes unseen, since its values don't count. Both limits belong to the
// range.
template <typename T>
bool are_within(const scanvar &sv, bool valid, const scan_triple<T> &triple, T least, T most)
{
    return !valid || std::ranges::all_of(used_colours(sv, triple),
                                         [=](T value) { return value >= least && value <= most; });
}

// The source must be one that this product has. SCAN_DOC_ADF_TWO_SENSORS ends in the default case
// and is refused like an unknown value.
bool source_is_fit(const scanvar &sv)
{
    const scancap caps = scancap_get();
    switch (sv.doc_src) {
    case SCAN_DOC_FLATBED:
        return caps.has_flatbed;
    case SCAN_DOC_ADF:
        return caps.has_adf;
    case SCAN_DOC_ADF_DUPLEX:
        return caps.has_adf && caps.has_duplex;
    default:
        return false;
    }
}

// Works on a copy, which must come through the reduction equal to the original. So pie_scale has
// to be stored in its reduced form already; nothing is corrected here.
bool scale_is_fit(const scanvar &sv)
{
    scan_scale scale = sv.pie_scale;
    return scanvar_reduce_and_verify_xyscale(scale) == SCANERR_NONE && scale == sv.pie_scale;
}

// A resolution of 0, which means that none fits the settings, fails here.
bool is_hw_dpi(std::uint32_t dpi)
{
    return dpi >= 1 && dpi <= 2400;
}

// The enhancement block gives grey rows of grey scans, and packed ones of colour scans.
bool pie_format_is_fit(const scanvar &sv)
{
    // Halftoning alone is enough to make the format matter, even with use_pie off.
    if (!sv.use_pie && !sv.use_hp)
        return true;
    if (sv.cmode == SCAN_CMODE_MONO)
        return sv.pieout == PIE_PIXEL_MONO;
    return sv.pieout == PIE_PIXEL_XRGB || sv.pieout == PIE_PIXEL_RGBX || sv.pieout == PIE_PIXEL_RGB;
}

// The scaler averages whatever it doesn't enlarge.
bool scaler_is_fit(const scanvar &sv)
{
    const auto &[x, y] = sv.pie_scale;
    // The axes are judged together. At 2/1 by 1/2 the scan both shrinks and enlarges, and only
    // RAPR fits; at 2/1 by 1/1 only LINEAR does; at 1/1 by 1/1 either will do.
    bool shrinks = x.numer < x.denom || y.numer < y.denom;
    bool enlarges = x.numer > x.denom || y.numer > y.denom;
    return !sv.use_pie || (sv.xy_scaler_mode == PIE_XY_SCALER_LINEAR && !shrinks) ||
           (sv.xy_scaler_mode == PIE_XY_SCALER_RAPR && (shrinks || !enlarges));
}

// The blocks count the bytes of a row with 16 bits. So the largest scales serve small areas only.
bool row_length_is_fit(const scanvar &sv)
{
    constexpr std::int64_t longest_row = 65535;
    constexpr std::int64_t widest = 900;  // hundredths of an inch: a little more than the sensor's
    std::int64_t width = std::min<std::int64_t>(sv.user_area_hinch.width, widest);
    // For example, 850 hundredths at 600 dpi are 5100 pixels. At a scale of 4/1 they become 20400,
    // which is 61200 bytes with 24 bits a pixel and fits, but 81600 with 32 bits and doesn't. The
    // products can exceed 32 bits, hence the 64-bit type. As this divides by the scale's
    // denominator, keep it behind scale_is_fit in the table of rules.
    std::int64_t pixels =
        width * sv.hw_dpi_horiz / 100 * sv.pie_scale.x.numer / sv.pie_scale.x.denom;
    return pixels * scanvar_get_bpp(sv) / 8 <= longest_row;
}

// The resolution compared is the one asked for, not the hardware's.
bool halftone_is_fit(const scanvar &sv)
{
    return !sv.use_hp || (sv.cmode == SCAN_CMODE_MONO && (sv.dpi == 300 || sv.dpi == 600) &&
                          (sv.hp_bpp == 1 || sv.hp_bpp == 2 || sv.hp_bpp == 4));
}

bool color_shift_is_fit(const scanvar &sv)
{
    constexpr std::uint32_t last_mode = 2;  // of both kinds: see piecs_settings in pie_color.h
    return !sv.cis_colorshift_enable ||
           (sv.cmode == SCAN_CMODE_COLOR && sv.cis_colorshift_round_mode <= last_mode &&
            std::ranges::all_of(sv.cis_colorshift_mmode,
                                [](std::uint32_t mode) { return mode <= last_mode; }));
}

// White must be strictly above black in every colour used; equal levels fail, as they leave no
// range between them.
bool is_white_above_black(const scanvar &sv, const scan_triple<std::uint16_t> &white,
                          const scan_triple<std::uint16_t> &black)
{
    const std::size_t colours = used_colours(sv, white).size();
    for (std::size_t i = 0; i < colours; ++i) {
        if (white[i] <= black[i])
            return false;
    }
    return true;
}

// A pair is compared only when both of its targets are set. One alone has nothing to be compared
// with, because the calibration finds the other.
bool cal_targets_are_fit(const scanvar &sv)
{
    return (!sv.cal_white_digital_valid || !sv.cal_black_digital_valid ||
            is_white_above_black(sv, sv.cal_white_digital, sv.cal_black_digital)) &&
           (!sv.cal_white_analog_valid || !sv.cal_black_analog_valid ||
            is_white_above_black(sv, sv.cal_white_analog, sv.cal_black_analog));
}

bool clip_levels_are_fit(const scanvar &sv)
{
    // With both clips set, black needs no limit of its own: it has to lie below a white of at most
    // 255.
    constexpr std::uint16_t brightest = 255;
    return are_within<std::uint16_t>(sv, sv.white_clip_valid, sv.white_clip, 1, brightest) &&
           (!sv.white_clip_valid || !sv.black_clip_valid ||
            is_white_above_black(sv, sv.white_clip, sv.black_clip));
}

// LED times in percent, and a gain of up to ten.
bool cal_overrides_are_fit(const scanvar &sv)
{
    using value = std::uint16_t;
    // 0 is refused in all three groups. A gain of 1000 percent is tenfold, and 1001 is too much.
    return are_within<value>(sv, sv.cal_led_pwm_valid, sv.cal_led_pwm, 1, 100) &&
           are_within<value>(sv, sv.cal_led_exp_valid, sv.cal_led_exp, 1, 100) &&
           are_within<value>(sv, sv.cal_analog_gain_valid, sv.cal_analog_gain, 1, 1000);
}

struct rule {
    const char *text;  // of the halt, when the scan task gets such settings all the same
    bool (*holds)(const scanvar &sv);
};

// Both scanvar_is_fit() and scanvar_sanity() walk this table from the top, so a new rule needs
// just one entry. The cookie comes first, so that other fields are judged only in a live scanvar.
// A rule may rely on those above it.
constexpr rule rules[] = {
    {"sv->cookie==SCANVAR_COOKIE", [](const scanvar &sv) { return sv.cookie == SCANVAR_COOKIE; }},
    {"sv->cmode", [](const scanvar &sv) { return sv.cmode != SCAN_CMODE_NONE; }},
    {"sv->doc_src", source_is_fit},
    {"area.width>0 && area.height>0",
     [](const scanvar &sv) { return scan_area_is_on_glass(sv.user_area_hinch); }},
    {"sv->dpi>=75 && sv->dpi<=19200",
     [](const scanvar &sv) { return sv.dpi >= 75 && sv.dpi <= 19200; }},
    {"sv->hw_dpi_horiz>=1 && sv->hw_dpi_horiz<=2400",
     [](const scanvar &sv) { return is_hw_dpi(sv.hw_dpi_horiz); }},
    {"sv->hw_dpi_vert>=1 && sv->hw_dpi_vert<=2400",
     [](const scanvar &sv) { return is_hw_dpi(sv.hw_dpi_vert); }},
    {"sv->pie_scale", scale_is_fit},
    {"sv->pic_bpp==8||sv->pic_bpp==16",
     [](const scanvar &sv) { return sv.pic_bpp == 8 || sv.pic_bpp == 16; }},
    {"sv->pieout", pie_format_is_fit},
    {"sv->xy_scaler_mode", scaler_is_fit},
    {"sv->hp_bpp", halftone_is_fit},
    {"bytes_per_row < 65536", row_length_is_fit},
    {"sv->cis_colorshift_enable", color_shift_is_fit},
    {"sv->white_clip", clip_levels_are_fit},
    {"sv->cal_white_digital", cal_targets_are_fit},
    {"sv->cal_led_pwm", cal_overrides_are_fit},
};

}  // namespace

bool scan_area_is_on_glass(const scan_rectangle &area)
{
    // Only the corner is held against these limits. An area with x=800 and width=500 passes
    // although it reaches beyond 864, and scanvar_calc_pixel_area() cuts it to the sensor later.
    constexpr std::int32_t sensor_width = 864, longest_document = 1472;  // hundredths of an inch
    return area.x >= 0 && area.x < sensor_width && area.y >= 0 && area.y < longest_document &&
           area.width > 0 && area.height > 0;
}

bool scanvar_is_fit(const scanvar *sv)
{
    // Null is merely unfit here, whereas scanvar_sanity() halts on it.
    if (!sv)
        return false;
    for (const rule &rule : rules) {
        // The first broken rule ends the check, so the log names that one even when others are
        // broken too.
        if (!rule.holds(*sv)) {
            scanlog_print1("%s %s\n", __func__, rule.text);
            return false;
        }
    }
    return true;
}

scanvar *scanvar_sanity(scanvar *sv)
{
    DBG_ASSERT(sv);
    // These are the same rules that a client can ask about beforehand, so a scanvar that was fit
    // and hasn't changed since passes here, as long as the product's capabilities are the same.
    for (const rule &rule : rules)
        DBG_ASSERT_TEXT(rule.text, rule.holds(*sv));
    scanlog_print2("%s %p %d\n", __func__, sv, sv->id);
    return sv;
}
