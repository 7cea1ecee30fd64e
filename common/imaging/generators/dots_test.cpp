/*
 * Checks turning, laying over and enlarging at each depth against a plain reading of single dots.
 * Each test fills its images from fixed seeds, calls the function, and compares every dot of the
 * result with a formula on the source. The widths are odd, so that rows end inside a byte at all
 * depths below 8. The unused bits at the end of a row are not compared.
 */
#include "common/imaging/generators/dots.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <vector>

#include "testing/board_fixture.h"

namespace {

// An image with memory of its own, read in the slow way that is obviously right.
struct image {
    image(std::uint32_t width, std::uint32_t rows, std::uint32_t depth)
        : view{dots_of_size(width, rows, depth)}, bytes(view.size())
    {
        view.data = bytes.data();
    }
    // A copy's view would still point to the bytes of the first image.
    image(const image &) = delete;

    unsigned at(std::uint32_t x, std::uint32_t y) const
    {
        std::uint32_t bit = x * view.depth;
        auto byte = std::to_integer<unsigned>(bytes[y * view.row_bytes + bit / 8]);
        // With 4 bits a dot, dot 5 begins at bit 20: byte 2, shifted by 8 - 4 - 4 = 0, so its
        // lower half.
        return byte >> (8 - view.depth - bit % 8) & ((1u << view.depth) - 1);
    }
    void fill_randomly(std::uint32_t seed)
    {
        std::minstd_rand random{seed};
        for (std::byte &byte : bytes)
            byte = std::byte(random() >> 8);
    }
    void expect(const std::function<unsigned(std::uint32_t, std::uint32_t)> &expected) const
    {
        for (std::uint32_t y = 0; y < view.rows; ++y) {
            // A failed ASSERT_EQ leaves only this function, so the test goes on with its next
            // comparison.
            for (std::uint32_t x = 0; x < view.width; ++x)
                ASSERT_EQ(at(x, y), expected(x, y)) << x << ", " << y;
        }
    }

    // Stays declared before `bytes`, whose size the constructor takes from it.
    dots view;
    std::vector<std::byte> bytes;
};

}  // namespace

class Dots : public board_test, public testing::WithParamInterface<std::uint32_t> {};

TEST_P(Dots, are_turned_by_quarters)
{
    constexpr std::uint32_t width = 37, rows = 21;
    image picture{width, rows, GetParam()};
    picture.fill_randomly(1);
    image right{rows, width, GetParam()}, half{width, rows, GetParam()},
        left{rows, width, GetParam()};
    dots_turn(picture.view, 1, right.view);
    dots_turn(picture.view, 2, half.view);
    dots_turn(picture.view, 3, left.view);
    // The dot at (0, 0) must come from (0, 20), the picture's lower left corner.
    right.expect([&](auto x, auto y) { return picture.at(y, rows - 1 - x); });
    half.expect([&](auto x, auto y) { return picture.at(width - 1 - x, rows - 1 - y); });
    left.expect([&](auto x, auto y) { return picture.at(width - 1 - y, x); });
}

TEST_P(Dots, lie_over_others_as_far_as_the_sheet_reaches)
{
    image picture{19, 9, GetParam()};
    picture.fill_randomly(2);
    // At -30 and 40 the picture misses the sheet, at -19 it just ends at the edge, and at 21 its
    // last 7 columns are cut off.
    for (std::int32_t x : {-30, -19, -7, 0, 3, 8, 21, 40}) {
        for (std::int32_t y : {-9, -4, 2, 12}) {
            image sheet{33, 14, GetParam()}, before{33, 14, GetParam()};
            sheet.fill_randomly(3);
            // The same seed gives the same dots as in `sheet`, so this is what the sheet held
            // before the call.
            before.fill_randomly(3);
            dots_lay_over(sheet.view, picture.view, x, y);
            sheet.expect([&](std::uint32_t column, std::uint32_t row) {
                // Left of the picture and above it, these are larger than any picture.
                std::uint32_t from_x = column - static_cast<std::uint32_t>(x);
                std::uint32_t from_y = row - static_cast<std::uint32_t>(y);
                bool is_covered = from_x < picture.view.width && from_y < picture.view.rows;
                return before.at(column, row) | (is_covered ? picture.at(from_x, from_y) : 0);
            });
        }
    }
}

TEST_P(Dots, grow_without_gaps_between_the_parts)
{
    constexpr std::uint32_t top = 7;
    image picture{23, 10, GetParam()};
    picture.fill_randomly(4);
    for (std::uint32_t factor : {1, 2, 3, 4}) {
        for (std::uint32_t left : {0, 13, 60, 95}) {
            image part{21, 11, GetParam()};
            // Noise in the part shows up any dot that should have become white but wasn't written.
            part.fill_randomly(5);
            dots_enlarge(picture.view, factor, left, top, part.view);
            part.expect([&](auto x, auto y) {
                // With factor 4, the part at 13 begins with the second copy of dot 3. With factor
                // 1, the part at 60 lies wholly beyond the picture.
                std::uint32_t from_x = (left + x) / factor, from_y = (top + y) / factor;
                bool is_inside = from_x < picture.view.width && from_y < picture.view.rows;
                return is_inside ? picture.at(from_x, from_y) : 0;
            });
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Of, Dots, testing::Values(1, 2, 4, 8));
