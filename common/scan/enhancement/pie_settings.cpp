// pie_settings.cpp: which of PIE's stages a scan uses.
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_color.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/enhancement/piems_dma.h"

// What the colour shift and the filter leave of a strip, less one: an output row may begin within a
// row, so it can need one more than its scale says.
constexpr std::int32_t most_rows_per_output =
    PIE_RDMA_MAX_ROWS - pie_colorshift_rows - pie_filter_rows - 1;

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

void pie_set_up_strips(const pie_strip &strip, const pie_scale &scale)
{
    piems_rdma_set_scaler_strip(strip.xy_in, scale.y_numer, scale.y_denom, scale.y_scale);
    if (strip.use_cs)
        piems_rdma_set_cs_pad();
    if (strip.use_mf) {
        constexpr std::int32_t above_page = -pie_filter_rows / 2;
        constexpr std::int32_t first_rows[] = {above_page, above_page, above_page};
        piems_rdma_set_mf_pad();
        piems_rdma_set_first_rows(first_rows);
    }
}
