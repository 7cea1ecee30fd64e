// pipe_rows.cpp: how many rows the sensor must deliver, so that PIE gives all rows of a scan.
//
// PIE reads strips of a fixed height, and its scaler turns each into a varying number of rows. So
// the sensor delivers whole strips, up to the one that holds the last row.
#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scanlog.h"

namespace {

using strip_bounds = std::int32_t[STRIP_BOUNDS];

// The strip with the last row that the page needs.
void find_last_strip(pie_strip_predictor &predictor, std::int32_t expected_rows,
                     strip_bounds &strip)
{
    constexpr int most_strips = 100'000;
    int num_strips = 0;
    do {
        pie_strip_predictor_next(&predictor, strip);
        ++num_strips;
        DBG_ASSERT_TEXT("num_strips<100000", num_strips < most_strips);
    } while (strip[STRIP_READ_LAST] < expected_rows - 1);
    scanlog_print2("%s done strip=[%d,%d][%d,%d] num_strips=%d\n", __func__,
                   strip[STRIP_READ_FIRST], strip[STRIP_READ_LAST], strip[STRIP_WRITE_FIRST],
                   strip[STRIP_WRITE_LAST], num_strips);
}

std::int32_t round_up(std::int32_t rows, std::int32_t unit)
{
    return (rows + unit - 1) / unit * unit;
}

}  // namespace

pie_scale pipe_get_scale(const scanvar &sv)
{
    const auto &[x, y] = sv.pie_scale;
    pie_scale scale{x.numer, x.denom, y.numer, y.denom};
    pie_xy_calc_scale(&scale, sv.xy_scaler_mode);
    return scale;
}

pie_strip pipe_get_strip(const scanvar &sv, const pie_scale &scale)
{
    pie_strip strip{.use_cs = pie_uses_colorshift(sv), .use_mf = sv.mf_enable, .use_xy = true};
    pie_calc_strip(&strip, scale.y_scale, sv.xy_scaler_mode);
    return strip;
}

pipe_rows pipe_calc_rows(std::uint32_t expected_rows)
{
    const scanvar &sv = scanvar_current();
    const int mode = sv.xy_scaler_mode;
    const pie_scale scale = pipe_get_scale(sv);
    const pie_strip strip = pipe_get_strip(sv, scale);
    const auto expected = static_cast<std::int32_t>(expected_rows);
    const auto rows_out = [&](std::int32_t rows_in) {
        std::int32_t rows;
        pie_xy_calc_expected_rows(rows_in, scale.y_scale, mode, &rows);
        return rows;
    };

    pie_strip_predictor predictor;
    pie_strip_predictor_init(&predictor, strip.xy_in, scale.y_numer, scale.y_denom, scale.y_scale,
                             mode);
    strip_bounds last;
    find_last_strip(predictor, expected, last);
    const auto client_rows_out = static_cast<std::int32_t>(static_cast<std::int64_t>(expected) *
                                                           scale.y_numer / scale.y_denom);
    scanlog_print2("%s client_rows_out=%d\n", __func__, client_rows_out);
    // The scale is rounded down, so a row may be missing.
    while (std::min(rows_out(last[STRIP_READ_LAST] + 1), predictor.next_write_row) <
           client_rows_out) {
        pie_strip_predictor_next(&predictor, last);
        scanlog_print2("run another strip to meet expected rows\n");
        scanlog_print2("new last strip=[%d,%d][%d,%d]\n", last[STRIP_READ_FIRST],
                       last[STRIP_READ_LAST], last[STRIP_WRITE_FIRST], last[STRIP_WRITE_LAST]);
    }
    const std::int32_t last_row = last[STRIP_READ_LAST];
    const std::int32_t needed = round_up(strip.overlap_rows + last_row + 1, strip.rdma_in);
    scanlog_print2("%s in=%d out=%d expected=%d needed=%d lrls=%d\n", __func__, strip.rdma_in,
                   strip.wdma_out, expected, needed, last_row);
    return {.scanner = static_cast<std::uint32_t>(needed),
            .pie = static_cast<std::uint32_t>(last_row + 1)};
}
