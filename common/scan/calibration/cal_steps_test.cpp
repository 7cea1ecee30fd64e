// cal_steps_test.cpp: the arithmetic of the calibration's steps.
#include <array>
#include <numeric>
#include <vector>

#include "common/scan/calibration/cal_analog.h"
#include "common/scan/calibration/cal_strip.h"
#include "common/scan/calibration/cal_table.h"
#include "testing/board_fixture.h"

namespace {

struct table_entry {
    std::uint32_t prnu, dsnu;
};

// A line of pixels that are all alike, but for some.
struct shading_line {
    std::vector<std::uint16_t> white, black;
    std::vector<std::uint8_t> lut;
    cal_limits limits;
    cal_statistics statistics{};

    explicit shading_line(std::size_t pixels)
        : white(pixels, 25600), black(pixels, 640), lut(lut_bytes_per_pixel * pixels)
    {
    }
    cal_error correct(cal_targets targets = {51200, 1280})
    {
        return correct_prnu_dsnu(white, black, targets, limits, lut.data(), statistics);
    }
    table_entry entry(std::size_t pixel) const
    {
        const std::uint8_t *bytes = &lut[lut_bytes_per_pixel * pixel];
        const std::uint32_t word = bytes[0] | bytes[1] << 8 | bytes[2] << 16;
        return {word >> 12, word & 0xFFF};
    }
};

}  // namespace

TEST(AnalogOffset, settles_where_black_crosses_the_target)
{
    // It starts with an offset of 9000, and looks for a black level of 5120 in steps of 1000. Once
    // black has crossed that, the offset goes back by 500 upward or by 20 downward.
    struct {
        std::vector<std::int32_t> black_levels, offsets;  // the offset after each level
        bool settles;
    } cases[] = {
        {{6000, 4800}, {8000, 8500}, true},
        {{4000, 5300}, {10000, 9980}, true},
        {{4000, 4000, 9999}, {10000, 11000, 11000}, true},  // too high to go on
        {{6000}, {8000}, false},
    };
    for (const auto &[black_levels, offsets, settles] : cases) {
        offset_search search;
        for (std::size_t i = 0; i < black_levels.size(); ++i) {
            search.step(black_levels[i]);
            EXPECT_EQ(search.offset, offsets[i]);
        }
        EXPECT_EQ(search.state == offset_search::settled, settles);
    }
}

TEST(LedDuty, follows_the_knee_within_bounds)
{
    struct {
        led_ceilings ceil;
        unsigned knee, red, green, blue;
    } cases[] = {
        // Red's 42 lies a fifth of the way from 40% to the knee at 50%.
        {{100, 200, 210, 220, 230, 240, 250}, 1, 42, 85, 80},
        {{100, 200, 300, 400, 500, 600, 700}, 6, 65, 100, 100},
        // Saturated pixels, with noise.
        {{4000, 5000, 6000, 7000, 8000, 7990, 7995}, 4, 65, 85, 80},
    };
    for (const auto &[ceil, knee, red, green, blue] : cases) {
        EXPECT_EQ(find_knee(ceil), knee);
        EXPECT_EQ(choose_duty(0, knee), red);
        EXPECT_EQ(choose_duty(1, knee), green);
        EXPECT_EQ(choose_duty(2, knee), blue);
    }
}

class CalibrationLevels : public board_test {};

TEST_F(CalibrationLevels, leave_outliers_out)
{
    std::uint16_t values[] = {10, 1, 9, 2, 8, 3, 7, 4, 6, 5};
    EXPECT_EQ(findCurveCeiling(values, 2, 3), 7);

    // Sixty rows of two columns; the second has dust on a third of them.
    std::vector<std::uint16_t> samples;
    for (std::uint16_t row = 0; row < 60; ++row)
        samples.insert(samples.end(), {row, static_cast<std::uint16_t>(row % 3 ? 500 : 9)});
    std::vector<std::uint16_t> line(2);
    average_lines(samples.data(), 60, line);
    EXPECT_EQ(line, (std::vector<std::uint16_t>{30, 500}));
    average_lines(samples.data(), 1, line);
    EXPECT_EQ(line, (std::vector<std::uint16_t>{0, 9}));
}

TEST_F(CalibrationLevels, are_taken_inside_the_strip)
{
    struct {
        std::uint32_t rows, first_white, end_white;
        cal_error result;
        std::uint32_t start, end;
    } cases[] = {
        {300, 50, 200, CALERR_NONE, 130, 190},   // before the trailing edge
        {300, 50, 110, CALERR_NONE, 60, 120},    // a narrow one: behind the leading edge
        {300, 260, 300, CALERR_NONE, 240, 300},  // the capture ends first
        {50, 0, 50, CALERR_NONE, 0, 50},         // a short one is taken whole
        {cal_most_rows + 1, 0, cal_most_rows + 1, CALERR_TOO_MANY_ROWS, 0, 0},
    };
    for (const auto &test : cases) {
        std::vector<std::uint16_t> samples;
        for (std::uint32_t row = 0; row < test.rows; ++row)
            samples.insert(samples.end(), 4,
                           row >= test.first_white && row < test.end_white ? 25000 : 5000);
        std::uint32_t start, end;
        EXPECT_EQ(find_cal_strip(samples.data(), 4, test.rows, start, end), test.result);
        EXPECT_EQ(start, test.start) << test.first_white;
        EXPECT_EQ(end, test.end) << test.first_white;
    }
}

class ShadingTable : public board_test {};

TEST_F(ShadingTable, brings_each_pixel_to_the_targets)
{
    shading_line line{3};
    line.white = {25600, 51200, 60000};  // the last one is brighter than white should be
    line.black = {640, 1280, 640};
    EXPECT_EQ(line.correct(), CALERR_NONE);
    EXPECT_EQ(line.entry(0).prnu, 1024u);            // a gain of 2
    EXPECT_EQ(line.entry(0).dsnu, (640u - 6) >> 4);  // 6: a hundredth of 1280, before the gain
    EXPECT_EQ(line.entry(1).prnu, 0u);
    EXPECT_EQ(line.entry(2).prnu, 0u);
    EXPECT_EQ(line.statistics.in_band[0], 0u);
    EXPECT_EQ(line.statistics.bad_prnu, 0u);

    // A host may want less than the sensor's own contrast.
    EXPECT_EQ(line.correct({110, 100}), CALERR_NONE);
    EXPECT_EQ(line.entry(0).prnu, 0u);
}

TEST_F(ShadingTable, marks_the_first_three_pixels_of_a_dark_cluster)
{
    shading_line line{200};
    for (std::size_t dark : {10, 11, 12, 13, 14, 100})
        line.white[dark] = line.black[dark];
    EXPECT_EQ(line.correct(), CALERR_NONE);
    for (std::size_t marked : {10, 11, 12, 100})
        EXPECT_EQ(line.entry(marked).prnu, bpr_marker) << marked;
    for (std::size_t full : {13, 14})
        EXPECT_EQ(line.entry(full).prnu, max_digital_correction - 1) << full;
    EXPECT_EQ(line.entry(15).prnu, 1024u);
    EXPECT_EQ(line.statistics.bad_prnu, 6u);
    EXPECT_EQ(line.statistics.num_clusters, 1u);
}

TEST_F(ShadingTable, fails_with_a_dead_chip)
{
    shading_line line{1000};
    std::fill_n(line.white.begin() + 100, 432, 700);
    EXPECT_EQ(line.correct(), CALERR_NONE);
    line.white[532] = 700;
    EXPECT_EQ(line.correct(), CALERR_BAD_PIXELS);
    EXPECT_EQ(line.statistics.overlong_run, 433u);
    line.limits.max_consecutive = 433;
    EXPECT_EQ(line.correct(), CALERR_NONE);
}
