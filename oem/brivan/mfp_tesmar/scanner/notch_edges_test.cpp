/*
 * Draws pictures of a dark mark that reaches in from the lower left, and runs both edge searches
 * on each. A mark_case gives the brightness, place and blur of the mark and says which search
 * should succeed; draw() makes the picture from it with mix(). An edge that is found may be off by
 * the width of the blur, so a sharp one must be met exactly.
 */
#include "oem/brivan/mfp_tesmar/scanner/notch_edges.h"

#include <algorithm>
#include <vector>

#include "testing/board_fixture.h"

namespace {

struct mark_case {
    const char *name;
    std::uint8_t white = 220, black = 20;
    // The mark covers the columns before `right`, from row `upper` on.
    unsigned upper = 75, right = 110;
    unsigned blur = 0;  // rows and columns over which an edge stretches
    bool found_by_step, found_by_level;
};

class Notch : public board_test, public testing::WithParamInterface<mark_case> {};

// The brightness at a distance from an edge of the mark: within the mark from 0 on, else negative.
std::uint8_t mix(const mark_case &c, int behind_edge)
{
    // Kept apart because the formula below would divide by zero.
    if (c.blur == 0)
        return behind_edge >= 0 ? c.black : c.white;
    // Signed, since black minus white is negative. With a blur of 10, five rows behind the edge
    // give 220 - 200 * 5 / 10 = 120.
    const int blur = c.blur;
    return c.white + (c.black - c.white) * std::clamp(behind_edge, 0, blur) / blur;
}

std::vector<std::uint8_t> draw(const mark_case &c)
{
    std::vector<std::uint8_t> image(notch_rows * notch_columns);
    for (unsigned row = 0; row < notch_rows; ++row) {
        // The brighter value wins, so a pixel is dark only if both its row and its column lie in
        // the mark. The unsigned differences wrap, and the cast makes them negative: row 74 with
        // upper 75 gives -1.
        for (unsigned column = 0; column < notch_columns; ++column)
            image[row * notch_columns + column] =
                std::max(mix(c, static_cast<int>(row - c.upper)),
                         mix(c, static_cast<int>(c.right - 1 - column)));
    }
    return image;
}

TEST_P(Notch, is_found_at_its_place)
{
    const std::vector<std::uint8_t> picture = draw(GetParam());
    // Only a view, so the picture must outlive it, and its size must be exactly that of the span's
    // type.
    const notch_image image{picture.data(), picture.size()};
    const auto step = smech_notch_edges_by_step(image);
    const auto level = smech_notch_edges_by_level(image);
    EXPECT_EQ(step.has_value(), GetParam().found_by_step);
    EXPECT_EQ(level.has_value(), GetParam().found_by_level);
    for (const auto &found : {step, level}) {
        if (!found)
            continue;
        EXPECT_NEAR(found->upper, GetParam().upper, GetParam().blur);
        EXPECT_NEAR(found->right, GetParam().right, GetParam().blur);
    }
}

// The limits decide: pale differs by 50, above 25 but not above 80. Blurred changes by 20 per row,
// too little for a step. Row 260 is in the picture but behind the last row, 255, that may hold the
// upper edge.
INSTANTIATE_TEST_SUITE_P(
    Scans, Notch,
    testing::Values(
        mark_case{.name = "sharp", .found_by_step = true, .found_by_level = true},
        mark_case{.name = "pale",
                  .white = 120,
                  .black = 70,
                  .found_by_step = true,
                  .found_by_level = false},
        mark_case{.name = "blurred", .blur = 10, .found_by_step = false, .found_by_level = true},
        mark_case{.name = "too_low", .upper = 260, .found_by_step = false, .found_by_level = false},
        mark_case{
            .name = "missing", .black = 220, .found_by_step = false, .found_by_level = false}),
    [](const auto &info) { return info.param.name; });

}  // namespace
