// pie_scale.h: PIE's scaler, and the arithmetic of its strips that all its users share.
//
// PIE reads strips of at most 21 rows and writes strips of at most 16. The colour shift takes 2
// rows of a strip, the filter 4, and the scaler makes a varying number of rows of the rest. The
// strip predictor says, strip by strip, which rows are read and which come out.
//
// Scales are fractions of output over input. As 16.16 numbers they hold the same ratio when the
// scaler averages (PIE_XY_SCALER_RAPR), and the step in the input for each output when it
// interpolates (PIE_XY_SCALER_LINEAR). `mode` is one of these.
//
// The functions with an `int` as result return 0: what doesn't fit is a programming error.
#pragma once

#include <cstdint>

enum scan_pieout : std::uint8_t;

constexpr int PIE_RDMA_MAX_ROWS = 21;
constexpr int PIE_WDMA_MAX_ROWS = 16;

// Rows that a stage takes of each strip: the colour shift at its end, the filter half of them at
// each end.
constexpr std::int32_t pie_colorshift_rows = 2;
constexpr std::int32_t pie_filter_rows = 4;

constexpr std::uint32_t pie_scale_one = 0x10000;  // in 16.16
constexpr std::uint32_t pie_largest_scale = 0xFFFFF;

struct pie_scale {
    std::int32_t x_numer, x_denom, y_numer, y_denom;
    std::uint32_t x_scale, y_scale;
};

struct pie_row {
    std::int32_t pixels_in, pixels_out, bytes_in, bytes_out;
};

// How many rows of a strip enter and leave each stage: colour shift (cs), filter (mf), scaler (xy).
struct pie_strip {
    std::uint8_t use_cs, use_mf, use_xy;  // set by the caller. Every scan uses the scaler
    std::int32_t rdma_in;
    std::int32_t cs_in, cs_out;
    std::int32_t mf_in, mf_out;
    std::int32_t xy_in, xy_out;
    std::int32_t wdma_out;
    std::int32_t overlap_rows;  // that colour shift and filter take
};

// Fills x_scale and y_scale from the fractions.
void pie_xy_calc_scale(pie_scale *scale, int mode);
// How many pixels, and how many rows, come out of a whole row and a whole page.
void pie_xy_calc_expected_pixels(std::int32_t pixels_in, std::uint32_t x_scale, int mode,
                                 std::int32_t *pixels_out);
void pie_xy_calc_expected_rows(std::int32_t rows_in, std::uint32_t y_scale, int mode,
                               std::int32_t *rows_out);
// Interpolating, the rows that come out of a strip.
std::int32_t pie_xy_calc_linear_mode_strip_size(std::int32_t strip_rows_in, std::uint32_t y_scale);
// The same in either mode.
std::int32_t pie_xy_calc_strip_rows_out(std::int32_t strip_rows_in, std::uint32_t y_scale,
                                        int mode);
// Interpolating, how many outputs lie before the middle of the first input: none at scale 1, one up
// to 3. Rows have the same edge.
std::int32_t pie_xy_calc_edge_pixels(std::int32_t numerator, std::int32_t denominator);
// Takes rows from `read_rows` until what comes out fits a write strip.
int pie_xy_calc_stripsize(std::int32_t *read_rows, std::uint32_t y_scale, int mode,
                          std::int32_t *write_rows);
// Fills in the rows, for the highest strip that PIE can read and write with these stages.
int pie_calc_strip(pie_strip *strip, std::uint32_t y_scale, int mode);
// `pixel_size` is 8 or 16 bits, `pieout` the format of the pixels that come out. Rows that come out
// have `extra_pad` pixels more than the scale gives, and then a multiple of 32.
void pie_xy_calc_row(std::int32_t pixels_in, int pixel_size, scan_pieout pieout,
                     const pie_scale *scale, std::int32_t extra_pad, int mode, pie_row *row);

// Rounds up to what the write channel takes.
std::int32_t pie_pad_pixels(std::int32_t pixels);
// Interpolating, how far behind the first input the first output after the edge lies, in 16.16.
std::int32_t pie_xy_first_phase(std::uint32_t scale, std::int32_t edge_pixels);

// Programs the scaler for a scan, and switches it on. `strip_rows_in` and `strip_rows_out` are what
// pie_calc_strip() gives for the scaler, and `rows_in` the page's rows. The results are
// `pixels_out`, of each row, like those of pie_xy_calc_row(), and `rows_out`, of the page.
void pie_xy_scale(const pie_scale *scale, std::int32_t pixels_in, std::int32_t strip_rows_in,
                  std::int32_t rows_in, std::int32_t extra_pad, int mode, std::int32_t *pixels_out,
                  std::int32_t strip_rows_out, std::int32_t *rows_out);

// --- the strip predictor

struct pie_strip_predictor {
    // In 16.16: what the next output still lacks, or interpolating, its place below the current
    // row.
    std::int32_t remainder;
    std::int32_t next_read_row, next_write_row;
    std::int32_t last_retired;  // the strip's first row that no output has used up
    std::int32_t strip_height;  // rows that enter the scaler
    std::int32_t step;          // the scale
    std::int32_t linear;        // 1: interpolates
};

// Page rows, first and last. The write rows are -1 while a strip has produced none.
enum { STRIP_READ_FIRST, STRIP_READ_LAST, STRIP_WRITE_FIRST, STRIP_WRITE_LAST, STRIP_BOUNDS };

void pie_strip_predictor_init(pie_strip_predictor *state, std::int32_t strip_height,
                              std::int32_t y_numer, std::int32_t y_denom, std::uint32_t y_scale,
                              int mode);
// Gives the bounds of the next strip, without the rows that colour shift and filter take.
void pie_strip_predictor_next(pie_strip_predictor *state, std::int32_t (&dma_strip)[STRIP_BOUNDS]);

// --- the block. In bypass, as after a reset, it lets the rows pass as they are.

void pie_xy_reset();
void pie_xy_set_bypass(bool on);
void pie_xy_dump();

// The scaler's place in the page, for two sensors that take turns.
struct pie_xy_context {
    std::uint32_t y_phase, x_phase, y_period;
};
void pie_xy_save_context(pie_xy_context *context);
void pie_xy_restore_context(const pie_xy_context *context);
