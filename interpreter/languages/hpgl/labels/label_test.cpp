// Labels: where they stand, what their codes do, and the fonts that they are drawn in.
//
// SD's parameters are a kind and its value: 1 the symbol set (277 is 8U, 5 is 0E), 2 proportional,
// 3 the pitch, 4 the height, 5 the style, 6 the weight (9999: as wide as the pen), and 7 the
// typeface (4101 is CG Times, 4148 is Univers).
#include "interpreter/languages/hpgl/plots_fixture.h"
#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

using namespace hpgl_testing;

// Capitals are 120 by 240 dots here. They advance by 180, and lines by 480.
#define LARGE "SI.508,1.016;PW0;SD6,9999;"

TEST(HpglLabels, are_aligned_with_the_pen)
{
    constexpr int tolerance = 2;
    expect_boxes(
        // The left, bottom, right and top edges, from the pen.
        {
            {LARGE "LBAA$", 0, 0, 300, 240},
            {LARGE "LO5;LBAA$", -150, -120, 150, 120},
            {LARGE "LO9;LBAA$", -300, -240, 0, 0},
            {LARGE "LO11;LBAA$", 60, 60, 360, 300},
            {LARGE "LO7;LBA\r\nAA$", -300, -480, 0, 240},
            {LARGE "DI0,1;LBAA$", -240, 0, 0, 300},
            {LARGE "DV1;LO6;LBAA$", -60, -600, 60, 0},
            {LARGE "DV2;LO7;LBAA$", -300, 0, 0, 240},
            {LARGE "DV3;LBAA$", 0, 0, 120, 600},
            {LARGE "ES1;LBAA$", 0, 0, 480, 240},
            {LARGE "ES-1;LBA\tA$", 0, 0, 120, 240},
            {LARGE "SL1;LBA$", 0, 0, 300, 240},
            {LARGE "SI-.508,-1.016;LBAA$", -300, -240, 0, 0},
            {LARGE "SR2.5,4;LBAA$", 0, 0, 300, 240},  // percent of 8 and 10 inches
            {LARGE "SMA;PR0,0;", -60, -120, 60, 120},
        },
        tolerance);
}

TEST(HpglLabels, follow_their_control_codes)
{
    expect_same_plots({
        {"LBab$LBcd$", "LBabcd$"},
        {"LBab\r\ncd$", "LBab$CP;LBcd$"},
        {"LBab\r\ncd$", "LBab$PA1016,1016;CP0,-1;LBcd$"},
        {"LBa\tb$", "LBa       b$"},
        {"LBab\b\b_$", "LBab$CP-2,0;LB_$"},
        {"AD3,5;LBa\016b\017c$", "AD3,5;LBa$SA;LBb$SS;LBc$"},
        {"DT*,0;LBa*", "LBa*$"},
        {"DT*;DT;LBa*$", "LBa*$"},
        {"TD1;LBa\rb$", "LBa b$"},
        {"LBab^E", "LBab$"},
        {"LT2;PW5;LA1,2;LBab$", "LBab$"},
        {"SD1,5;LB!$", "LB\241$"},  // 0E is the upper half of 8U
        {"CF1,1;LBab$", "LBab$"},
        {"SD3,5;SD3;LBab$", "LBab$"},
    });
}

TEST(HpglLabels, lose_nothing_of_a_long_line)
{
    expect_same_pages(
        {{"5000 codes", plot("LB" + repeated(5000, "\001") + "end$"), plot("LBend$")}});
}

TEST(HpglLabels, take_little_memory_however_many_there_are)
{
    const interpreter_settings little_memory{.pool_size = 3000 << 10};
    const job line = "PA1016,5000;LBabcdefghij$";
    for (const char *style : {"", "SI.7,1;", "DI1,1;"}) {
        SCOPED_TRACE(style);
        const job font = "SD1,277,2,1,4,60,7,4148;" + job(style);
        expect_same_pages(print(plot(font + repeated(60, line)), "", little_memory),
                          print(plot(font + line)));
    }
}

TEST(HpglLabels, look_like_pcl_text_in_a_pcl_font)
{
    const job start = "^*p300x600Y", times = "SD1,277,2,1,4,24,7,4101;";
    for (std::string orientation : {"^&l0O", "^&l1O"})
        for (const char *size : {"", "SI.423,.593;"}) {  // capitals of 24 points, in cm
            SCOPED_TRACE(orientation + size);
            ink text = ink_of(orientation + start + "^(8U^(s1p24v4101THelp");
            ink label = ink_of(orientation + start + "^%1B" + times + size + "LO21;LBHelp\003");
            EXPECT_NEAR(label.x, text.x, 3);
            EXPECT_NEAR(label.y, text.y, 3);
            EXPECT_NEAR(label.width, text.width, 3);
            EXPECT_NEAR(label.height, text.height, 3);
        }
    expect_same_pages({{"PCL 5 keeps its font", plot(times + "SP0;DI0,1;LBa$") + "Text", "Text"}});
}

TEST(HpglLabels, are_filled_and_edged)
{
    const job font = "SD2,1,4,200,6,3,7,4148;";
    auto share = [&, solid = double(dots_of(font + "LBH$"))](const char *fill) {
        return dots_of(font + fill + "LBH$") / solid;
    };
    EXPECT_NEAR(share("FT10,50;"), 1, 0.01);                // without CF, characters stay solid
    EXPECT_NEAR(share("FT10,50;CF2;"), 0.45, 0.05);         // the shade for 50 % has 28 of 64 dots
    EXPECT_NEAR(share("PW1;FT3,160,45;CF2;"), 0.26, 0.05);  // a line of 1 mm every 4 mm
    EXPECT_NEAR(share("CF1,1;"), 0.15, 0.05);               // only a thin edge
    EXPECT_EQ(share("CF1,0;"), 0);
    EXPECT_GT(dots_of(font + "SD4,0;SI1,1;LBHH$"), 0);  // SI replaces the height of 0
}

TEST(HpglLabels, take_the_font_that_matches_best)
{
    const struct {
        const char *definition, *verdict;
    } cases[] = {
        {"SD2,1;", "Typeface (etc): Proportional stick font is better match."},
        {"SD1,14;", "Symbol set: PCL font is better match."},
        {"SD7,4099;", "Typeface (etc): PCL font is better match."},
        {"SD5,1,6,3;", "Style: PCL font is better match."},
    };
    for (auto [definition, verdict] : cases) {
        interpreter_settings settings{.on_start = [] { DBGsetMask(DBGPCL, PCL_TRACE_EVENTS); }};
        interpreter_run run = print(plot(job(definition) + "LBa$"), "", settings);
        EXPECT_NE(run.console.find(verdict), std::string::npos) << definition << run.console;
    }
}

TEST(HpglLabels, may_ask_for_any_size)
{
    expect_same_plots({
        {"SD2,1,7,4101,4,32766;LB$CI99;", "CI99;"},
        {"SB1;SD2,1,7,4101;SI32767,32767;LB$CI99;", "CI99;"},
    });
}

TEST(HpglLabels, read_codes_of_two_bytes)
{
    const job codes{0, 'a', 0, 'b', 0, '\003'};
    const job like_a_reset{'\033', 'E'};  // one code, which draws nothing
    expect_same_pages({
        {"LM1", plot("LM1;LB" + codes + "CI99;"), plot("LBab$CI99;")},
        // With LO7, the pen stays where it is.
        {"ESC E", plot("CI99;LM1;LO7;LB" + like_a_reset + job{0, '\003'} + "CI50;"),
         plot("CI99;CI50;")},
    });
}
