// pages_fixture.h: prints with the fonts of downloads_fixture.h, and checks where the ink is.
#pragma once

#include <gtest/gtest.h>

#include "interpreter/fonts/whole_jobs/downloads_fixture.h"

namespace font_jobs {

// Text is 36 points high, and begins here, in dots from the corner of the paper. PCL 5 says (500,
// 500) for it, in 1/300 inch from its own margins.
constexpr PDIipoint origin{1142, 1300};
constexpr int em_dots = 300;

inline interpreter_page only_page(const string &job, const interpreter_settings &settings = {})
{
    interpreter_run run = interpreter_run_job(job, settings);
    EXPECT_EQ(run.replies + run.messages, "");
    EXPECT_FALSE(run.has_leaked()) << run.console;
    EXPECT_EQ(run.pages.size(), 1u);
    return run.pages.at(0);
}

// Jobs that download the font, select it in that size, and print at the origin.
inline string pcl_job(const string &downloads, const string &text)
{
    return pcl::job(downloads + "\033(s36V\033(1X\033*p500x500Y" + text + "\f");
}

inline string xl_job(const string &downloads, const string &operators)
{
    using namespace xl;
    return job(downloads +
               page(no_pen + font(pxl::name, em_dots) + move(origin.x, origin.y) + operators));
}

inline PDIibox box_of(glyph_id id, int dots = em_dots)
{
    const glyph_shape &shape = shapes[id];
    return {origin.x + shape.left * dots / 10, origin.y - shape.top * dots / 10,
            origin.x + shape.right * dots / 10, origin.y - shape.bottom * dots / 10};
}

// Checks that the ink fills this box, give or take a dot, and how much of the box is black.
inline void expect_ink(const interpreter_page &page, PDIibox expected, double coverage = 1)
{
    PDIibox box = xl::ink_box(page);
    for (auto edge : {&PDIibox::x0, &PDIibox::y0, &PDIibox::x1, &PDIibox::y1})
        ASSERT_NEAR(box.*edge, expected.*edge, 1) << testing::PrintToString(box);
    EXPECT_NEAR(xl::coverage(page, box), coverage, 0.015);
}

// Checks that only this glyph is on the page.
inline void expect_glyph(const interpreter_page &page, glyph_id id, int dots = em_dots)
{
    expect_ink(page, box_of(id, dots), shapes[id].coverage);
}

}  // namespace font_jobs
