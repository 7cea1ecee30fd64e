/*
 * Checks where PCL 5's marks land on the page bitmap and which pages a job yields. A test hands
 * its PCL calls as a callback to draw_page() or draw_pages() and then looks at the marked box of
 * the bitmaps that come back. draw_rule() makes the same mark wherever one is needed, so a box
 * that is shifted or turned points to the page layout. The cursor test compares positions inside
 * its callback instead.
 */
#include "interpreter/graphics/page/page.h"

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/rectangle.h"
#include "interpreter/graphics/pattern/fill.h"

namespace {

// 101 by 51 dots, from the corner of the logical page plus (200, 300) dots.
void draw_rule()
{
    // A dot is 12 piu here, so the near corner is at 200 and 300 dots and the far one at 300 and
    // 350. The far corner's dot is painted too, which gives 100 + 1 by 50 + 1 dots.
    PDIsetabsx(2400);
    PDIsetabsy(3600);
    EXPECT_EQ(PDIrectangle({3600, 4200}), DL_SUCCESS);
}

struct placement {
    const char *name;
    int paper;
    PDIorientation orientation;
    // Both corners are inclusive: 250 to 350 are 101 dots.
    PDIibox marks;
};

class LogicalPage : public testing::TestWithParam<placement> {};

TEST_P(LogicalPage, puts_a_rule_where_it_belongs_on_the_bitmap)
{
    drawn_page page = draw_page(PDI_PCL, [] {
        PDIsetpaper(GetParam().paper);
        PDIorient(GetParam().orientation);
        PDI1recalcFont();
        draw_rule();
        // The cursor stands on whole dots, so the way to device space and back must return the
        // same piu.
        PDIipoint device = PDI1rotatePoint(PDI1page.cursorDots);
        EXPECT_EQ(PDIunwind(device), PDI1page.cursor);
    });
    EXPECT_EQ(page.marks(), GetParam().marks);
}

// The bitmap starts 100 dots into the paper. The logical page of Letter and A5 starts at 150 and 0
// in portrait, at 0 and 120 in landscape; that of A4 at 142 and 0 in portrait.
constexpr PDIibox portrait_marks{250, 200, 350, 250};
// Counted from the far corner: the logical page is 4800 dots wide and starts at 50 on the bitmap,
// so the rule's first column lies at 4799 - 200 + 50 = 4649.
constexpr PDIibox reverse_portrait_marks{4549, 6149, 4649, 6199};
const placement placements[] = {
    {"portrait", OMpaper::LETTER, PDI_PORTRAIT, portrait_marks},
    {"landscape", OMpaper::LETTER, PDI_LANDSCAPE, {200, 6079, 250, 6179}},
    {"reverse_portrait", OMpaper::LETTER, PDI_REVERSE_PORTRAIT, reverse_portrait_marks},
    {"reverse_landscape", OMpaper::LETTER, PDI_REVERSE_LANDSCAPE, {4649, 220, 4699, 320}},
    {"a4", OMpaper::A4, PDI_PORTRAIT, {242, 200, 342, 250}},
    {"long_edge_first", OMpaper::A5L, PDI_PORTRAIT, {4509, 250, 4559, 350}},
    {"unknown_paper", OMpaper::UNKNOWN, PDI_PORTRAIT, portrait_marks},
};

INSTANTIATE_TEST_SUITE_P(Papers, LogicalPage, testing::ValuesIn(placements),
                         [](const auto &info) { return info.param.name; });

TEST(Cursor, rounds_to_dots_and_snaps_to_units)
{
    draw_pages(PDI_PCL, [] {
        // Half a dot is 6 piu and rounds away from zero, on either side of it.
        for (auto [piu, dots] : {std::pair{5, 0}, {6, 1}, {-6, -1}, {-3600, -300}}) {
            PDIsetabsx(piu);
            EXPECT_EQ(PDI1page.cursorDots.x, dots);
        }
        PDI1setCursorSnap(true);  // to PCL units of 24 piu
        for (auto [piu, snapped] : {std::pair{35, 24}, {36, 48}, {-36, -48}}) {
            PDIsetabsy(piu);
            EXPECT_EQ(PDI1getCursorY(), snapped);
        }
        // The print direction turns the relative move round: 480 - 96 = 384. Both are multiples of
        // 24, so the snapping that is still on changes nothing.
        PDI1.trotate = Rot180;
        PDIsetabsx(480);
        PDIrelmove(96);
        EXPECT_EQ(PDI1getCursorX(), 384);
        // A plain 32-bit sum of 384 and INT32_MAX would already be negative.
        for (int i = 0; i < 3; ++i)  // doesn't overflow
            PDIsetrelx(INT32_MAX);
        EXPECT_GT(PDI1getCursorX(), 0);
    });
}

TEST(Pages, are_ejected_when_marked_and_dropped_without_copies)
{
    auto pages = draw_pages(PDI_PCL, [] {
        PDIcondff();  // nothing to eject yet
        draw_rule();
        PDIcopycount(0);
        PDIformfeed();  // drops the page
        // Must precede the next form feed, which would otherwise drop its page as well.
        PDIcopycount(1);
        PDIformfeed();  // prints a blank one
        draw_rule();
        PDI1reset();  // prints the marked one
        draw_rule();
        PDI1reset(true);  // drops the last one
    });
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_FALSE(pages[0].marks());
    EXPECT_TRUE(pages[1].marks());
}

TEST(Pages, of_a_duplex_job_end_on_a_back_side_that_tumbles_with_short_binding)
{
    auto pages = draw_pages(PDI_PCL, [] {
        PDIsetduplex(PDI_DUPLEX_SHORT_BIND);
        for (int side = 0; side < 3; ++side) {
            draw_rule();
            PDIformfeed();
        }
        // The third side is the front of the second sheet, so asking for a front adds a blank back
        // as the fourth page.
        PDI1flushPage(PDI1_FRONT);
    });
    ASSERT_EQ(pages.size(), 4u);
    EXPECT_EQ(pages[1].marks(), reverse_portrait_marks);
    EXPECT_EQ(pages[2].marks(), portrait_marks);
    EXPECT_FALSE(pages[3].marks());
}

TEST(Pages, stay_as_they_are_while_the_settings_are_locked)
{
    drawn_page page = draw_page(PDI_PCL, [] {
        PDI1global.passage = PDI1_PCL_SNIPPET;
        PDIsetpaper(OMpaper::A5);
        PDIorient(PDI_LANDSCAPE);
        draw_rule();
        PDIformfeed();
        PDI1reset();
        // The passage is global and would stay locked after the callback.
        PDI1global.passage = PDI1_NO_PASSAGE;
    });
    EXPECT_EQ(page.marks(), portrait_marks);
}

TEST(Pages, that_are_lost_for_lack_of_memory_take_no_good_one_along)
{
    auto pages = draw_pages(PDI_PCL, [] {
        std::vector<void *> ballast;
        // Takes the largest free block until none is left, so that the form feed finds no memory.
        while (std::size_t size = bitfieldLargestFree())
            ballast.push_back(bitfieldMalloc(size));
        EXPECT_FALSE(PDIformfeed());
        for (void *block : ballast)
            bitfieldFree(block);
        draw_rule();
        EXPECT_TRUE(PDIformfeed());
    });
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_TRUE(pages[0].marks());
}

}  // namespace
