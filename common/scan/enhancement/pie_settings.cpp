// pie_settings.cpp: which of PIE's stages a scan uses.
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_color.h"
#include "common/scan/enhancement/pie_scale.h"

// The colour shift and the filter leave 15 rows of a strip. An output row may begin within a row,
// so it can need one more than its scale says.
constexpr std::int32_t most_rows_per_output = 14;

bool pie_uses_colorshift(const scanvar &sv)
{
    const fraction &scale = sv.pie_scale.y;
    return sv.cis_colorshift_enable &&
           !(sv.mf_enable && scale.numer * most_rows_per_output < scale.denom);
}

void pie_set_up_stages(const scanvar &sv, const pie_strip &strip, std::uint32_t pixels_per_row)
{
    if (strip.use_mf)
        pie_filter_setup(static_cast<std::uint32_t>(strip.mf_in), pixels_per_row);
    if (strip.use_cs) {
        piecs_setup(static_cast<std::uint32_t>(strip.cs_in),
                    {.round_mode = sv.cis_colorshift_round_mode,
                     .mmode = sv.cis_colorshift_mmode,
                     .mult = sv.cis_colorshift_mult});
        piecs_set_bypass(false);
    }
    if (sv.csc_enable)
        pie_csc_setup();
    if (sv.tcns_enable)
        pie_tcns_setup();
}
