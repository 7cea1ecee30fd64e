/*
 * Mixes PCL 5 commands into PCL XL pages and checks that each language finds its place and its
 * state again. A passage lasts over adjoining PassThrough operators and ends at the next other
 * operator, so the order in which a test joins its strings decides where the languages change
 * over. Whether the page already has marks decides what PCL 5 may do to it.
 */
#include <gtest/gtest.h>

#include "interpreter/languages/pclxl/job_fixture.h"

namespace {

using namespace xl;

const string rule = "\x1b*c100a50b0P";  // 100 by 50 units
// One dot. The cursor is at its corner afterwards.
const string first_mark = no_pen + rectangle(1000, 1000, 1001, 1001);

TEST(XLpassage, begins_at_the_cursor_and_counts_in_the_units_of_the_session)
{
    for (int orientation = 0; orientation < 4; ++orientation) {
        string setup = u8(MediaSize, eA4Paper) + u8(Orientation, orientation);
        // The same box is drawn three ways: by PCL 5 on an unmarked page, by PCL 5 after a mark,
        // and by PCL XL for reference. The dot is inside the rule's corner, so it doesn't widen
        // the ink box.
        auto pages = pages_of(page(move(1000, 1000) + pcl(rule), setup) +
                              page(first_mark + pcl(rule), setup) +
                              page(no_pen + rectangle(1000, 1000, 1100, 1050), setup));
        ASSERT_EQ(pages.size(), 3u);
        EXPECT_EQ(ink_box(pages[0]), ink_box(pages[2])) << orientation;
        EXPECT_EQ(ink_box(pages[1]), ink_box(pages[2])) << orientation;
    }
}

TEST(XLpassage, has_a_top_margin_of_a_sixth_of_an_inch_on_each_page)
{
    // Row 500 counts from the top margin, which is 100 dots, so the rule starts at 600. The second
    // page shows that the margin is set anew while PCL 5's state lives on.
    string row = page(pcl("\x1b*p1000x500Y" + rule));
    auto pages = pages_of(row + row);
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(ink_box(pages[0]).y0, 600);
    EXPECT_EQ(ink_box(pages[1]).y0, 600);
}

TEST(XLpassage, keeps_its_right_margin_on_each_page)
{
    string text = page(pcl("\x1b&s0C\x1b&a10MThis text is longer than a line."));
    auto pages = pages_of(text + text);
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(ink_box(pages[0]), ink_box(pages[1]));
}

TEST(XLpassage, goes_on_in_the_middle_of_a_command_and_of_its_data)
{
    string commands = "\x1b*t600R\x1b*r1A\x1b*b3W\xff\xff\xff\x1b*b3W\xff\xff\xff\x1b*rC";
    string pieces;
    // Each byte has its own PassThrough, followed by an empty one and white space, none of which
    // may end the passage. Three bytes make a row of 24 dots, and two rows give the box below.
    for (char byte : commands)
        pieces += pcl({byte}) + pcl("") + " ";
    auto pages = pages_of(page(move(1000, 1000) + pieces));
    EXPECT_EQ(ink_box(pages.at(0)), (PDIibox{1000, 1000, 1024, 1002}));
}

// PCL XL has a clip and a gray brush, and PCL 5 gets a logical operation and a white pattern.
// Neither changes what the other draws.
TEST(XLpassage, keeps_the_states_of_the_two_languages_apart)
{
    string clip = op(SetClipRectangle, u8(ClipRegion, eInterior) + box(0, 0, 600, 600));
    // The rule's size is set in the first passage and used in the second, so it must survive the
    // PCL XL operators between them. The rule lies outside PCL XL's clip, yet must be printed in
    // full.
    auto pages = pages_of(page(first_mark + clip + gray_brush(128) + pcl("\x1b*c100a50B\x1b*l0O") +
                               pcl("\x1b*l252O\x1b*v1T") + rectangle(400, 400, 800, 800) +
                               move(1000, 1000) + pcl("\x1b*c0P")));
    EXPECT_NEAR(coverage(pages.at(0), {400, 400, 600, 600}), 0.5, 0.02);
    // This is the half of the rectangle that the clip cuts off.
    EXPECT_EQ(coverage(pages.at(0), {600, 400, 800, 800}), 0);
    EXPECT_EQ(coverage(pages.at(0), {1000, 1000, 1100, 1050}), 1);
}

TEST(XLpassage, may_eject_and_turn_only_a_page_without_marks)
{
    string commands = pcl("\x1b&l1O" + rule + "\f" + rule);
    string mark = no_pen + rectangle(3000, 3000, 3010, 3010);
    // A mark comes first here, so the form feed and the turn are ignored: there is one page, and
    // the last mark is where portrait puts it.
    auto snippet = pages_of(page(first_mark + commands + mark));
    ASSERT_EQ(snippet.size(), 1u);
    EXPECT_TRUE(has_ink(snippet[0], 3005, 3005));

    auto whole_job = pages_of(page(commands + mark));
    ASSERT_EQ(whole_job.size(), 2u);
    // PCL 5 has ejected a page and left a landscape one, on which PCL XL goes on. There (x, y)
    // lands at (y, height - x).
    EXPECT_TRUE(has_ink(whole_job[1], 3005, a4_height - 3005));
}

TEST(XLpassage, selects_fonts_that_are_saved_with_the_graphics_state)
{
    // Arial, which is typeface 16602. 48 points are 400 dots.
    auto select = [](const string &points) {
        return op(SetFont, text(PCLSelectFont, "\x1b(8U\x1b(s1p" + points + "v0s0b16602T"));
    };
    string letter = move(1000, 1000) + print("H", 0);
    // The first page is the reference, with the font chosen by PCL XL itself. On the third, PopGS
    // must bring 48 points back after 10. On the fourth, PCL 5 changes its own height, so the
    // selection string has to run again before the letter is printed.
    auto pages = pages_of(page(font("Arial", 400) + letter) + page(select("48") + letter) +
                          page(select("48") + op(PushGS) + select("10") + op(PopGS) + letter) +
                          page(select("48") + pcl("\x1b(s10V") + letter));
    ASSERT_EQ(pages.size(), 4u);
    for (const interpreter_page &page : pages) {
        EXPECT_NEAR(ink_box(page).y0, ink_box(pages[0]).y0, 2);
        EXPECT_NEAR(ink_box(page).x1, ink_box(pages[0]).x1, 2);
    }
}

}  // namespace
