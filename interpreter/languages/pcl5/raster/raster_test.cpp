/*
 * Prints small PCL jobs through the whole interpreter and checks the dots on the page. Most checks
 * are rows of a table, each with its commands and the expected picture as text, which one
 * parameterized test runs. The tests after it build their jobs in loops, for orientations, logical
 * operations, huge repeat counts and short memory. The helpers at the top compose: row(), plane()
 * and block() make data, on_a_page() places the cursor and ends the image, and page_of() prints
 * the result.
 */
#include <gtest/gtest.h>

#include "interpreter/graphics/image/picture_fixture.h"
#include "interpreter/languages/pcl5/jobs_fixture.h"
#include "interpreter/languages/pcl5/raster/row_decoding.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

using namespace pcl5_testing;

// Data that completes a row: all of it, or the last plane. The case simple_rgb sends two planes
// with plane() and the third with this.
job row(const job &data)
{
    return with_data("^*b", data);
}

// Data for one plane with more to come. Nothing is printed until a row() follows.
job plane(const job &data)
{
    return with_data("^*b", data, 'V');
}

// The values of both enumerations go into the job as bytes, so their order matters.
enum color_space : int { rgb, cmy, srgb };
enum pixel_encoding : int { indexed_by_plane, indexed_by_pixel, direct_by_plane, direct_by_pixel };

// The short form of the configuration of image data, with as many bits for each primary.
job configure(color_space space, pixel_encoding encoding, int index_bits, int primary_bits = 8)
{
    // Six bytes: the space, the encoding, the bits of an index, and then the bits of each of the
    // three primaries.
    return with_data("^*v",
                     {space, encoding, index_bits, primary_bits, primary_bits, primary_bits});
}

// A block of the adaptive method. The count is that of the data's bytes, or of rows.
job block(int method, int count, const job &data = "")
{
    // The high byte of the count comes first, as transfer_adaptive() reads it: 0x0102 is sent as
    // 1, 2.
    return job{method, count >> 8, count & 0xff} + data;
}
// Has to be a method that transfer_adaptive() doesn't handle. It then clears the row and drops the
// rest of the transfer, so the case "adaptive" shows nothing of the 0xff that follows.
constexpr int unknown_method = 6;

// Two inches from the corner of the logical page, and where that is in the page bitmap: on Letter,
// the logical page begins 50 dots to the right of the bitmap's corner and 100 above it.
const job to_corner = "^*p600x600Y";
constexpr PDIipoint corner{1200 + 50, 1200 - 100};
// Mode 1 is RAS_START_AT_CURSOR without scaling, so pixels have the size that the resolution gives
// them.
const job start = "^*r1A";

// Each pixel of the source is as large as a cell of the halftone screen.
constexpr int screen_cell = 16;

// Gives the source size and the destination size, then starts in mode 3, at the cursor and scaled.
// The sizes come first because geometry() reads them when the image starts.
job enlarged(int width, int height)
{
    // 16 dots at 600 dpi are 19.2 decipoints, so enlarged(4, 1) asks for 76.8 by 19.2.
    constexpr double decipoints = screen_cell * 720.0 / 600;
    auto text = [](double number) { return std::to_string(number); };
    return "^*r" + std::to_string(width) + "s" + std::to_string(height) + "T^*t" +
           text(width * decipoints) + "h" + text(height * decipoints) + "V^*r3A";
}

job on_a_page(const job &commands)
{
    // The top margin is set before the cursor, since `corner` counts from the resulting page. The
    // end command closes an image that the commands left open.
    return "^&l0E" + to_corner + commands + "^*rC";
}

drawn_page page_of(const job &commands)
{
    interpreter_run run = print(on_a_page(commands));
    // The check doesn't stop the test, but at(0) throws when there is no page at all.
    EXPECT_EQ(run.pages.size(), 1u);
    return {run.pages.at(0)};
}

// In a picture, a space parts the rows, `#` is black, `.` is white, and a higher digit is a darker
// gray. White at the end of a row is left out, and a row that is all white is a single dot.
struct raster_case {
    const char *name;
    job commands;
    const char *picture;  // as picture_of() draws it
    // The default suits 75 dpi, as 600 / 75 = 8. Scaled images use screen_cell, so that each
    // character covers one whole halftone cell.
    int cell = 8;         // dots for each of its characters: a pixel at 75 dpi
};

// GoogleTest calls this to show the parameter. The tests are only numbered, so the name in a
// failure comes from here.
void PrintTo(const raster_case &each, std::ostream *out)
{
    *out << each.name;
}

// Rule sizes are in units of 1/300 inch: 32 by 8 units are 64 by 16 dots, at 8 dots a pixel.
const job black_square = "^*c32a8b0P";  // 8 by 2 pixels
// Drawn after an image, it shows where the cursor ended up.
const job mark = "^*c4a4b0P";           // one pixel at the cursor

// The table in commands.cpp tells what each command does.
const raster_case cases[] = {
    {"unencoded", start + row({0xa0, 0x01}) + row("") + row({0x40}), "#.#............# . .#"},
    {"run_length", start + "^*b1M" + row({1, 0x81, 0, 0x40, 7}), "#......##......#.#"},
    {"packbits", start + "^*b2M" + row({0x80, 0xff, 0x80, 0, 0x40}), "#.......#........#"},
    {"delta_row", start + "^*b3M" + row({0x20, 0x80, 0x80}) + row("") + row({1, 0x40}),
     "#.......# #.......# #........#"},
    {"long_delta_offset", start + "^*b3M" + row({0, 0x80, 31, 255, 255, 255, 0, 1}), "#"},
    {"replacement_delta", start + "^*b9M" + row({0xa0, 0x80}) + row({0x10, 0x40}),
     "........#.......# ........#........#"},
    {"adaptive",
     start + "^*b5M" +
         row(block(RAS_UNENCODED, 1, {0xc0}) + block(RAS_DUPLICATE_ROWS, 1) +
             block(RAS_DELTA_ROW, 2, {1, 0x80}) + block(RAS_EMPTY_ROWS, 1) +
             block(RAS_RUN_LENGTH, 2, {0, 0x20}) + block(unknown_method, 1) +
             block(RAS_UNENCODED, 1, {0xff})),
     "## ## ##......# . ..#"},
    {"sequence_goes_on_after_data",
     start + "^*b1w\x80"
             "1y1W\x40",
     "# . .#"},
    {"x_offset_moves_one_row", start + "^*b12X" + row({0x80}) + row({0x80}), "........# #"},
    {"width_and_height_cut", "^*r3s1T" + start + row({0xff}) + row({0xff}), "###"},
    {"negative_y_offset_adds_no_rows", "^*r1T" + start + "^*b-5Y" + row({0x80}) + row({0x80}), "#"},
    {"height_0_prints_nothing", "^*r0T" + start + row({0xff}) + "^*rB" + mark, "#"},
    {"implicit_start_keeps_margin", start + row({0x80}) + "^*rB^*p0X" + row({0x40}), "# .#"},
    {"reset_forgets_method", start + "^*b1M^*rC" + start + row({0x80, 0x80}), "#.......#"},
    {"cursor_ends_below", start + row({0x40}) + "^*rB" + mark, ".# #"},
    {"cursor_ends_below_height", "^*r3T" + start + row({0x40}) + "^*rB" + mark, ".# . . #"},
    {"cursor_moves_between_rows", start + row({0x80}) + "^*p+4Y" + row({0x80}), "# . #"},
    {"white_is_transparent", black_square + "^*r8S" + start + row({0x80}), "######## ########"},
    {"white_can_be_opaque", black_square + "^*v1N^*r4S" + start + row({0x80}), "#...#### ########"},
    {"at_600_dpi", "^*t600R" + start + row({0xa0}) + row({0x50}) + row({0x01}), "#.# .#.# .......#",
     1},
    {"250_dpi_is_300", "^*t250R" + start + row({0xa0}), "##..## ##..##", 1},

    {"simple_rgb", "^*r3U" + enlarged(4, 1) + plane({0x50}) + plane({0x30}) + row({0x10}), "#74",
     screen_cell},
    {"simple_cmy", "^*r-3U" + enlarged(4, 1) + plane({0x50}) + plane({0x30}) + row({0x10}), ".36#",
     screen_cell},
    {"seed_from_plane_before", "^*r-3U^*b3m1S" + enlarged(2, 1) + plane({0, 0x40}) + row(""), ".#",
     screen_cell},
    {"direct_by_plane",
     configure(rgb, direct_by_plane, 1, 1) + enlarged(3, 1) + plane({0x60}) + plane({0x40}) +
         row({0x40}),
     "#.7", screen_cell},
    {"direct_by_pixel",
     configure(rgb, direct_by_pixel, 8) + enlarged(3, 1) + row({0, 0, 0, 255, 255, 255, 0, 255, 0}),
     "#.4", screen_cell},
    {"srgb_white_is_blank",
     configure(srgb, direct_by_pixel, 8) + enlarged(2, 1) + row({255, 255, 255, 0, 0, 0}), ".#",
     screen_cell},
    {"assigned_colors",
     configure(rgb, indexed_by_pixel, 4) + "^*v128a128b128c9I" + enlarged(3, 1) + row({0x97, 0x00}),
     "5.#", screen_cell},
    {"eight_pens_take_half_a_byte_each",
     configure(rgb, indexed_by_pixel, 4) + "^%0BNP8^%0A" + enlarged(4, 1) + row({0x70, 0xf8}),
     ".#.#", screen_cell},
    {"skipped_and_empty_rows_are_white_whatever_index_0_is",
     configure(rgb, indexed_by_pixel, 8) + enlarged(1, 4) + row({0}) + "^*b1Y" + row("") + row({0}),
     "# . . #", screen_cell},
    {"skipped_rows_are_white_in_rgb_planes_and_empty_ones_black",
     "^*r3U" + enlarged(1, 4) + plane({0}) + plane({0}) + row({0}) + "^*b1Y" + plane("") +
         plane("") + row(""),
     "# . #", screen_cell},
    {"short_row_ends_with_its_data",
     configure(rgb, indexed_by_plane, 1) + "^*v0I" + enlarged(16, 1) + row({0x0f}), "########",
     screen_cell},
    {"simple_palette_is_fixed", "^*v128a128b128c1I" + enlarged(1, 1) + row({0x80}), "#",
     screen_cell},
    {"bad_configuration_is_ignored",
     configure(rgb, indexed_by_pixel, 3) + enlarged(2, 1) + row({0x40}), ".#", screen_cell},
    {"pop_brings_colors_back",
     configure(rgb, indexed_by_pixel, 1) + "^*p0P^*v128a128b128c1I^*p1P" + enlarged(2, 1) +
         row({0x40}),
     ".#", screen_cell},
    {"stored_copy_is_independent",
     configure(rgb, indexed_by_pixel, 1) + "^&p5i6c5S^*v128a128b128c1I" + enlarged(1, 1) +
         row({0x80}) + "^*rB^&p0S" + enlarged(1, 1) + row({0x80}),
     "5 #", screen_cell},
    {"foreground_tints", configure(rgb, indexed_by_pixel, 1) + "^*v128a128b128c1i1S^*r1U^*c8a8b0P",
     "5", screen_cell},
    // 38.4 decipoints are two cells.
    {"one_size_keeps_proportions", "^*r2s1T^*t38.4H^*r3A" + row({0x40}) + "^*rB^*c8a8b0P", ".# #",
     screen_cell},
};

class RasterJob : public testing::TestWithParam<raster_case> {};

TEST_P(RasterJob, prints)
{
    // The picture is read from `corner`, so a case also fails when its image is in the wrong
    // place.
    EXPECT_EQ(picture_of(page_of(GetParam().commands), corner, GetParam().cell),
              GetParam().picture);
}

INSTANTIATE_TEST_SUITE_P(, RasterJob, testing::ValuesIn(cases));

// A raster of 4 by 2 pixels must cover what a rule from the same cursor does.
TEST(Raster, turns_like_a_rule_in_every_orientation_and_print_direction)
{
    // The quotient by 4 is the orientation and the remainder the print direction: 6 is orientation
    // 1 with 180 degrees.
    for (int turns = 0; turns < 16; ++turns) {
        job turn = "^&l" + std::to_string(turns / 4) + "O^&a" + std::to_string(turns % 4 * 90) +
                   "P^*r0F" + to_corner;
        // Both shapes are 32 by 16 dots: 4 by 2 pixels at 75 dpi, and a rule of 16 by 8 units at
        // 300 to an inch. The test compares just the boxes around the marks.
        PDIibox raster = page_of(turn + start + row({0xf0}) + row({0xf0})).marks().value();
        PDIibox rule = page_of(turn + "^*c16a8b0P").marks().value();
        EXPECT_EQ(raster, rule) << "orientation " << turns / 4 << ", direction " << turns % 4;
    }
}

TEST(Raster, runs_along_the_width_of_the_paper_in_landscape_unless_told_otherwise)
{
    // The two rows differ, so the picture tells along which side of the paper they run.
    drawn_page page = page_of("^&l1O" + to_corner + start + row({0xf0}) + row({0x80}));
    PDIibox marks = page.marks().value();
    // The picture starts at the marks themselves, so this checks their shape and not their place.
    EXPECT_EQ(picture_of(page, {marks.x0, marks.y0}, 8), "#### #");
}

constexpr PDIipoint first_field{600 + 50, 600 - 100};  // where `to_corner` leads in units of a dot

// 256 operations make four lines, in all 512 by 8 dots.
constexpr int fields_in_a_line = 64;

// Each operation gets a field of 8 by 2 dots. The left half was black before, every second pair of
// columns is black in the pattern, and the upper row in the raster. What was there before is drawn
// with the default operation.
job all_logical_operations(int source_opaque, int pattern_opaque)
{
    auto command = [](const char *start, int value, char letter) {
        return job(start + std::to_string(value) + letter);
    };
    // patterns.cpp has the format: one row of 8 pixels, 600 (0x258) to an inch.
    const job pattern{20, 0, 1, 0, 0, 1, 0, 8, 2, 0x58, 2, 0x58, 0xcc};
    // The unit of measure comes before the cursor move, which then counts in dots. The pattern's
    // origin is set at the first field. Fields are as wide as the pattern, 8 dots, so every field
    // sees it in the same phase.
    job commands =
        "^&u600D^*t600R^*r8S" + to_corner + "^*p0R" + with_data("^*c1g", pattern) + "^*v4T";
    for (int operation = 0; operation < 256; ++operation) {
        // The image before has moved the cursor down by two rows.
        if (operation > 0)
            commands = commands + (operation % fields_in_a_line ? "^*p+8x-2Y" : "^*p600X");
        // The black half needs a solid pattern and the default operation, or the settings of the
        // field before would alter it. Only then do the pattern and the modes under test come into
        // force.
        commands = commands + "^*v1n1o0t" + command("^*l", PDI_DEFAULT_ROP, 'O') +
                   "^*c4a2b0P^*v4T" + command("^*v", source_opaque, 'N') +
                   command("^*v", pattern_opaque, 'O') + command("^*l", operation, 'O') + start +
                   row({0xff}) + row({0}) + "^*rB";
    }
    return commands;
}

// 1 is white, in the operands and in the operation's table.
bool combined(int operation, bool source_opaque, bool pattern_opaque, bool page, bool source,
              bool pattern)
{
    // A white source pixel leaves the page alone unless the source is opaque. The pattern's
    // transparency counts only where the source is black.
    bool is_transparent = source ? !source_opaque : pattern && !pattern_opaque;
    // The operands form the number of a bit in the operation: pattern 4, source 2, page 1. In
    // operation 252, a white source on a black page under a black pattern picks bit 2, which is
    // set, so the dot is white.
    return is_transparent ? page : operation >> (4 * pattern + 2 * source + page) & 1;
}

TEST(Raster, is_combined_with_page_and_pattern_by_every_logical_operation)
{
    for (const char *model : {"G1", "G2"})
        for (int mode = 0; mode < 4; ++mode) {
            // Bit 0 of the mode makes the source opaque and bit 1 the pattern, which gives all
            // four pairs.
            bool source_opaque = mode & 1, pattern_opaque = mode & 2;
            interpreter_run run =
                print(on_a_page(all_logical_operations(source_opaque, pattern_opaque)),
                      "@PJL SET RENDERMODEL=" + std::string(model) + "\n");
            drawn_page page{run.pages.at(0)};
            for (int operation = 0; operation < 256; ++operation) {
                // Operation 65 is the second field of the second line, 8 dots to the right and 2
                // down from the first.
                PDIipoint field = first_field + PDIipoint{operation % fields_in_a_line * 8,
                                                          operation / fields_in_a_line * 2};
                for (int y = 0; y < 2; ++y)
                    for (int x = 0; x < 8; ++x) {
                        // These repeat the job's layout with 1 as white: the right half was never
                        // blackened, the lower row is 0, and 0xcc leaves columns 2 and 3 of every
                        // four white.
                        bool is_white = combined(operation, source_opaque, pattern_opaque, x >= 4,
                                                 y == 1, x % 4 >= 2);
                        // Stops at the first wrong dot, since a faulty operation would otherwise
                        // report many.
                        ASSERT_EQ(page.ink(field.x + x, field.y + y), !is_white)
                            << model << ", mode " << mode << ", operation " << operation << ", dot "
                            << x << "," << y;
                    }
            }
        }
}

TEST(Raster, without_a_size_is_fitted_to_the_page)
{
    // The logical page is 8 inches wide, and the cursor 2 inches from its left edge.
    PDIibox marks = page_of("^*r2s1t3A" + row({0xc0})).marks().value();
    // The room left is 6 inches wide and taller than 3, so the width decides: 2 by 1 pixels become
    // 3600 by 1800 dots, give or take 4 for rounding.
    EXPECT_NEAR(marks.x1 - marks.x0, 6 * 600, 4);
    EXPECT_NEAR(marks.y1 - marks.y0, 3 * 600, 4);
}

TEST(Raster, repeats_rows_beyond_the_page_at_no_cost)
{
    // Each transfer asks for 10000 * 65535 further rows, some 655 million, in 30004 bytes. That
    // stays below most_transfer_bytes, so no block is cut off.
    job blocks =
        block(RAS_UNENCODED, 1, {0x80}) + repeated(10000, block(RAS_DUPLICATE_ROWS, 0xffff));
    // No height is set, so print_rows() doesn't limit the count. Each transfer begins with an
    // unencoded block, because the row is cleared at its start.
    job commands = start + "^*b5M" + repeated(20, row(blocks));
    // The right edge is inclusive: a pixel of 8 dots that starts at corner.x ends at corner.x + 7.
    EXPECT_EQ(page_of(commands).marks()->x1, corner.x + 7);  // one pixel at 75 dpi
}

TEST(Raster, gives_the_whole_page_or_a_report_when_memory_is_short)
{
    job commands = configure(rgb, indexed_by_pixel, 8) + "^*t150R^*r800S" + start;
    for (unsigned y = 0, noise = 1; y < 500; ++y) {
        job data = repeated(800, {0});
        for (char &index : data.bytes) {
            // A fixed seed gives the same rows in every run. The multiplication wraps, as unsigned
            // arithmetic may.
            noise = noise * 1103515245 + 12345;
            // The top three of 32 bits make an index from 0 to 7.
            index = noise >> 29;
        }
        commands.bytes += row(data).bytes;
    }
    // Printed without a limit set here, as the reference for the runs below.
    drawn_page whole = page_of(commands);
    int reports = 0;
    // Grows by about a sixth each time: 700, 816, 952 and so on, below 4000.
    for (std::size_t kib = 700; kib < 4000; kib += kib / 6) {
        interpreter_run run =
            interpreter_run_job(framed(on_a_page(commands)).bytes, {.pool_size = kib << 10});
        // An exit code or a message counts as a report. A run with neither must deliver exactly
        // the reference page.
        if (run.exit_code != 0 || !run.messages.empty())
            ++reports;
        else
            EXPECT_TRUE(run.pages.size() == 1 && run.pages[0].pixels == whole.pixels) << kib;
    }
    // At least one size must have been too small, or the loop would have shown nothing about short
    // memory.
    EXPECT_GT(reports, 0);
}

}  // namespace
