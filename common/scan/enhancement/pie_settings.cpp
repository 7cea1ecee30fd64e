// pie_settings.cpp: what of a scan's settings PIE can follow.
#include "common/scan/enhancement/pie.h"

// The colour shift and the filter leave 15 rows of a strip. An output row may begin within a row,
// so it can need one more than its scale says.
constexpr std::int32_t most_rows_per_output = 14;

bool pie_uses_colorshift(const scanvar &sv)
{
    const fraction &scale = sv.pie_scale.y;
    return sv.cis_colorshift_enable &&
           !(sv.mf_enable && scale.numer * most_rows_per_output < scale.denom);
}
