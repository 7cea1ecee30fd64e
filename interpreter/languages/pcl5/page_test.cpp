// The logical page, the cursor and the end of pages.
#include "interpreter/languages/pcl5/jobs_fixture.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

using namespace pcl5_testing;

// In portrait on Letter, in dots: the logical page is 4800 wide, and a character is 60 by 100. A
// unit is two dots, a decipoint 5/6 of a dot.
constexpr int top_margin = 300;
constexpr int paper_width = 5100, paper_length = 6600;

TEST(Pcl5Cursor, goes_where_the_commands_say)
{
    const struct {
        job moves;
        int x, y;  // from the left edge of the logical page, and the top of the paper
        std::size_t page = 1;
    } cases[] = {
        {"", 0, first_line},
        {"^*p100x200Y", 200, top_margin + 400},
        {"^&u600D^*p100x200Y", 100, top_margin + 200},
        {"^&u261D^*p240X", 600, first_line},  // 240 and 288 are the nearest divisors of 7200
        {"^&u262D^*p288X", 600, first_line},
        {"^&a720h360V^&a-360h+360V", 300, top_margin + 600},
        {"^&a2.5c3R", 150, first_line + 300},
        {"^&a2C^&a-5C", 0, first_line},
        {"^&a99999H^*p-100X", 4800 - 200, first_line},
        {"^&k32767H^&a65535C^*p-100X", 4800 - 200, first_line},
        {"^&k6H   ", 3 * 30, first_line},
        {"^&k2S    ", 4 * 36, first_line},
        {" \t\t", 16 * 60, first_line},
        {"^&a3L\t", 180 + 480, first_line},
        {"  \b", 60, first_line},
        {"  \n^=", 120, first_line + 150},
        {"^&k2G  \n", 0, first_line + 100},
        {"^&k1G  \r", 0, first_line + 100},
        {"^&s0C^&a3M      ", 120, first_line + 100},  // four of the six blanks fit
        {"^&a3M      ^9 ", 300, first_line},
        {"^&l8D^&l2E", 0, 2 * 75 + 56},  // a baseline lies at 3/4 of its line
        {"^&l4C\n", 0, top_margin + 38 + 50},
        {"^&l72u-72Z", 60, first_line - 60},
        {"^*p50x50Y^&f0S^&a90P^*p900x900Y^&a0P^&f1S", 100, top_margin + 100},
        // The stack has 20 entries.
        {job("^*p50X") + repeated(20, "^&f0S") + "^*p9X^&f0S^&f1S", 100, first_line},
        {repeated(59, "\n"), 0, first_line + 5900},
        {repeated(60, "\n"), 0, first_line, 2},
        {job("^&l5F") + repeated(6, "\n"), 0, first_line + 100, 2},
        {job("^&l0L") + repeated(65, "\n"), 0, first_line + 6500 - paper_length, 2},
        {"^&a+65R", 0, first_line + 6500 - paper_length, 2},
        // Lines of an inch: a move that is too long for the next page ends on the one after it.
        {"^&l48C^&a+32767R", 0, top_margin + 450, 3},
        {"  \f", 120, first_line, 2},
        // Vertical tabs: channel 5 has every third line, 2 the last, 1 the first and 3 all lines.
        {"  ^&l5V^&l5V", 0, first_line + 600},
        {"^&l2V^&l1V", 0, first_line, 2},
        {"^&l9E^&a-8R^&l3V", 0, 900 + 75},
        // A table of the job's own, with the third line in channel 16.
        {with_data("^&l", {0, 0, 0, 0, 0x80, 0}) + "^&l16V", 0, first_line + 200},
    };
    for (const auto &[moves, x, y, page] : cases) {
        SCOPED_TRACE(testing::PrintToString(moves.bytes));
        const job dot = "^*c1h1v0P";
        interpreter_run run = print(moves + dot);
        ASSERT_EQ(run.pages.size(), page);
        EXPECT_EQ(ink_of(run.pages.back()), (ink{page_left + x, y, 1, 1, 1}));
    }
}

TEST(Pcl5Page, turns_with_orientation_and_print_direction)
{
    // 600 by 200 dots, an inch from the left edge of the logical page and below its top margin.
    const job rule = "^*p300x300Y^*c300a100b0P";
    constexpr int landscape_left = 120;  // the logical page begins so far from the edge
    const struct {
        job setup;
        int x, y, width, height;
    } cases[] = {
        {"", 750, 900, 600, 200},
        {"^&l1O", 900, paper_length - landscape_left - 600 - 600, 200, 600},
        {"^&l2O", paper_width - 750 - 600, paper_length - 900 - 200, 600, 200},
        {"^&l3O", paper_width - 900 - 200, landscape_left + 600, 200, 600},
        // The margins turn along. At 90 degrees the top margin is what was the left one, 0.
        {"^&a90P", page_left + 600, paper_length - 600 - 600, 200, 600},
        {"^&a180P", paper_width - 750 - 600, paper_length - 900 - 200, 600, 200},
        {"^&a270P", paper_width - page_left - 600 - 200, 600, 200, 600},
    };
    for (const auto &[setup, x, y, width, height] : cases) {
        SCOPED_TRACE(testing::PrintToString(setup.bytes));
        ink box = ink_of(setup + rule);
        EXPECT_NEAR(box.x, x, 1);  // a position is a unit of two dots
        EXPECT_NEAR(box.y, y, 1);
        EXPECT_EQ(box, (ink{box.x, box.y, width, height, 600 * 200}));
    }
}

TEST(Pcl5Page, is_ejected_only_when_it_should_be)
{
    const struct {
        job body;
        std::size_t pages;
    } cases[] = {
        {"^E^&l26a1O  \r\n^E", 0},  // nothing is drawn
        {"\f\f", 2},
        {"A^EB", 2},
        {"A\f^E", 1},
        {"A^&l0AB^&l0OC", 2},  // by the paper size, not by the orientation that it has
        {"A^&l1OB", 2},
        {"A^&l1HB", 2},       // by the paper source
        {"^&r1FA^&r1FB", 2},  // flushed only when there is something on it
        {"A^&a0GB", 2},       // by the next side
        {"^&dD ^E", 1},       // an underlined blank is a mark
        {"^*c0a5b0P^E", 0},   // a rectangle without width isn't
        {"A^%0B^%0AB", 1},    // HP-GL/2 goes on with the page
    };
    for (const auto &[body, pages] : cases)
        EXPECT_EQ(print(body).pages.size(), pages) << testing::PrintToString(body.bytes);
}

TEST(Pcl5Page, a_last_blank_page_can_be_suppressed)
{
    interpreter_settings settings{
        .on_start = [] { OMSetDefaultBool(OMBLANKSUPPRESS, OMSYSTEM, true); }};
    EXPECT_EQ(print("A\f\f", "", settings).pages.size(), 1u);
    EXPECT_EQ(print("\f\fA\f", "", settings).pages.size(), 3u);
}

TEST(Pcl5Page, carries_paper_source_and_copies_until_the_reset)
{
    // Three copies from the manual feed. A length of 84 lines takes Legal, an unknown size Letter.
    interpreter_run run = print("^&l26a2h3XA^&l84PB^&l999AC^ED");
    ASSERT_EQ(run.pages.size(), 4u);
    constexpr int a4 = 7014, legal = 8400;
    const int lines[] = {a4, legal, paper_length, paper_length};
    for (int i = 0; i < 4; ++i) {
        const PageOutputDescription &page = run.pages[i].description;
        EXPECT_EQ(page.lines + 2 * page.topMargin, lines[i]);
        EXPECT_EQ(page.copies, i < 3 ? 3 : 1);
        EXPECT_EQ(page.manualFeed != 0, i < 3);
    }
}

TEST(Pcl5Page, starts_from_the_settings_of_pjl)
{
    expect_same_pages(print("A\r\nB",
                            "@PJL SET ORIENTATION=LANDSCAPE\n@PJL SET LPARM:PCL PITCH=12\n"
                            "@PJL SET FORMLINES=30\n"),
                      print("^&l1o4D^(s12HA\r\nB"));
}

TEST(Pcl5Page, has_the_custom_size_of_the_settings_or_one_that_exists)
{
    const std::string custom = "SET PAPER=CUSTOM\n";
    const struct {
        std::string settings;
        int width, length, left;
    } cases[] = {
        // The settings are in hundredths of a millimetre. At first they are 11.7 by 17.7 inches.
        {custom, 7020, 10620, 150},
        {custom + "@PJL SET CUSTOMWIDTH=10160\n@PJL SET CUSTOMHEIGHT=15240\n"
                  "@PJL SET CUSTOMMARGIN=1270\n",
         2400, 3600, 300},
        {custom + "@PJL SET CUSTOMWIDTH=254000\n", paper_width, paper_length, 150},
        {custom + "@PJL SET CUSTOMHEIGHT=1\n", paper_width, paper_length, 150},
        {"DEFAULT PAPER=UNKNOWN\n@PJL RESET\n", paper_width, paper_length, 150},
    };
    for (const auto &[settings, width, length, left] : cases) {
        SCOPED_TRACE(settings);
        interpreter_run run = print("^*c9a9b0P", "@PJL " + settings);
        ASSERT_EQ(run.pages.size(), 1u);
        const PageOutputDescription &page = run.pages[0].description;
        EXPECT_EQ(page.paperWidth, width);
        EXPECT_EQ(page.lines + 2 * page.topMargin, length);
        EXPECT_EQ(ink_of(run.pages[0]).x, left);
    }
}

// A command that fills it follows. "g" sets the ID of a pattern or shade, and "P" fills with black
// (0), white (1), a shade (2), a hatch (3), a downloaded pattern (4) or the current pattern (5).
const job square = "^*p0x0Y^*c160a160b";
constexpr long square_dots = 320 * 320;

// A pattern of 300 dpi, 8 dots wide, with `bits` in every other row.
job pattern(int id, int bits = 0xf0)
{
    return job("^*c" + std::to_string(id) + "G") +
           with_data("^*c", {0, 0, 1, 0, 0, 2, 0, 8, bits, 0});
}

TEST(Pcl5Fills, cover_their_share_of_a_rectangle)
{
    // Shades have seven levels, so one of 45 percent covers only about that much.
    constexpr double shade_tolerance = 0.06;
    const struct {
        job body;
        double share;
        double tolerance = 0.01;
    } cases[] = {
        {square + "0P", 1},
        {square + "150g2P", 1},
        {square + "45g2P", 0.45, shade_tolerance},
        {square + "0P" + square + "80b1P", 0.5},
        {square + "0P" + square + "45g2P", 1},
        {square + "0P^*v1O" + square + "45g2P", 0.45, shade_tolerance},  // opaque
        {square + "0P^*l85O" + square + "80b0P", 0.5},  // operation 85 inverts the page
        {pattern(5) + square + "4P", 0.25},
        // Patterns that replace or delete others, also while they are the current one.
        {pattern(5) + "^*v4T" + pattern(5, 0xff) + square + "5P", 0.5},
        {pattern(5) + pattern(6) + "^*c5g2Q" + square + "6g4P", 0.25},
        {pattern(5) + "^*v4T" + pattern(6) + pattern(6, 0xff) + square + "5P", 0.25},
        {pattern(5) + "^*v4T^*c2Q" + square + "5P", 1},
        {pattern(5) + "^*v4T" + pattern(6) + "^*c5g2Q" + square + "5P", 1},
        {pattern(5) + "^*c5Q" + pattern(6, 0xff) + "^E" + square + "6g4p5g4P", 0.25},
        // A pattern with two resolutions is refused, and there is no seventh hatch. So only the
        // flat black rectangle is drawn.
        {pattern(5) + with_data("^*c", {20, 0, 1, 0, 0, 1, 0, 8, 1, 44, 2, 88, 255}) + square +
             "4p7g3p16b0P",
         0.1},
    };
    for (const auto &[body, share, tolerance] : cases)
        EXPECT_NEAR(double(ink_of(body).dots) / square_dots, share, tolerance)
            << testing::PrintToString(body.bytes);
}

TEST(Pcl5Fills, patterns_start_at_their_reference_point)
{
    // The left half of the pattern's first row, from the cursor on.
    EXPECT_EQ(ink_of(pattern(1) + "^*p103x101Y^*p0R^*c8a2b4P"),
              (ink{page_left + 206, top_margin + 202, 8, 2, 16}));
}

}  // namespace
