// plots_fixture.h: plots as PCL 5 jobs, for tests. In their text, "^" is ESC and "$" ends a label.
//
// Plots count in plotter units, 1016 to an inch, and pages in dots, 600 to an inch. Most tests draw
// with these; the tables at the end of the sources name all commands:
//
//     PA, PR    move to a point, by a distance      RA, RR    fill a rectangle to there
//     PD, PU    lower, lift the pen, and move       EA, ER    draw its edge
//     SP, PW    select a pen, set its width (mm)    CI        draw a circle of that radius
//     PP1       give areas exact edges              WG, EW    fill, edge a wedge
#pragma once

#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/pcl5/jobs_fixture.h"

namespace hpgl_testing {

using namespace pcl5_testing;

// The pen starts an inch from the origin each way. On Letter, that is this dot of the paper, and
// the plot has 4800 x 6000 dots.
constexpr int pen_x = 750, pen_y = 5700;

inline job plot(job commands, const job &before = "")
{
    std::ranges::replace(commands.bytes, '$', '\003');
    return before + "^%0BIN;SP1;PA1016,1016;" + commands + "^%0A";
}

// Two plots that must give the same page, which isn't blank.
struct same_plots {
    const char *tested, *plain;
};

inline void expect_same_plots(std::initializer_list<same_plots> cases)
{
    for (auto [tested, plain] : cases) {
        SCOPED_TRACE(tested);
        expect_same_pages(print(plot(tested)), print(plot(plain)));
    }
}

// The box around the ink, in dots from where the pen starts, with y upward.
struct boxed_plot {
    const char *commands;
    int left, bottom, right, top;
};

inline void expect_boxes(std::initializer_list<boxed_plot> cases, int tolerance)
{
    for (const boxed_plot &each : cases) {
        SCOPED_TRACE(each.commands);
        ink found = ink_of(plot(each.commands));
        EXPECT_NEAR(found.x - pen_x, each.left, tolerance);
        EXPECT_NEAR(pen_y - found.y - found.height, each.bottom, tolerance);
        EXPECT_NEAR(found.x + found.width - pen_x, each.right, tolerance);
        EXPECT_NEAR(pen_y - found.y, each.top, tolerance);
    }
}

inline long dots_of(const job &commands)
{
    interpreter_run run = print(plot(commands));
    return run.pages.empty() ? 0 : ink_of(run.pages[0]).dots;
}

}  // namespace hpgl_testing
