// The pixel work of PIE against slow versions of it in floating point.
#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "machine/soc/scan/pie_pixels.h"
#include "machine/soc/scan/pie_scaler.h"

using namespace machine;

namespace {

using image = std::vector<std::vector<pie_sample>>;

// The fixed seed makes each run use the same samples, so a failure repeats. They spread over 0 to
// pie_levels - 1.
image random_image(std::size_t width, std::size_t height)
{
    std::minstd_rand random{1};
    image rows(height, std::vector<pie_sample>(width));
    for (auto &row : rows) {
        for (pie_sample &sample : row)
            sample = static_cast<pie_sample>(random() % pie_levels);
    }
    return rows;
}

// Expected values worked out in floating point can leave the range of a sample, where the integer
// code has to clamp.
double limit(double value)
{
    return std::clamp(value, 0.0, double{pie_brightest});
}

}  // namespace

TEST(PiePixels, convert_rgb_to_ycc)
{
    constexpr std::size_t width = 101;
    // The conversion overwrites its planes, so the input is copied for the comparison.
    image planes = random_image(width, 3), before = planes;
    constexpr unsigned fraction_bits = 12;
    constexpr int half = 1 << (fraction_bits - 1);
    // Offsets count in the matrix's own fraction of 12 bits: half is 0.5, which turns the cut of
    // the shift into rounding, and the zero of chroma is shifted up to match.
    constexpr int chroma_offset = half + (pie_chroma_zero << fraction_bits);
    // The first row sums to 4096, which is 1.0, and the other two sum to 0, so a grey pixel keeps
    // its brightness and gets neutral chroma.
    const pie_matrix to_ycc{.factors = {1225, 2404, 467, -691, -1357, 2048, 2048, -1715, -333},
                            .offsets = {half, chroma_offset, chroma_offset},
                            .shift = fraction_bits};
    pie_apply(to_ycc, {planes[0], planes[1], planes[2]});
    for (std::size_t x = 0; x < width; ++x) {
        double red = before[0][x], green = before[1][x], blue = before[2][x];
        EXPECT_NEAR(planes[0][x], 0.299 * red + 0.587 * green + 0.114 * blue, 1);
        // Chroma is checked against the luma that came out, already rounded, so the tolerance is
        // wider than that of luma.
        EXPECT_NEAR(planes[1][x], limit(pie_chroma_zero + (blue - planes[0][x]) / 1.772), 1.5);
        EXPECT_NEAR(planes[2][x], limit(pie_chroma_zero + (red - planes[0][x]) / 1.402), 1.5);
    }
}

TEST(PiePixels, filter_with_the_whole_kernel)
{
    // Only a corner of the symmetric 5x5 kernel is given, as three rows of three. The outermost
    // weight, -42, comes first and the centre, 64, last.
    pie_kernel kernel{.corner = {-42, -36, 12, -36, 64, 64, 12, 64, 64}, .shift = 8, .scale = 3121};
    // The table is indexed by difference + pie_levels, so that the most negative difference lands
    // at 0. Halving each difference moves a sample half of the way to its filtered value, which
    // the last check expects.
    for (int difference = -pie_levels; difference < pie_levels; ++difference)
        kernel.change[static_cast<std::size_t>(difference + pie_levels)] =
            static_cast<pie_sample>(difference / 2);
    constexpr std::size_t size = pie_kernel::rows, margin = pie_kernel::margin, width = 61;
    constexpr int scale_of_one = 1 << pie_kernel::scale_fraction_bits;
    // Each row has a margin at both ends, so output x is centred on column x + margin of the
    // middle row.
    image rows = random_image(width + 2 * margin, size);
    std::array<const pie_sample *, size> pointers;
    for (std::size_t i = 0; i < size; ++i)
        pointers[i] = rows[i].data();
    std::vector<pie_sample> result(width);
    pie_filter{}.apply(kernel, pointers, result);

    for (std::size_t x = 0; x < result.size(); ++x) {
        double sum = 0;
        for (std::size_t j = 0; j < size; ++j) {
            // Mirrors the indices into the corner: row 3 and column 4 become 1 and 0, which is
            // entry 1 * 3 + 0, or -36.
            for (std::size_t i = 0; i < size; ++i)
                sum += rows[j][x + i] * kernel.corner[std::min(j, 4 - j) * 3 + std::min(i, 4 - i)];
        }
        double filtered = limit(sum / (1 << kernel.shift) * kernel.scale / scale_of_one);
        double sample = rows[margin][x + margin];
        EXPECT_NEAR(result[x], limit(sample + (filtered - sample) / 2), 2);
    }
}

namespace {

// The mean of a stretch of the input, whose ends may lie inside of samples.
double mean(const image &picture, double left, double right, double top, double bottom)
{
    double sum = 0;
    // Each sample counts by the area that lies inside. From top 1.5 to bottom 3, row 1 has height
    // 0.5 and row 2 has height 1.
    for (auto y = static_cast<std::size_t>(top); y < bottom && y < picture.size(); ++y) {
        double high = std::min(bottom, y + 1.0) - std::max(top, double(y));
        for (auto x = static_cast<std::size_t>(left); x < right && x < picture[y].size(); ++x)
            sum += picture[y][x] * high * (std::min(right, x + 1.0) - std::max(left, double(x)));
    }
    // Divides by the whole area, so a part beyond the picture counts as black.
    return sum / ((right - left) * (bottom - top));
}

// Passes the picture as a single strip with only the first plane filled. The strip's rows are
// views of the picture, not copies.
image scale(pie_scaler &scaler, const pie_scaler::settings &how, image &picture)
{
    std::vector<pie_planes> strip;
    for (auto &row : picture)
        strip.push_back({row});
    image result;
    // The sink must copy each row, since the scaler reuses the buffers behind the views it gives.
    scaler.scale(how, strip,
                 [&](const pie_planes &row) { result.emplace_back(row[0].begin(), row[0].end()); });
    return result;
}

}  // namespace

TEST(PieScaler, averages_what_each_output_covers)
{
    constexpr std::size_t picture_width = 96, picture_height = 64, filled = 5;
    image picture = random_image(picture_width, picture_height);
    constexpr std::uint32_t one = pie_scaler::one;
    // One third is cut to 21845 / 65536, which makes the step slightly more than 3. So 96 pixels
    // give 31 whole outputs, not 32.
    for (std::uint32_t factor : {one, one / 2, one * 3 / 4, one / 3, one / 16}) {
        pie_scaler scaler;
        double step = double{one} / factor;
        auto width = static_cast<std::size_t>(picture_width / step);
        image result = scale(scaler,
                             {.x_factor = factor,
                              .y_factor = factor,
                              .width = width + filled,
                              .fill = {pie_brightest}},
                             picture);
        // An output row that the input fills only in part doesn't come out.
        ASSERT_NEAR(static_cast<double>(result.size()), picture_height / step, 1);
        for (std::size_t y = 0; y < result.size(); ++y) {
            for (std::size_t x = 0; x < width; ++x)
                ASSERT_NEAR(result[y][x],
                            mean(picture, x * step, (x + 1) * step, y * step, (y + 1) * step), 4)
                    << factor << ": " << x << ", " << y;
            // The columns behind the scaled width must hold the fill value. They also make the
            // scaler copy rows at factor one instead of passing them through.
            EXPECT_EQ(result[y].back(), pie_brightest);
        }
    }
}

TEST(PieScaler, interpolates_a_ramp_without_steps)
{
    image ramp(16, std::vector<pie_sample>(32));
    for (std::size_t y = 0; y < ramp.size(); ++y) {
        for (std::size_t x = 0; x < ramp[y].size(); ++x)
            ramp[y][x] = static_cast<pie_sample>(16 * x + 16 * y);
    }
    // Twice as large. The first output row, and the first pixel after the edge pixel, lie a quarter
    // of a sample behind the ramp's first one.
    pie_scaler scaler;
    scaler.phase = pie_scaler::one / 4;
    image result = scale(scaler,
                         {.interpolates = true,
                          .x_factor = pie_scaler::one / 2,
                          .y_factor = pie_scaler::one / 2,
                          .x_phase = pie_scaler::one / 4,
                          .edge_pixels = 1,
                          .width = 64},
                         ramp);
    // The 16 rows form 15 pairs, and each gives outputs at 1/4 and 3/4 between its rows.
    ASSERT_EQ(result.size(), 2 * (ramp.size() - 1));
    for (std::size_t y = 0; y < result.size(); ++y) {
        // Pixel 0 is the edge pixel, and pixel 63 would lie at 31.25, behind the last sample, so
        // both are left out. Pixel 1 lies at 0.25, where the ramp has risen by 4 = 8 * (1 - 0.5).
        for (std::size_t x = 1; x < 63; ++x)
            ASSERT_NEAR(result[y][x], 8 * (x - 0.5) + 8 * (y + 0.5), 1) << x << ", " << y;
    }
}
