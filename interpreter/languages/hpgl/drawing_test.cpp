// Lines, arcs, polygons and fills.
#include "interpreter/languages/hpgl/plots_fixture.h"

using namespace hpgl_testing;

namespace {

// The edges of the plot, from where the pen starts. The clip leaves one dot more at the left.
constexpr int plot_left = -601, plot_right = 4200;

}  // namespace

TEST(HpglScaling, maps_user_units)
{
    expect_boxes(
        {
            {"PP1;RR1016,508;", 0, 0, 600, 300},
            {"PP1;IP1016,1016,3048,2032;SC0,10,0,10;RA5,5;", 0, 0, 600, 300},
            // With x to the left.
            {"PP1;IP1016,1016,3048,2032;SC10,0,0,10;PA0,0;RA5,5;", 600, 0, 1200, 300},
            // Isotropic, in the middle and at the right of the space between P1 and P2.
            {"PP1;IP1016,1016,3048,2032;SC0,10,0,10,1;PA0,0;RA10,10;", 300, 0, 900, 600},
            {"PP1;IP1016,1016,3048,2032;SC0,10,0,10,1,100,0;PA0,0;RA10,10;", 600, 0, 1200, 600},
            // By factors.
            {"PP1;IP1016,1016;SC0,2,0,4,2;RA508,127;", 0, 0, 600, 300},
            // P1 and P2 in percent of the plot.
            {"PP1;IR50,0,100,10;SC0,1,0,1;PA0,0;RA.5,1;", 1800, -600, 3000, 0},
            // On a plot that is turned.
            {"PP1;RO90;RR1016,508;", -300, 0, 0, 600},
            {"PP1;RO180;PA0,0;RA1016,508;", 3600, 5100, 4200, 5400},
            {"PP1;RO270;PA0,0;RA1016,508;", -600, 4800, -300, 5400},
        },
        0);
}

TEST(HpglScaling, keeps_the_window_in_the_units_that_it_was_given_in)
{
    expect_boxes(
        {
            // Given in plotter units.
            {"IW1016,1016,2032,1524;SC0,1,0,1;PA0,0;RA1,1;", 0, 0, 600, 300},
            // Given in user units, which then double.
            {"SC0,1,0,1,2;IW508,508,1016,762;SC0,2,0,2,2;PA0,0;RA9999,9999;", 0, 0, 600, 300},
            // Without user units it stays where it was, also at the next entry.
            {"SC0,2,0,2,2;IW508,508,1016,762;SC;^%0A^%0BPA0,0;RA9999,9999;", 0, 0, 600, 300},
        },
        2);
    EXPECT_EQ(dots_of("IW-900,-900,-500,-500;PA-2000,-2000;RA2000,2000;"), 0);
}

TEST(HpglPlotting, draws_arcs_and_curves)
{
    expect_boxes(
        {
            {"PW0;CI508;", -300, -300, 300, 300},
            // Arcs round a centre (AR, AA), and through a point to another (RT, AT).
            {"PW0;PD;AR508,0,-180;", 0, 0, 600, 300},
            {"PW0;PD;AA1524,1016,90,0.00001;", 0, -300, 300, 0},
            {"PW0;PD;RT508,508,1016,0;", 0, 0, 600, 300},
            {"PW0;PD;RT1016,0,508,-508;", 0, -300, 600, 300},
            {"PW0;PD;AT1524,508,2032,1016;", 0, -300, 600, 0},
            // Back to the start: a circle. In line, but not in order: the line without the part
            // between.
            {"PW0;PD;RT1016,0,0,0;", 0, -300, 600, 300},
            {"PW0;PD;RT2000,0,1016,0;", plot_left, 0, plot_right, 0},
            {"PW0;SC0,1016,0,1016,2;PD;RT.25,.25,.5,0;", 0, 0, 300, 150},
            {"PW0;PD;BR0,1016,1016,1016,1016,0;", 0, 0, 600, 450},
            // Radius, start angle and sweep.
            {"WG508,90,90;", -300, 0, 0, 300},
            {"WG-508,90,90;", 0, -300, 300, 0},
            {"WG508,0,400;", -300, -300, 300, 300},
            {"PW0;EW508,0,450;", 0, 0, 300, 300},
        },
        2);
}

TEST(HpglPlotting, follows_the_pen)
{
    expect_same_plots({
        // A pen that is down draws, without a dot at the start. A figure that comes back is closed.
        {"PD1016,1016;PA2000,1016;", "PD2000,1016;"},
        {"PW3;PD;PA2000,1500;PU;", "PW3;PD2000,1500;"},
        {"PW3;PD2000,1016,2000,2000,1016,1016;PU;", "PW3;PM0;PD2000,1016,2000,2000;PM2;EP;"},
        // A circle leaves the pen in its centre. Its chords may make it a square. An arc moves the
        // pen.
        {"PD;CI200;PA2000,1016;", "CI200;PD2000,1016;"},
        {"CI200,90;", "PA1216,1016;PD1016,1216,816,1016,1016,816,1216,1016;"},
        {"AR100,0,180;PD2000,1016;", "PA1216,1016;PD2000,1016;"},
        {"RQ300,200;", "RA1316,1216;"},
        // In a palette of two, every pen but 0 is black. PC gives pen 1 its own colour back.
        {"SP9;NP2;CI99;", "CI99;"},
        {"PC1,255,255,255;PC1;CI99;", "CI99;"},
        // CR makes 9 white.
        {"CR0,9,0,9,0,9;PC2,0,0,0;SP2;CI99;PC2,9,9,9;CI200;", "CI99;"},
        // A pattern turns with the plot.
        {"RF1,2,2,1,1,0,1;FT11,1;RO90;RR500,-500;", "RF1,2,2,1,1,1,0;FT11,1;RR500,500;"},
        // White paints only without transparency (TR0).
        {"RR900,900;SP0;WG500,0,90;", "RR900,900;"},
        {"RR900,900;TR0;PC1,255,255,255;RR900,400;", "RR900,900;TR0;SP0;RR900,400;"},
    });
    EXPECT_GT(dots_of("PD;PU;"), 0);
    EXPECT_EQ(dots_of("PD;PR0,0;"), 0);

    // Operation 102 is the exclusive or of page and source, and black is 0.
    EXPECT_EQ(dots_of("RR900,900;MC1,102;RR900,900;"), dots_of("RR900,900;"));
}

TEST(HpglPlotting, decodes_polylines)
{
    // 100 is "G\302" in base 64, and "Ge" in base 32; -100 begins with "H", and 0 is "\277" or "_".
    const char *plain = "PR;PD100,0,0,100;";
    expect_same_plots({
        {"PEG\302\277\277G\302;", plain},
        {"PE7Ge_ \r\n_Ge Ge;", plain},  // half a pair at the end
        {"PE7>c?x__?x;", plain},        // with two binary places
        {"PE7<HeGeGe_;", "PR-100,100;PD100,0;"},
        {"PE7<=GeGeGe_;", "PA100,100;PD200,100;"},
        {"PE7Ge_Ge__Ge:_Ge_;", "PR;PD200,0,0,100;"},  // the last step is pen 0's, which is white
        {"PE7Ge__Ge!PD0,0;", plain},                  // no digit: the rest is skipped
        {"PM0;PM1;PE7Ge_Ge__Ge;PM2;FP;", "PR100,0;PM0;PD100,0,0,100;PM2;FP;"},
    });
}

// PW's widths are millimetres, or after WU1 percent of the distance from P1 to P2, 7684 dots. A
// line takes every dot that it touches, so it may be one or two dots higher than that.
TEST(HpglLines, have_the_width_of_their_pen)
{
    const struct {
        const char *commands;
        int dots;  // the height of a level line
    } cases[] = {{"", 9},          {"PW0;", 1}, {"PW2.54;", 62},   {"PW2.54,2;", 9},
                 {"WU1;PW1;", 79}, {"WU1;", 8}, {"PW5;WU1;WU;", 9}};
    for (auto [commands, dots] : cases)
        EXPECT_NEAR(ink_of(plot(job(commands) + "PD3000,1016;")).height, dots, 1) << commands;
    expect_boxes(
        {
            // With square ends, and with the default ones.
            {"PW5;LA1,2;PD2032,1016;", -60, -60, 660, 60},
            {"PW5;LA1,2;LA;PD2032,1016;", 0, -60, 600, 60},
        },
        2);
}

TEST(HpglLines, have_their_line_type)
{
    const job line = "PD5016,1016;";
    double solid = dots_of(line);

    // LT selects a type, with the length of its pattern; UL defines one.
    EXPECT_NEAR(dots_of("LT2,10,1;" + line) / solid, 0.5, 0.01);
    EXPECT_NEAR(dots_of("UL3,1,3;LT3,10,1;" + line) / solid, 0.25, 0.01);
    EXPECT_NEAR(dots_of("LT2,0.000000001;" + line) / solid, 1, 0.01);
    expect_same_plots({
        {"LT3,5,1;LT;LT99;PD5000,1016;", "LT3,5,1;PD5000,1016;"},
        {"LT3,5,1;LT2;PD5000,1016;", "LT2,5,1;PD5000,1016;"},
        {"UL2,1,9;UL2;LT2;PD5000,1016;", "LT2;PD5000,1016;"},
        {"LT2,25,1;PD1316,1016;LT;LT99;PD2016,1016;", "LT2,25,1;PD1316,1016,2016,1016;"},
        {"LT0;ER500,500;", "ER500,500;"},
    });

    // An adaptive type reaches both ends.
    expect_boxes({{"PW0;LT-2,7,1;PD2032,1016;", 0, 0, 600, 0}}, 2);
}

TEST(HpglPolygons, are_kept_to_be_filled_and_edged)
{
    expect_same_plots({
        // Edges that are made with the pen up bound the fill (FP), but aren't drawn (EP).
        {"PM0;PA2000,1016,2000,2000;PM2;FP;", "PM0;PD2000,1016,2000,2000;PM2;FP;"},
        {"PM0;PD2000,1016;PU2000,2000;PM2;EP;", "PD2000,1016;"},
        // Afterwards the pen is where it was.
        {"PM0;PD2000,1016,2000,2000;PM2;PR;PU0,500;PD500,0;", "PR0,500;PD500,0;"},
        // A rectangle is kept too, and filled again in white.
        {"RR500,500;FT10,0;TR0;FP;FT;EP;", "TR0;ER500,500;"},
        {"PM0;CI500;CI200;PM2;FP1;", "WG500,0,360;"},
        {"PM0;CI500;PM1;PA3000,3000;CI200;PM2;EP;", "CI500;PA3000,3000;CI200;"},
        // It turns with the plot.
        {"PP1;SP0;RR500,300;SP1;RO90;FP;", "PP1;RO90;PA1016,1016;RR500,300;"},
    });

    // The inner circle is a hole, and DF drops the polygon.
    EXPECT_NEAR(dots_of("PM0;CI1016;CI508;PM2;FP;") / double(dots_of("WG1016,0,360;")), 0.75, 0.01);
    EXPECT_EQ(dots_of("PM0;PD0,0,0,900;PM2;DF;FP;"), 0);
}

TEST(HpglFills, cover_their_share_of_the_area)
{
    const struct {
        const char *commands;
        double share;
    } cases[] = {
        // A shade: above 100 percent it is black, and the one for 50 has 28 of 64 dots.
        {"FT10,150;", 1},
        {"FT10,50;", 0.45},
        // Lines of 1 mm every 4 mm, which is 160 plotter units; the same both ways; and every 1 mm.
        {"PW1;FT3,160;", 0.26},
        {"PW1;FT4,160,45;", 0.45},
        {"PW1;FT3,40;", 1},
        // The spacing follows the user units, which grow to 4 plotter units, and then stays.
        {"PW1;SC0,2,0,2,2;FT3,40;SC0,4,0,4,2;SC;", 0.26},
        // A pattern with one of four pixels, one that had an equal twin, one that was deleted, and
        // one in white.
        {"RF2,2,2,1,0,0,0;FT11,2;", 0.25},
        {"RF2,2,2,1,0,0,0;RF3,2,2,1,0,0,0;RF2;FT11,3;", 0.25},
        {"RF2,2,2,1,0,0,0;RF2;FT11,2;", 1},
        {"RF2,2,2,1,0,0,0;FT11,2,1;SP0;", 0},
        // Without transparency, the gaps between the lines are painted white.
        {"RR2032,2032;TR0;PW1;FT3,160;", 0.26},
    };
    for (auto [commands, share] : cases)
        EXPECT_NEAR(dots_of(job(commands) + "RR2032,2032;") / (1200.0 * 1200), share, 0.03)
            << commands;

    // SV gives lines a shade.
    EXPECT_NEAR(dots_of("PW9;SV1,50;PD3000,1016;") / double(dots_of("PW9;PD3000,1016;")), 0.45,
                0.03);
}

// The spacing is so wide that a single line shows, which passes through AC's point.
TEST(HpglFills, hatch_through_the_anchor_corner_at_their_angle)
{
    expect_boxes(
        {
            {"PW0;AC0,1270;FT3,5000;RR1016,1016;", 0, 150, 600, 150},
            {"PW0;AC1270,0;FT3,5000,90;RR1016,1016;", 150, 0, 150, 600},
            // 600 dots to the right, it has risen by 346 at 30 degrees.
            {"PW0;AC1016,1016;FT3,5000,30;RR1016,1016;", 0, 0, 600, 346},
            {"PW0;AC0,1270;FT3,20000;PA-999999,-999999;RA999999,999999;", plot_left, 150,
             plot_right, 150},
        },
        3);
}
