// pie_settings.cpp: whether PIE can do what a scan asks for.
#include <algorithm>

#include "common/scan/enhancement/pie.h"
#include "common/scan/support/scanlog.h"

namespace {

// The colour shift and the filter leave 15 rows of a strip. An output row may begin with a part of
// a row, so it needs up to one more than its scale says.
constexpr std::int32_t smallest_shifted_scale = 14;

struct rule {
    const char *text;  // for the log
    bool (*holds)(const scanvar &sv);
};

constexpr std::uint32_t modes = 3;

constexpr rule rules[] = {
    {"a grey scan gives grey, a colour scan packed colours",
     [](const scanvar &sv) {
         if (sv.cmode == SCAN_CMODE_MONO)
             return sv.pieout == PIE_PIXEL_MONO;
         return sv.cmode == SCAN_CMODE_COLOR &&
                (sv.pieout == PIE_PIXEL_XRGB || sv.pieout == PIE_PIXEL_RGBX ||
                 sv.pieout == PIE_PIXEL_RGB);
     }},
    {"only colours are shifted",
     [](const scanvar &sv) { return !sv.cis_colorshift_enable || sv.cmode == SCAN_CMODE_COLOR; }},
    {"the colour shift has three modes",
     [](const scanvar &sv) {
         return !sv.cis_colorshift_enable ||
                (sv.cis_colorshift_round_mode < modes &&
                 std::ranges::all_of(sv.cis_colorshift_mmode,
                                     [](std::uint32_t mode) { return mode < modes; }));
     }},
    {"the scaler averages, or enlarges",
     [](const scanvar &sv) {
         const auto &[x, y] = sv.pie_scale;
         return sv.xy_scaler_mode == PIE_XY_SCALER_RAPR
                    ? x.numer <= x.denom && y.numer <= y.denom
                    : sv.xy_scaler_mode == PIE_XY_SCALER_LINEAR && x.numer >= x.denom &&
                          y.numer >= y.denom;
     }},
};

}  // namespace

SCANERR pie_check_settings(const scanvar &sv)
{
    for (const rule &each : rules) {
        if (!each.holds(sv)) {
            scanlog_print1("%s refused: %s\n", __func__, each.text);
            return SCANERR_INVALID_PARAM;
        }
    }
    return SCANERR_NONE;
}

bool pie_uses_colorshift(const scanvar &sv)
{
    const fraction &scale = sv.pie_scale.y;
    return sv.cis_colorshift_enable &&
           !(sv.mf_enable && scale.numer * smallest_shifted_scale < scale.denom);
}
