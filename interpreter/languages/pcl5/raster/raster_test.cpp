#include <gtest/gtest.h>

#include "interpreter/graphics/image/testing_picture.h"

namespace {

using std::string;

string bytes(std::initializer_list<int> values)
{
    return {values.begin(), values.end()};
}

string with_data(const string &opening, char letter, const string &data)
{
    return opening + std::to_string(data.size()) + letter + data;
}

string row(std::initializer_list<int> data)
{
    return with_data("\e*b", 'W', bytes(data));
}

string plane(std::initializer_list<int> data)
{
    return with_data("\e*b", 'V', bytes(data));
}

string configure(std::initializer_list<int> data)
{
    return with_data("\e*v", 'W', bytes(data));
}

// Two inches from the corner of the logical page, on a Letter sheet.
const string to_corner = "\e*p600x600Y";
constexpr PDIipoint corner{1250, 1100};
const string start = "\e*r1A";

// Each pixel of the source is as large as a cell of the halftone screen.
string enlarged(int width, int height)
{
    auto text = [](double number) { return std::to_string(number); };
    return "\e*r" + std::to_string(width) + "s" + std::to_string(height) + "T\e*t" +
           text(width * 19.2) + "h" + text(height * 19.2) + "V\e*r3A";
}

string whole_job(const string &commands)
{
    return "\e%-12345X@PJL ENTER LANGUAGE=PCL\n\eE\e&l2a0E" + to_corner + commands +
           "\e*rC\eE\e%-12345X";
}

drawn_page print(const string &commands)
{
    interpreter_run run = interpreter_run_job(whole_job(commands));
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_EQ(run.pages.size(), 1u);
    return {run.pages.at(0)};
}

struct raster_case {
    const char *name;
    string commands;
    const char *picture;
    int cell = 8;  // a pixel at 75 dpi
};

void PrintTo(const raster_case &each, std::ostream *out)
{
    *out << each.name;
}

const string black_square = "\e*c32a8b0P";  // 8 by 2 pixels
const string mark = "\e*c4a4b0P";           // one pixel at the cursor

const raster_case cases[] = {
    {"unencoded", start + row({0xa0, 0x01}) + row({}) + row({0x40}), "#.#............# . .#"},
    {"run_length", start + "\e*b1M" + row({1, 0x81, 0, 0x40, 7}), "#......##......#.#"},
    {"packbits", start + "\e*b2M" + row({0x80, 0xff, 0x80, 0, 0x40}), "#.......#........#"},
    {"delta_row", start + "\e*b3M" + row({0x20, 0x80, 0x80}) + row({}) + row({1, 0x40}),
     "#.......# #.......# #........#"},
    {"long_delta_offset", start + "\e*b3M" + row({0, 0x80, 31, 255, 255, 255, 0, 1}), "#"},
    {"replacement_delta", start + "\e*b9M" + row({0xa0, 0x80}) + row({0x10, 0x40}),
     "........#.......# ........#........#"},
    {"adaptive", start + "\e*b5M" + row({0, 0, 1, 0xc0, 5, 0,    1, 3, 0, 2, 1, 0x80, 4,   0,
                                         1, 1, 0, 2,    0, 0x20, 6, 0, 1, 0, 0, 1,    0xff}),
     "## ## ##......# . ..#"},
    {"sequence_goes_on_after_data",
     start + "\e*b1w\x80"
             "1y1W\x40",
     "# . .#"},
    {"x_offset_moves_one_row", start + "\e*b12X" + row({0x80}) + row({0x80}), "........# #"},
    {"width_and_height_cut", "\e*r3s1T" + start + row({0xff}) + row({0xff}), "###"},
    {"height_0_prints_nothing", "\e*r0T" + start + row({0xff}) + "\e*rB" + mark, "#"},
    {"implicit_start_keeps_margin", start + row({0x80}) + "\e*rB\e*p0X" + row({0x40}), "# .#"},
    {"reset_forgets_method", start + "\e*b1M\e*rC" + start + row({0x80, 0x80}), "#.......#"},
    {"cursor_ends_below", start + row({0x40}) + "\e*rB" + mark, ".# #"},
    {"cursor_ends_below_height", "\e*r3T" + start + row({0x40}) + "\e*rB" + mark, ".# . . #"},
    {"cursor_moves_between_rows", start + row({0x80}) + "\e*p+4Y" + row({0x80}), "# . #"},
    {"white_is_transparent", black_square + "\e*r8S" + start + row({0x80}), "######## ########"},
    {"white_can_be_opaque", black_square + "\e*v1N\e*r4S" + start + row({0x80}),
     "#...#### ########"},
    {"at_600_dpi", "\e*t600R" + start + row({0xa0}) + row({0x50}) + row({0x01}),
     "#.# .#.# .......#", 1},
    {"250_dpi_is_300", "\e*t250R" + start + row({0xa0}), "##..## ##..##", 1},

    {"simple_rgb", "\e*r3U" + enlarged(4, 1) + plane({0x50}) + plane({0x30}) + row({0x10}), "#74",
     16},
    {"simple_cmy", "\e*r-3U" + enlarged(4, 1) + plane({0x50}) + plane({0x30}) + row({0x10}), ".36#",
     16},
    {"seed_from_plane_before", "\e*r-3U\e*b3m1S" + enlarged(2, 1) + plane({0, 0x40}) + row({}),
     ".#", 16},
    {"direct_by_plane",
     configure({0, 2, 1, 1, 1, 1}) + enlarged(3, 1) + plane({0x60}) + plane({0x40}) + row({0x40}),
     "#.7", 16},
    {"direct_by_pixel",
     configure({0, 3, 8, 8, 8, 8}) + enlarged(3, 1) + row({0, 0, 0, 255, 255, 255, 0, 255, 0}),
     "#.4", 16},
    {"srgb_white_is_blank",
     configure({2, 3, 8, 8, 8, 8}) + enlarged(2, 1) + row({255, 255, 255, 0, 0, 0}), ".#", 16},
    {"assigned_colors",
     configure({0, 1, 4, 8, 8, 8}) + "\e*v128a128b128c9I" + enlarged(3, 1) + row({0x97, 0x00}),
     "5.#", 16},
    {"simple_palette_is_fixed", "\e*v128a128b128c1I" + enlarged(1, 1) + row({0x80}), "#", 16},
    {"bad_configuration_is_ignored", configure({0, 1, 3, 8, 8, 8}) + enlarged(2, 1) + row({0x40}),
     ".#", 16},
    {"pop_brings_colors_back",
     configure({0, 1, 1, 8, 8, 8}) + "\e*p0P\e*v128a128b128c1I\e*p1P" + enlarged(2, 1) +
         row({0x40}),
     ".#", 16},
    {"stored_copy_is_independent",
     configure({0, 1, 1, 8, 8, 8}) + "\e&p5i6c5S\e*v128a128b128c1I" + enlarged(1, 1) + row({0x80}) +
         "\e*rB\e&p0S" + enlarged(1, 1) + row({0x80}),
     "5 #", 16},
    {"foreground_tints", configure({0, 1, 1, 8, 8, 8}) + "\e*v128a128b128c1i1S\e*r1U\e*c8a8b0P",
     "5", 16},
    {"one_size_keeps_proportions", "\e*r2s1T\e*t38.4H\e*r3A" + row({0x40}) + "\e*rB\e*c8a8b0P",
     ".# #", 16},
};

class RasterJob : public testing::TestWithParam<raster_case> {};

TEST_P(RasterJob, prints)
{
    EXPECT_EQ(picture_of(print(GetParam().commands), corner, GetParam().cell), GetParam().picture);
}

INSTANTIATE_TEST_SUITE_P(, RasterJob, testing::ValuesIn(cases));

// A raster of 4 by 2 pixels must cover what a rule from the same cursor does.
TEST(Raster, turns_like_a_rule_in_every_orientation_and_print_direction)
{
    for (int turns = 0; turns < 16; ++turns) {
        string turn = "\e&l" + std::to_string(turns / 4) + "O\e&a" +
                      std::to_string(turns % 4 * 90) + "P\e*r0F" + to_corner;
        PDIibox raster = print(turn + start + row({0xf0}) + row({0xf0})).marks().value();
        PDIibox rule = print(turn + "\e*c16a8b0P").marks().value();
        EXPECT_EQ(raster, rule) << "orientation " << turns / 4 << ", direction " << turns % 4;
    }
}

TEST(Raster, runs_along_the_width_of_the_paper_in_landscape_unless_told_otherwise)
{
    drawn_page page = print("\e&l1O" + to_corner + start + row({0xf0}) + row({0x80}));
    PDIibox marks = page.marks().value();
    EXPECT_EQ(picture_of(page, {marks.x0, marks.y0}, 8), "#### #");
}

TEST(Raster, without_a_size_is_fitted_to_the_page)
{
    PDIibox marks = print("\e*r2s1t3A" + row({0xc0})).marks().value();
    EXPECT_NEAR(marks.x1 - marks.x0, 3600, 2);
    EXPECT_NEAR(marks.y1 - marks.y0, 1800, 2);
}

TEST(Raster, repeats_rows_beyond_the_page_at_no_cost)
{
    string blocks = bytes({0, 0, 1, 0x80});
    while (blocks.size() < 32000)
        blocks += bytes({5, 255, 255});
    string commands = start + "\e*b5M";
    for (int i = 0; i < 20; ++i)
        commands += with_data("\e*b", 'W', blocks);
    EXPECT_EQ(print(commands).marks()->x1, corner.x + 7);
}

TEST(Raster, gives_the_whole_page_or_a_report_when_memory_is_short)
{
    string commands = configure({0, 1, 8, 8, 8, 8}) + "\e*t150R\e*r800S" + start;
    for (unsigned y = 0, noise = 1; y < 500; ++y) {
        string data(800, 0);
        for (char &index : data)
            index = (noise = noise * 1103515245 + 12345) >> 29;
        commands += with_data("\e*b", 'W', data);
    }
    drawn_page whole = print(commands);
    int reports = 0;
    for (std::size_t kib = 700; kib < 4000; kib += kib / 6) {
        interpreter_run run = interpreter_run_job(whole_job(commands), {.pool_size = kib << 10});
        if (run.exit_code != 0 || !run.messages.empty())
            ++reports;
        else
            EXPECT_TRUE(run.pages.size() == 1 && run.pages[0].pixels == whole.pixels) << kib;
    }
    EXPECT_GT(reports, 0);
}

}  // namespace
