// pie_test.cpp: strip by strip, PIE makes of a picture what the same stages make of the whole.
#include <cmath>
#include <random>

#include "common/scan/enhancement/pie_color.h"
#include "common/scan/enhancement/pie_fixture.h"
#include "common/scan/quality/class_table.h"
#include "common/scan/quality/tables.h"

namespace {

// Waves in both directions, so that a row out of place shows. Each plane has its own.
sensor_picture waves(std::uint32_t width, std::uint32_t height, std::uint32_t planes)
{
    sensor_picture picture{width, height, planes};
    for (std::uint32_t plane = 0; plane < planes; ++plane) {
        for (std::uint32_t y = 0; y < height; ++y) {
            for (std::uint32_t x = 0; x < width; ++x)
                picture.row(plane, y)[x] =
                    static_cast<std::uint16_t>(32768 + 12000 * std::sin(x * (0.11 + plane * 0.02)) +
                                               14000 * std::sin(y * (0.07 + plane * 0.01)));
        }
    }
    return picture;
}

scanvar *new_scan(scan_cmode cmode, scan_scale scale = {{1, 1}, {1, 1}})
{
    scanvar *sv = scanvar_new();
    sv->cmode = cmode;
    sv->use_pie = true;
    sv->pieout = cmode == SCAN_CMODE_COLOR ? PIE_PIXEL_RGB : PIE_PIXEL_MONO;
    EXPECT_EQ(scanvar_set_xyscale(*sv, scale), SCANERR_NONE);
    return sv;
}

// --- the same work on a whole picture, one sample at a time

using plane = std::vector<std::vector<double>>;  // rows of samples from 0 to 1
using picture = std::array<plane, 3>;

picture as_fractions(sensor_picture &from)
{
    picture result;
    for (std::uint32_t i = 0; i < from.planes; ++i) {
        for (std::uint32_t y = 0; y < from.height; ++y) {
            std::span row{from.row(i, y), from.width};
            auto &to = result[i].emplace_back();
            for (double sample : row)
                to.push_back(sample / 65535);
        }
    }
    return result;
}

// Mixes so much of the next row (neighbour 1) or the previous one (-1) into each. The first row and
// the last have only one, and are lost.
plane shift_rows(const plane &from, int neighbour, double share)
{
    plane result;
    for (std::size_t y = 1; y + 1 < from.size(); ++y) {
        auto &row = result.emplace_back(from[y]);
        for (std::size_t x = 0; x < row.size(); ++x)
            row[x] += share * (from[y + static_cast<std::size_t>(neighbour)][x] - row[x]);
    }
    return result;
}

// The kernel has 5 x 5 factors, of which the upper left quarter is given, with both axes. The
// result gets `strength` of the filter's effect. Two rows at each end are lost.
plane filter(const plane &from, const scan_matrix &corner, double scale, double strength)
{
    plane result;
    for (std::size_t y = 2; y + 2 < from.size(); ++y) {
        auto &row = result.emplace_back(from[y]);
        for (int x = 0; x < static_cast<int>(row.size()); ++x) {
            double sum = 0;
            for (int j = -2; j <= 2; ++j) {
                for (int i = -2; i <= 2; ++i) {
                    int column = std::clamp(x + i, 0, static_cast<int>(row.size()) - 1);
                    sum +=
                        from[y + static_cast<std::size_t>(j)][static_cast<std::size_t>(column)] *
                        corner[static_cast<std::size_t>((2 - std::abs(j)) * 3 + 2 - std::abs(i))];
                }
            }
            auto &sample = row[static_cast<std::size_t>(x)];
            sample += strength * (std::clamp(sum * scale, 0.0, 1.0) - sample);
        }
    }
    return result;
}

// The mean of an area whose edges may lie within pixels.
double mean(const plane &from, double left, double right, double top, double bottom)
{
    double sum = 0;
    for (auto y = static_cast<std::size_t>(top); y < bottom && y < from.size(); ++y) {
        double high = std::min(bottom, y + 1.0) - std::max(top, double(y));
        for (auto x = static_cast<std::size_t>(left); x < right && x < from[y].size(); ++x)
            sum += from[y][x] * high * (std::min(right, x + 1.0) - std::max(left, double(x)));
    }
    return sum / ((right - left) * (bottom - top));
}

class PieStrips : public pie_test {};

}  // namespace

TEST_F(PieStrips, leave_a_picture_as_it_is)
{
    sensor_picture from = waves(96, 400, 1);
    scanvar *sv = new_scan(SCAN_CMODE_MONO);
    for (std::uint32_t rows_per_buffer : {16u, 21u, 50u}) {
        finished_picture result = enhance(sv, from, rows_per_buffer);
        ASSERT_EQ(result.rows(), 400u);
        for (std::uint32_t y = 0; y < 400; ++y) {
            for (std::uint32_t x = 0; x < 96; ++x)
                ASSERT_EQ(result.at(x, y), from.row(0, y)[x] >> 8) << x << ", " << y;
        }
    }
    scanvar_delete(sv);
}

// Each stage is on, and no strip's border shows.
TEST_F(PieStrips, make_the_picture_that_the_stages_make_of_the_whole)
{
    constexpr fraction two_thirds{2, 3};
    constexpr std::uint32_t third_in_32nds = 11;
    constexpr double third = third_in_32nds / 32.0;
    // The factors are divided by 2^shift, and multiplied by so many 2048ths: their sum becomes 1.
    constexpr scan_matrix kernel{-42, -36, 12, -36, 64, 64, 12, 64, 64};
    constexpr std::int32_t kernel_shift = 8, kernel_scale = 3121;
    scanvar *sv = new_scan(SCAN_CMODE_COLOR, {two_thirds, two_thirds});
    sv->cis_colorshift_enable = true;
    sv->cis_colorshift_round_mode = 1;  // as scans have it
    sv->cis_colorshift_mmode = {piecs_next_row, piecs_no_row, piecs_previous_row};
    sv->cis_colorshift_mult = {third_in_32nds, 0, third_in_32nds};
    sv->csc_enable = true;
    // Red and blue change places. 16384 is 1.
    sv->csc_rgb_matrix = {0, 0, 16384, 0, 16384, 0, 16384, 0, 0};
    sv->csc_rgbycc_matrix = quality_class::rgb_to_ycc;
    sv->csc_yccrgb_matrix = quality_class::ycc_to_rgb;
    sv->csc_rgb_lut_valid = true;
    uint32_array_ensure(sv->csc_rgb_lut_valid, sv->csc_rgb_lut, PIE_CSC_RGB_LUT_SIZE);
    for (std::uint32_t i = 0; i < PIE_CSC_RGB_LUT_SIZE; ++i)
        sv->csc_rgb_lut.data[i] = 1023 - std::min(4 * i, 1023u);  // a negative
    sv->mf_enable = sv->mf_enable_var_coeff = sv->mf_ai_lut_valid = true;
    uint32_array_ensure(sv->mf_ai_lut_valid, sv->mf_ai_lut, PIE_FILTER_LUT_SIZE);
    constexpr std::int32_t gain = -16;
    constexpr double filter_strength = (32 + gain) / 32.0;
    constexpr std::uint32_t gain_byte = static_cast<std::uint8_t>(gain);
    std::ranges::fill(sv->mf_ai_lut.entries(),
                      gain_byte << gains_y_bit | gain_byte << gains_chroma_bit);
    sv->mf_var_coeff_y = kernel;
    sv->mf_var_coeff_y_shift = kernel_shift;
    sv->mf_var_coeff_y_sf = kernel_scale;
    sv->mf_var_coeff_chroma = {0, 0, 0, 0, 0, 0, 0, 0, 64};  // leaves it as it is
    sv->mf_var_coeff_chroma_shift = 6;
    sv->mf_var_coeff_chroma_sf = 2048;

    sensor_picture from = waves(288, 306, 3);
    finished_picture result = enhance(sv, from);
    // The stages before the scaler leave 300 rows. The scale is a little below two thirds.
    ASSERT_EQ(result.rows(), 199u);

    picture whole = as_fractions(from);
    // Red and blue change places here.
    whole = {shift_rows(whole[2], -1, third), shift_rows(whole[1], 1, 0),
             shift_rows(whole[0], 1, third)};
    plane luma = whole[0];
    for (std::size_t y = 0; y < luma.size(); ++y) {
        for (std::size_t x = 0; x < luma[y].size(); ++x) {
            for (plane &color : whole)
                color[y][x] = 1 - color[y][x];
            luma[y][x] = 0.299 * whole[0][y][x] + 0.587 * whole[1][y][x] + 0.114 * whole[2][y][x];
        }
    }
    plane sharp =
        filter(luma, kernel, kernel_scale / 2048.0 / (1 << kernel_shift), filter_strength);
    for (std::size_t color = 0; color < 3; ++color) {
        plane &to = whole[color];
        for (std::size_t y = 0; y < sharp.size(); ++y) {
            for (std::size_t x = 0; x < sharp[y].size(); ++x)
                to[y][x] = std::clamp(to[y + 2][x] + sharp[y][x] - luma[y + 2][x], 0.0, 1.0);
        }
    }
    for (std::uint32_t y = 0; y < result.rows(); ++y) {
        for (std::uint32_t x = 0; x < from.width * 2 / 3; ++x) {
            for (std::uint32_t color = 0; color < 3; ++color)
                ASSERT_NEAR(
                    result.at(x, y, color),
                    255 * mean(whole[color], x * 1.5, x * 1.5 + 1.5, y * 1.5, y * 1.5 + 1.5), 2.5)
                    << x << ", " << y << ", " << color;
        }
    }
    scanvar_delete(sv);
}

// Any scale, height and choice of stages gives the rows that were announced.
TEST_F(PieStrips, fit_every_scale)
{
    constexpr fraction scales[] = {{1, 16}, {1, 15}, {2, 29}, {1, 14},  {1, 4}, {1, 3}, {99, 200},
                                   {3, 4},  {9, 10}, {1, 1},  {11, 10}, {4, 3}, {2, 1}, {8, 1}};
    constexpr struct {
        bool shift, filter;
    } stages[] = {{false, false}, {false, true}, {true, false}, {true, true}};
    std::minstd_rand random{1};
    for (fraction scale : scales) {
        for (auto [shift, filter] : stages) {
            const bool scaler_alone = !shift && !filter;
            const fraction x_scale = scaler_alone ? scales[random() % std::size(scales)] : scale;
            scanvar *sv = new_scan(SCAN_CMODE_COLOR, {x_scale, scale});
            sv->cis_colorshift_enable = shift;
            sv->mf_enable = filter;
            sensor_picture from{32, 60 + static_cast<std::uint32_t>(random() % 200), 3};
            std::ranges::fill(from.samples, 0xFFFF);
            finished_picture result = enhance(sv, from);
            EXPECT_EQ(std::ranges::count(result.bytes, 0xFF), std::ssize(result.bytes))
                << scale.numer << "/" << scale.denom << ", colour shift " << shift << ", filter "
                << filter;
            scanvar_delete(sv);
        }
    }
}

// Each keeps its place in its page while the other has the block.
TEST_F(PieStrips, of_two_sensors_take_turns)
{
    scanvar *sv = new_scan(SCAN_CMODE_MONO, {{2, 3}, {2, 3}});
    for (std::uint32_t height : {60u, 700u}) {
        sensor_picture sides[] = {waves(96, height, 1), waves(96, height, 1)};
        for (std::uint16_t &sample : sides[1].samples)
            sample = static_cast<std::uint16_t>(65535 - sample);
        std::vector<finished_picture> together = enhance(sv, sides);
        for (std::size_t i = 0; i < 2; ++i)
            EXPECT_EQ(together[i].bytes, enhance(sv, sides[i]).bytes) << "sensor " << i;
    }
    scanvar_delete(sv);
}
