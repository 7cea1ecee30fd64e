#include "interpreter/languages/pcl5/jobs_fixture.h"

namespace {

using namespace pcl5_testing;

TEST(Pcl5Fonts, the_best_font_is_selected)
{
    const struct {
        std::vector<bitmap_font> fonts;
        job request;
        long chosen;
    } cases[] = {
        {{{.id = 1, .pitch = 12}, {.id = 2}}, "^(s10H", 2},
        {{{.id = 1, .points = 10}, {.id = 2, .points = 12.2}}, "^(s12V", 2},
        {{{.id = 1}, {.id = 2, .proportional = true}}, "^(s1P", 2},
        {{{.id = 1, .weight = 3}, {.id = 2, .weight = 5}, {.id = 3, .weight = 7}}, "^(s4B", 2},
        {{{.id = 1, .weight = -1}, {.id = 2, .weight = -3}}, "^(s-2B", 2},
        {{{.id = 1, .typeface = 200}, {.id = 2, .typeface = 4096 + 200}}, "^(s4296T", 2},
        {{{.id = 1, .resolution = 300}, {.id = 2}}, "", 2},
        {{{.id = 1, .orientation = 1}, {.id = 2}}, "", 2},
        {{{.id = 2}, {.id = 3}}, "", 2},  // the first one, where nothing tells them apart
        {{{.id = 1}, {.id = 2}}, "^(2X", 2},
        {{{.id = 1}, {.id = 2}}, "^(1X^)2X\016", 2},
        {{{.id = 1}, {.id = 2}}, "^(1X^*c1d2F", 2},                 // the other is deleted
        {{{.id = 1}, {.id = 2}}, "^*c2d5F^E^(8U^(s200T", 2},        // only this one is permanent
        {{{.id = 1}, {.id = 2}}, "^(2X^*c9d6F^*c2d2F^(1X^(9X", 2},  // a copy of it, under the ID 9
    };
    for (const auto &[fonts, request, chosen] : cases) {
        job body = "";
        for (const bitmap_font &font : fonts)
            body = body + font.download();
        EXPECT_EQ(ink_of(body + "^(8U^(s200T" + request + "A").dots, chosen)
            << testing::PrintToString(request.bytes);
    }
}

TEST(Pcl5Fonts, bitmap_characters_arrive_whole)
{
    const bitmap_font font{.proportional = true};
    auto printed = [&](const job &character) { return font.download() + character + "^(1XAA"; };
    const job plain =
        printed(font.character(in_pixels, 10, 4, {0x1f, 0, 0x1f, 0, 0x1f, 0, 0xff, 0xc0}));
    // Twice three rows of 5 dots and one of 10.
    EXPECT_EQ(ink_of(plain), (ink{page_left, first_line, 50 + 10, 4, 2 * (3 * 5 + 10)}));
    expect_same_pages({
        // The first row comes twice more. The last one asks for more rows and dots than there are.
        {"runs", printed(font.character(in_runs, 10, 4, {2, 3, 5, 2, 9, 0, 200})), plain},
        {"bits beyond the width",
         printed(font.character(in_pixels, 10, 4, {0x1f, 1, 0x1f, 2, 0x1f, 3, 0xff, 0xff, 7})),
         plain},
        {"continued",
         printed(font.character(in_runs, 10, 4, {2, 3}) + with_data("^(s", {4, 1, 5, 2, 0, 0, 10})),
         plain},
        {"runs cut short", printed(font.character(in_runs, 10, 4, {2, 3})), printed("")},
        {"no width", printed(font.character(in_pixels, 0, 4, {1, 2, 3})), printed("")},
        {"stray continuation", printed(with_data("^(s", {4, 1, 'X', 'X'})), printed("")},
    });
}

TEST(Pcl5Fonts, resident_fonts_follow_the_requests)
{
    const job times = "^(s1p14v4101T";
    expect_same_pages({
        {"shift out and in", "^)s1p14v4101TA\016B\017C", job("A") + times + "B^(3@C"},
        {"a font change ends the HMI", "^&k30H^(s3BAB", "^(s3BAB"},
        {"unknown symbol set", "^(999Q\xc5", "^(8U\xc5"},
        {"backspace", "AB\b_C", "AB^&a1C_C"},
        {"underlined gap", "^&dDA^&a+2CB\tC", "^&dDA  B    C"},
        {"deleted font", bitmap_font{}.download() + "^(1X^*c2F^(s4099TA", "A"},
        {"refused header", job("^*c1D") + with_data("^)s", {0, 10, 10, 0, 'X', 'X', 'X'}) + "^(1XA",
         "A"},
        {"copy", times + "^*c4d6F^(3@^(0N^(s14V^(4X\xe9", times + "^(0N\xe9"},
    });
    // A narrow character is centred on a wide one, and the line goes on after the wide one.
    EXPECT_EQ(ink_of(times + "W\b.|").width, ink_of(times + "W|").width);
}

// Operation 240 paints the pattern, here black, also where an opaque character is white. Characters
// of 110 points are drawn as outlines.
TEST(Pcl5Fonts, opaque_characters_of_any_size_combine_their_white_too)
{
    for (job font : {"^(s1p12v4148T", "^(s1p110v4148T"}) {
        ink plain = ink_of(font + "O"), opaque = ink_of(font + "^*v1N^*l240OO");
        EXPECT_LT(plain.dots, 0.6 * plain.width * plain.height);
        EXPECT_EQ(opaque.dots, opaque.width * opaque.height) << opaque;
    }
}

TEST(Pcl5Fonts, a_font_is_found_by_its_name)
{
    const bitmap_font font{.id = 7};
    const job download = named(HP_SET_FONT_ID, "sans") + font.header() + font.bar();
    EXPECT_EQ(ink_of(download + named(HP_SELECT_PRIMARY, "sans") + "A").dots, 7);
    EXPECT_EQ(ink_of(download + "^*c3D" + named(HP_ASSOCIATE_FONT, "sans") + "^(3XA").dots, 7);
    // The reset removes the ID, so that a resident font prints.
    EXPECT_GT(ink_of(download + "^*c5f3D" + named(HP_ASSOCIATE_FONT, "sans") + "^E^(3XA").dots,
              100);
}

TEST(Pcl5Fonts, a_downloaded_symbol_set_translates_codes)
{
    auto set = [](char last) { return download_100q(last, {0, 'x', 0, 0xe9}); };
    expect_same_pages({
        {"in use", set('B') + "^(100QAB", "^(0Nx\xe9"},
        {"deleted", set('B') + "^(100QA^*c2SB", "xB"},
        {"beside a font that is bound to a set of that name",
         bitmap_font{.symbolSet = set_100q}.download() + set('B') + "^(100Q^(s200TA", "^(0Nx"},
        {"wrong length", set('C') + "^(100QAB", "AB"},
    });
}

TEST(Pcl5TestPages, print_one_page_each_and_leave_nothing_behind)
{
    for (job page : {"^|p1T", "^|p2T", "^z"}) {
        interpreter_run run = print(job("A") + page + "B");
        ASSERT_EQ(run.pages.size(), 3u);
        EXPECT_GT(ink_of(run.pages[1]).dots, 20000);
        EXPECT_EQ(ink_of(run.pages[2]), ink_of("B"));
    }
    EXPECT_GT(print("^|p4T").pages.size(), 1u);
}

}  // namespace
