/*
 * Checks layout_host_page() with a table of pages, each with the ticket's wishes and the paper,
 * turn and place that must come out. The cases cover papers the page chooses itself, papers the
 * ticket asks for, and each way of scaling.
 */
#include "common/print/parsers/raster/page_layout.h"

#include <gtest/gtest.h>

namespace {

using enum print_scaling;
constexpr page_turn upright = page_turn::none;
constexpr page_turn across = page_turn::clockwise;

// A4 is 4961 by 7016 dots, and 4725 by 6780 inside the margins.
const struct {
    const char *name;
    dot_size page;
    media_size_t asked_for;  // by the ticket; {} leaves the paper to the page
    print_scaling scaling;
    media_size_t paper;
    page_turn turn;
    // Centred by halving what is left: A5 on A4 starts at (4961 - 3496) / 2 = 732 and (7016 -
    // 4961) / 2 = 1027.
    dot_rect image;
} cases[] = {
    {"A4, a little narrow", {4958, 7017}, {}, fit, media_a4, upright, {0, 0, 4958, 7017}},
    {"A5 landscape", {4961, 3496}, {}, automatic, media_a5, across, {0, 0, 3496, 4961}},
    {"custom", {3000, 4000}, {}, automatic, media_custom, upright, {0, 0, 3000, 4000}},
    {"wide custom", {5000, 3600}, {}, automatic, media_custom, upright, {0, 0, 5000, 3600}},
    {"A3 on A4", {7016, 9921}, media_a4, automatic, media_a4, upright, {118, 167, 4725, 6681}},
    {"A3 uncut", {7016, 9921}, media_a4, none, media_a4, upright, {-1027, -1452, 7016, 9921}},
    {"A5 on A4", {3496, 4961}, media_a4, automatic, media_a4, upright, {732, 1027, 3496, 4961}},
    {"square fitted", {600, 600}, media_a4, fit, media_a4, upright, {118, 1145, 4725, 4725}},
    {"square filling", {600, 600}, media_a4, fill, media_a4, upright, {-909, 118, 6780, 6780}},
};

}  // namespace

TEST(PageLayout, chooses_paper_turn_and_place)
{
    // `dot_rect` has no comparison of its own; a tuple can be compared, and shows its values when
    // a case fails.
    auto parts = [](dot_rect r) { return std::tuple{r.left, r.top, r.width, r.height}; };
    for (const auto &c : cases) {
        // The image fills the whole page here, so the result is the place of the page itself.
        page_layout layout = layout_host_page(c.page, {0, 0, c.page.width, c.page.height},
                                              {.media_size = c.asked_for, .scaling = c.scaling});
        EXPECT_EQ(layout.paper.size, c.paper) << c.name;
        EXPECT_EQ(layout.turn, c.turn) << c.name;
        EXPECT_EQ(parts(layout.image), parts(c.image)) << c.name;
    }
}
