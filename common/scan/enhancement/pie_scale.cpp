// pie_scale.cpp: the arithmetic of scales and strips. pie_scaler.cpp programs the block.
#include "common/scan/enhancement/pie_scale.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/enhancement/pie.h"
#include "common/scan/support/scanlog.h"

namespace {

// Scales have 16 bits behind the point: ratio() turns 3 to 2 into 98304.
constexpr std::uint32_t one = pie_scale_one;
constexpr std::int32_t signed_one = one;
constexpr std::int32_t pixels_out_unit = 32;

// Rounds down: 1 to 3 gives 21845. The shift is done in 32 signed bits, so the numerator must stay
// below 32768.
std::uint32_t ratio(std::int32_t numer, std::int32_t denom)
{
    return static_cast<std::uint32_t>((numer << 16) / denom);
}

std::uint32_t ratio_rounded_up(std::int32_t numer, std::int32_t denom)
{
    return static_cast<std::uint32_t>(((numer << 16) + denom - 1) / denom);
}

}  // namespace

// The modes use opposite ratios. Linear mode holds the input distance between two outputs, the
// other mode the share of an output that one input fills. So double size in linear mode and half
// size in the other both give 32768.
void pie_xy_calc_scale(pie_scale *scale, int mode)
{
    if (mode == PIE_XY_SCALER_LINEAR) {
        scale->x_scale = ratio(scale->x_denom, scale->x_numer);
        scale->y_scale = ratio(scale->y_denom, scale->y_numer);
    } else {
        // With a scale that is a little too small, the row's last pixel would never be complete.
        scale->x_scale = ratio_rounded_up(scale->x_numer, scale->x_denom);
        scale->y_scale = ratio(scale->y_numer, scale->y_denom);
    }
    DBG_ASSERT_TEXT("PIE_SCALE_SCALEX_SCALE(scale->x_scale)==scale->x_scale",
                    scale->x_scale <= pie_largest_scale);
    DBG_ASSERT_TEXT("PIE_SCALE_SCALEY_SCALE(scale->y_scale)==scale->y_scale",
                    scale->y_scale <= pie_largest_scale);
}

void pie_xy_calc_expected_pixels(std::int32_t pixels_in, std::uint32_t x_scale, int mode,
                                 std::int32_t *pixels_out)
{
    DBG_ASSERT(pixels_in > 0);
    auto wide = static_cast<std::uint64_t>(pixels_in);
    // Needs 64 bits, as a row of 32768 pixels or more would overflow the signed shift. Linear, 100
    // pixels at 32768 give 200. In the other mode, 3 pixels at a third give 3 * 21846 >> 16 = 1;
    // with 21845 it would be 0.
    std::uint64_t llpout =
        mode == PIE_XY_SCALER_LINEAR ? (wide << 16) / x_scale : wide * x_scale >> 16;
    DBG_ASSERT_TEXT("(unsigned long)(llpout>>32)==0", llpout >> 32 == 0);
    *pixels_out = static_cast<std::int32_t>(llpout);
    scanlog_print2("%s scale=%llu pin=%llu pout=%llu\n", __func__, std::uint64_t{x_scale}, wide,
                   llpout);
}

// Linear, 10 rows at double size give (655360 - 65536) / 32768 = 18 rows, not 20. Averaged to
// half, 10 rows give 5.
void pie_xy_calc_expected_rows(std::int32_t rows_in, std::uint32_t y_scale, int mode,
                               std::int32_t *rows_out)
{
    DBG_ASSERT(rows_in > 0);
    auto wide = static_cast<std::uint64_t>(rows_in);
    // Mode 0 leaves *rows_out as it is. Only the debug command "scan ds set force_scaler 0" asks
    // for that mode.
    if (mode == PIE_XY_SCALER_RAPR)
        *rows_out = static_cast<std::int32_t>(wide * y_scale >> 16);
    else if (mode == PIE_XY_SCALER_LINEAR)  // the last row has none below it
        *rows_out = static_cast<std::int32_t>(((wide << 16) - one) / y_scale);
}

// Rounds up, so a scale that was itself rounded down can add a row: 13 rows at three times the
// size, 21845, give 40 and not 39.
std::int32_t pie_xy_calc_linear_mode_strip_size(std::int32_t strip_rows_in, std::uint32_t y_scale)
{
    return static_cast<std::int32_t>(
        (static_cast<std::uint32_t>(strip_rows_in) * one + y_scale - 1) / y_scale);
}

std::int32_t pie_xy_calc_strip_rows_out(std::int32_t strip_rows_in, std::uint32_t y_scale, int mode)
{
    if (mode == PIE_XY_SCALER_LINEAR)
        return pie_xy_calc_linear_mode_strip_size(strip_rows_in, y_scale);
    return static_cast<std::int32_t>(y_scale) * strip_rows_in / signed_one;
}

std::int32_t pie_xy_calc_edge_pixels(std::int32_t numerator, std::int32_t denominator)
{
    DBG_ASSERT(numerator >= denominator);
    // Half of what the enlargement has beyond 1, then rounded up to whole pixels: four times gives
    // 1.5 and so 2, the same size gives 0. The check above keeps the unsigned subtraction from
    // wrapping, and the limit of 15 allows up to 31 times.
    std::uint32_t beyond = (ratio(numerator, denominator) - one) >> 1;
    auto edge_pixels = static_cast<std::int32_t>((beyond + one - 1) / one);
    DBG_ASSERT(edge_pixels >= 0 && edge_pixels <= 15);
    return edge_pixels;
}

int pie_xy_calc_stripsize(std::int32_t *read_rows, std::uint32_t y_scale, int mode,
                          std::int32_t *write_rows)
{
    std::int32_t rows = *read_rows;
    DBG_ASSERT_TEXT_VALUE("*read_stripsize>0 && *read_stripsize<=PIE_RDMA_MAX_ROWS",
                          rows > 0 && rows <= PIE_RDMA_MAX_ROWS, rows);
    // Takes rows off the input until the output fits the write side; at double size each one
    // removed saves two. Halts if not even one row fits.
    while (pie_xy_calc_strip_rows_out(rows, y_scale, mode) > PIE_WDMA_MAX_ROWS) {
        --rows;
        DBG_ASSERT_TEXT("*read_stripsize>0", rows > 0);
    }
    *read_rows = rows;
    *write_rows = pie_xy_calc_strip_rows_out(rows, y_scale, mode);
    // A strong reduction can leave nothing to write: 16 rows at a twentieth average to 0 rows,
    // which halts here.
    DBG_ASSERT_TEXT_VALUE("*write_stripsize>0 && *write_stripsize<=PIE_WDMA_MAX_ROWS",
                          *write_rows > 0, *write_rows);
    return 0;
}

// Works backwards from the scaler. Colour shift and filter use up rows, so the scaler gets what
// they leave of the largest read strip, and their rows are added again to find what each earlier
// stage must receive.
int pie_calc_strip(pie_strip *strip, std::uint32_t y_scale, int mode)
{
    const std::int32_t cs = strip->use_cs ? pie_colorshift_rows : 0;
    const std::int32_t mf = strip->use_mf ? pie_filter_rows : 0;
    strip->overlap_rows = cs + mf;
    strip->xy_in = PIE_RDMA_MAX_ROWS - cs - mf;
    // Without the scaler both stay 0, so wdma_out gives no strip height then.
    strip->xy_out = strip->wdma_out = 0;
    if (strip->use_xy) {
        pie_xy_calc_stripsize(&strip->xy_in, y_scale, mode, &strip->xy_out);
        strip->wdma_out = strip->xy_out;
    }
    // Taken from xy_in only now, because fitting the output may have reduced it: 3 rows fewer
    // there are 3 fewer to read.
    strip->mf_out = strip->xy_in;
    strip->mf_in = strip->cs_out = strip->xy_in + mf;
    strip->cs_in = strip->rdma_in = strip->cs_out + cs;
    return 0;
}

void pie_xy_calc_row(std::int32_t pixels_in, int pixel_size, scan_pieout pieout,
                     const pie_scale *scale, std::int32_t extra_pad, int mode, pie_row *row)
{
    scanlog_print2("%s ppr=%d psize=%d pout=%d\n", __func__, pixels_in, pixel_size, pieout);
    DBG_ASSERT_TEXT("scale->x_scale!=0",
                    scale->x_scale != 0 && scale->x_scale <= pie_largest_scale);
    DBG_ASSERT_TEXT("pixel_size==16", pixel_size == 8 || pixel_size == 16);
    std::int32_t pixels;
    pie_xy_calc_expected_pixels(pixels_in, scale->x_scale, mode, &pixels);
    row->pixels_in = pixels_in;
    // Memory rows are padded, so bytes_out can exceed what the picture fills: 2550 pixels take the
    // room of 2560.
    row->pixels_out = pie_pad_pixels(pixels + extra_pad);
    row->bytes_in = pixels_in * pixel_size / 8;
    row->bytes_out = row->pixels_out * static_cast<std::int32_t>(pie_bytes_per_pixel(pieout));
}

// Rounds up to a multiple of 32: 100 becomes 128, while 96 and 0 stay.
std::int32_t pie_pad_pixels(std::int32_t pixels)
{
    return (pixels + pixels_out_unit - 1) / pixels_out_unit * pixels_out_unit;
}

// --- the strip predictor

void pie_strip_predictor_init(pie_strip_predictor *state, std::int32_t strip_height,
                              std::int32_t y_numer, std::int32_t y_denom, std::uint32_t y_scale,
                              int mode)
{
    *state = {.remainder = signed_one,
              .strip_height = strip_height,
              .step = static_cast<std::int32_t>(y_scale)};
    // When averaging, the remainder is what the current output row still lacks, so it starts at a
    // whole row.
    if (mode != PIE_XY_SCALER_LINEAR)
        return;
    state->linear = 1;
    state->remainder = pie_xy_first_phase(y_scale, pie_xy_calc_edge_pixels(y_numer, y_denom));
    scanlog_print2("strip predictor remainder initialized to %d\n", state->remainder);
}

std::int32_t pie_xy_first_phase(std::uint32_t scale, std::int32_t edge_pixels)
{
    // The scale is rounded down, so at three times the size, or another odd number, the result
    // would be just below 0.
    constexpr std::int32_t half = signed_one / 2;
    // Double size, with a scale of 32768 and 1 edge pixel, starts at 16384, a quarter of a row.
    // Three times gives 21845 + 10922 - 32768 = -1, which becomes 0.
    return std::max(static_cast<std::int32_t>(scale) * edge_pixels +
                        static_cast<std::int32_t>(scale / 2) - half,
                    0);
}

namespace {

// One step of the scaler, at an input row.
struct scaler_step {
    bool finishes_output;  // an output row comes out
    bool finishes_input;   // the next step is at the next input row
};

// Each input row fills `step` of an output row. At half size the remainder goes from 65536 to
// 32768, and the second row then finishes output and input together. If a row fills more than is
// lacking, it finishes the output first and stays for another step, which gives its rest to the
// next output.
scaler_step average_row(pie_strip_predictor &state, std::int32_t row)
{
    scaler_step result{.finishes_output = state.remainder <= state.step,
                       .finishes_input = state.remainder >= state.step};
    if (result.finishes_output) {
        // Counts the rows that are used up. One that was only partly used is not among them, as
        // the next output needs it too.
        state.last_retired = state.remainder == state.step ? row + 1 : row;
        state.remainder += signed_one;
    }
    if (result.finishes_input)
        state.remainder -= state.step;
    return result;
}

// Here the remainder is the position between two input rows. At double size it goes from 16384 to
// 49152 and then to 81920, which passes 65536: two outputs, then the next input row with 16384
// again.
scaler_step interpolate_row(pie_strip_predictor &state)
{
    scaler_step result{.finishes_output = true, .finishes_input = true};
    if (state.step < signed_one) {
        state.remainder += state.step;
        result.finishes_input = state.remainder > signed_one;
    } else {
        result.finishes_output = state.remainder <= signed_one;
        if (result.finishes_output)
            state.remainder += state.step;
    }
    if (result.finishes_input)
        state.remainder -= signed_one;
    return result;
}

}  // namespace

// Gives the rows that the next strip reads and writes, last ones included, and moves the state on,
// so it must be called once per strip, in order. It doesn't know the picture's height, so the rows
// can run past its end.
void pie_strip_predictor_next(pie_strip_predictor *state, std::int32_t (&dma_strip)[STRIP_BOUNDS])
{
    const std::int32_t height = state->strip_height;
    const std::int32_t first = state->next_read_row;
    dma_strip[STRIP_READ_FIRST] = first;
    dma_strip[STRIP_READ_LAST] = first + height - 1;
    // Stays -1 if the strip finishes no output row.
    dma_strip[STRIP_WRITE_FIRST] = dma_strip[STRIP_WRITE_LAST] = -1;

    // Interpolating, the first row repeats the last one of the strip before.
    std::int32_t row = state->linear ? 1 : 0;
    while (row < height) {
        scaler_step step = state->linear ? interpolate_row(*state) : average_row(*state, row);
        if (step.finishes_output) {
            if (dma_strip[STRIP_WRITE_FIRST] == -1)
                dma_strip[STRIP_WRITE_FIRST] = state->next_write_row;
            dma_strip[STRIP_WRITE_LAST] = state->next_write_row++;
        }
        if (step.finishes_input)
            ++row;
    }
    if (state->linear) {
        // Strips overlap by one row: with a height of 13, rows 0 to 12 are followed by 12 to 24.
        state->next_read_row = first + height - 1;
    } else {
        // The rows behind the last output are read again with the next strip.
        state->next_read_row = first + state->last_retired;
        // Takes back what the rows to be read again had filled, or they would count twice. At half
        // size with 5 rows, the last output ends after row 3, and row 4 leaves 32768. Adding 32768
        // restores 65536, and the next strip starts at row 4.
        state->remainder += state->step * (row - state->last_retired);
    }
}
