// What the PIPP/PIPR generator makes of pictures.
#include <random>

#include "common/imaging/generators/generator_fixture.h"
#include "testing/command.h"
#include "testing/host_tool.h"

namespace {

// Print modes that no page gets by itself.
enum tested_mode : std::uint32_t {
    mode_copy_of_two_bits = 3,
    mode_small_cell = 13,
    mode_without_mip = 27,
    mode_400_dpi = 47,
};

constexpr std::uint32_t patch = 48;              // a multiple of every cell's period
constexpr char self_test[] = "pipr piprtest 7";  // a small transfer

void as_copy(PAGE_DATA &page)
{
    page.DocType = e_COPYPAGE;
}

// How much of a square the dots cover, from 0 to 1.
double coverage(const picture &dots, std::uint32_t left, std::uint32_t top,
                std::uint32_t side = patch)
{
    double sum = 0;
    for (std::uint32_t y = top; y < top + side; ++y) {
        for (std::uint32_t x = left; x < left + side; ++x)
            sum += dots.at(x, y);
    }
    // Dividing by the area and by the greatest dot value gives the share. A full patch of 2-bit
    // dots sums to 48 * 48 * 3 = 6912, which comes out as 1.
    return sum / side / side / ((1 << dots.depth) - 1);
}

picture noise(PLANE_TYPE type, std::uint32_t width, std::uint32_t rows)
{
    // The number of rows is the seed, so calls with the same arguments give the same picture, and
    // results of separate jobs can be compared byte by byte.
    std::minstd_rand random{rows};
    return make_picture(type, width, rows, type == PACKED_RGB ? 24 : 8,
                        [&](auto, auto) { return random() >> 8; });
}

struct screen_case {
    // Shown by `PrintTo` when a case fails.
    const char *name;
    std::uint32_t mode_id, depth;
    bool is_diffusion;
};

void PrintTo(const screen_case &screen, std::ostream *out)
{
    *out << screen.name;
}

}  // namespace

class Pictures : public generator_test {
protected:
    picture halftone(const picture &image, std::uint32_t strip_rows = 256,
                     const std::function<void(PAGE_DATA &)> &adjust = {})
    {
        return pass(GEN_PIPP_PIPR_ID, image, strip_rows, adjust);
    }

    // With a changed print mode. Returns the black plane.
    picture halftone_as(const picture &image, std::uint32_t strip_rows,
                        const std::function<void(print_mode_t &)> &change)
    {
        begin_job(GEN_PIPP_PIPR_ID);
        begin_page(image, [&](PAGE_DATA &page) { page.page_output_color_mode = color_mode; });
        // The change comes before the first strip, so that all rows of the page pass under the
        // same mode.
        change(*mode);
        send_strips(image, strip_rows);
        end_page();
        end_job();
        // The other planes stay in `got`, where the test of four colours reads them.
        return got.planes[COLOR_BLACK];
    }

    // Read by `halftone_as` alone; `halftone` leaves the page's colour mode to its caller's
    // `adjust`.
    color_mode_t color_mode = e_Mono;
};

class Screens : public Pictures, public testing::WithParamInterface<screen_case> {};

TEST_P(Screens, print_a_wedge_evenly_and_count_its_toner)
{
    // Each of the 256 tones fills 48 rows, so tone 128 begins at row 6144. Strips of 2000 rows are
    // no multiple of that, and their borders fall inside patches.
    picture wedge =
        make_picture(GREY_TONER, 5 * patch, 256 * patch, 8, [](auto, auto y) { return y / patch; });
    picture dots = halftone_as(wedge, 2000, [](print_mode_t &mode) {
        mode.id = GetParam().mode_id;
        mode.output_bpp = GetParam().depth;
    });
    ASSERT_EQ(dots.rows, wedge.rows);

    double before = 0;
    for (std::uint32_t step = 0; step < 256; ++step) {
        // The middle one of the five patches across is measured, away from the picture's side
        // edges.
        double covered = coverage(dots, 2 * patch, step * patch);
        // Tones 0 and 255 must come out exactly empty and exactly full. The others may be off by
        // 0.015, which is nearly four tones.
        EXPECT_NEAR(covered, step / 255.0, step % 255 == 0 ? 0 : 0.015) << step;
        // Diffusion carries errors over the borders of the patches.
        EXPECT_GE(covered, before - (GetParam().is_diffusion ? 0.005 : 0)) << step;
        before = covered;
    }
    // Coverage times area turns partly inked dots into a number of full ones, the unit in which
    // the counters are compared.
    double toner = 0;
    for (std::uint32_t y = 0; y < dots.rows; y += patch) {
        for (std::uint32_t x = 0; x < dots.width; x += patch)
            toner += coverage(dots, x, y) * patch * patch;
    }
    // The accumulator's count is filled in where the MIP counted nothing, so the sum works for
    // modes with and without a counting MIP.
    EXPECT_NEAR(got.page.mip_pixel_count[COLOR_BLACK] +
                    got.page.accumulator_pixel_count[COLOR_BLACK],
                toner, toner / 100);
}

INSTANTIATE_TEST_SUITE_P(All, Screens,
                         testing::Values(screen_case{"document", print_mode_document, 2, false},
                                         screen_case{"small_cell", mode_small_cell, 2, false},
                                         screen_case{"without_mip", mode_without_mip, 2, false},
                                         screen_case{"copy", print_mode_copy, 1, true},
                                         screen_case{"copy_of_two_bits", mode_copy_of_two_bits, 2,
                                                     true}));

TEST_F(Pictures, are_the_same_however_they_are_cut)
{
    for (PLANE_TYPE type : {GREY_LUMINANCE, PACKED_RGB}) {
        for (auto adjust : {std::function<void(PAGE_DATA &)>{}, {as_copy}}) {
            // Neither side is a round number: 135 rows leave a last strip of 7 rows after strips
            // of 8 or 64, of 3 after 66, and of 2 after 133.
            picture image = noise(type, 101, 135);
            picture expected = halftone(image, 64, adjust);
            EXPECT_EQ(expected.rows, image.rows);
            for (std::uint32_t strip_rows : {8, 66, 133})
                EXPECT_TRUE(halftone(image, strip_rows, adjust).bytes == expected.bytes)
                    << strip_rows;
        }
    }
}

TEST_F(Pictures, lose_no_row_in_the_shortest_strips)
{
    for (PLANE_TYPE type : {GREY_TONER, PACKED_RGB}) {
        // With 13 rows, strips of 12, of 3 and of 1 all end in a strip of a single row, the
        // hardest case for stages that lag behind their input.
        picture image = noise(type, 40, 13);
        picture expected = halftone(image, 12);
        EXPECT_EQ(expected.rows, image.rows);
        EXPECT_EQ(got.page.VIDEO_Y, image.rows);
        for (std::uint32_t strip_rows : {1, 3})
            EXPECT_TRUE(halftone(image, strip_rows).bytes == expected.bytes) << strip_rows;

        // The source stops early, and marks no band as its last.
        begin_job(GEN_PIPP_PIPR_ID);
        begin_page(image);
        // Two strips of five rows are sent. The ten rows that come out must equal the first ten of
        // the full picture, so the rows held back have to be flushed when the page ends.
        send_strips(image, 5, 10);
        end_page();
        end_job();
        EXPECT_TRUE(got.planes[COLOR_BLACK].bytes ==
                    expected.bytes.substr(0, 10 * expected.row_bytes()));
    }
    // The smallest picture there can be, a single pixel, still yields its row.
    EXPECT_EQ(halftone(noise(PACKED_RGB, 1, 1), 1, as_copy).rows, 1u);
}

TEST_F(Pictures, in_colour_get_the_grey_of_netpbm)
{
    constexpr std::uint8_t colors[][3] = {{255, 0, 0},     {0, 255, 0},     {0, 0, 255},
                                          {255, 255, 255}, {250, 128, 114}, {7, 200, 249},
                                          {0, 0, 0}};
    constexpr std::uint32_t count = std::size(colors);
    std::string greys = run_host_tool(
        "ppmtopgm", "P6 " + std::to_string(count) + " 1 255\n" +
                        std::string(reinterpret_cast<const char *>(colors), sizeof colors));
    // The first argument counts bytes along the row, three to a pixel. Byte 150 is the first byte
    // of pixel 50, which lies in the second patch, so it gets the red of the second colour.
    picture dots = halftone(make_picture(PACKED_RGB, count * patch, patch, 24, [&](auto i, auto) {
        return colors[i / 3 / patch][i % 3];
    }));
    for (std::uint32_t i = 0; i < count; ++i) {
        // The grey bytes are taken from the end of the output, so the length of the PGM header in
        // front of them doesn't matter.
        auto grey = static_cast<std::uint8_t>(greys[greys.size() - count + i]);
        // Coverage measures darkness and is inverted to compare it with a grey value. Pure black
        // and pure white allow no deviation.
        EXPECT_NEAR(255 * (1 - coverage(dots, i * patch, 0)), grey, grey % 255 == 0 ? 0 : 2) << i;
    }
}

TEST_F(Pictures, keep_white_paper_white_when_toner_is_saved)
{
    // In luminance 255 is white, so the left patch is bare paper and the right one is solid black.
    picture halves = make_picture(GREY_LUMINANCE, 2 * patch, patch, 8,
                                  [](auto x, auto) { return x < patch ? 255 : 0; });
    picture dots = halftone(halves, 256, [](PAGE_DATA &page) { page.toner_save = true; });
    EXPECT_EQ(coverage(dots, 0, 0), 0);
    EXPECT_NEAR(coverage(dots, patch, 0), 0.6, 0.01);  // so much of black is left
}

TEST_F(Pictures, of_300_dpi_are_doubled_before_they_are_halftoned)
{
    picture small = noise(GREY_TONER, 50, 30);
    // Every pixel becomes a square of two by two: pixel (5, 3) here is pixel (2, 1) of the small
    // picture. Halftoning the small one first and doubling its dots would give other bytes.
    picture large = make_picture(GREY_TONER, 100, 60, 8,
                                 [&](auto x, auto y) { return small.at(x / 2, y / 2); });
    picture dots =
        halftone(small, 7, [](PAGE_DATA &page) { page.RESOLUTION_X = page.RESOLUTION_Y = 300; });
    EXPECT_EQ(std::pair(got.page.VIDEO_X, got.page.VIDEO_Y), std::pair(100u, 60u));
    EXPECT_TRUE(dots.bytes == halftone(large, 32).bytes);
}

TEST_F(Pictures, of_400_dpi_get_three_rows_for_two)
{
    // 96 rows times 3/2 are 144. Strips of 7 rows don't divide into pairs, so the groups of two
    // rows have to be formed across strip borders.
    picture grey = make_picture(GREY_TONER, patch, 96, 8, [](auto, auto) { return 100; });
    picture dots = halftone_as(grey, 7, [](print_mode_t &mode) {
        mode.id = mode_400_dpi;
        mode.output_bpp = 4;
        mode.vertical_numerator = 3;
        mode.vertical_denominator = 2;
        mode.strip_groups = true;
    });
    EXPECT_EQ(dots.rows, 144u + 2);  // the MIP adds two at the end
    // The last 48 of the 144 scaled rows are measured, which leaves out the two added ones.
    EXPECT_NEAR(coverage(dots, 0, 144 - patch), 100 / 255.0, 0.03);
}

// The planes share the pipeline strip by strip, and the colour pipeline reads overlapping windows.
// The built-in colour table gives all four the same amounts.
TEST_F(Pictures, in_four_colours_keep_their_planes_apart)
{
    color_mode = e_Color;
    picture image = noise(PACKED_RGB, 64, 27);
    for (std::uint32_t mode_id : {mode_copy_of_two_bits, mode_without_mip}) {
        halftone_as(image, 27, [&](print_mode_t &mode) { mode.id = mode_id; });
        // Copied, because the next job replaces `got`.
        received_job whole = got;
        halftone_as(image, 9, [&](print_mode_t &mode) { mode.id = mode_id; });
        for (int color = 0; color < plane_colors; ++color) {
            const picture &plane = got.planes[color];
            EXPECT_EQ(plane.rows, image.rows);
            // A plane that passes in one strip may end with a row more.
            EXPECT_TRUE(whole.planes[color].bytes.starts_with(plane.bytes)) << mode_id << color;
            // Random tones average about half. The square is 24 wide because the picture has just
            // 27 rows, too few for a patch of 48.
            EXPECT_NEAR(coverage(plane, 0, 0, 24), 0.5, 0.05);
        }
    }
}

TEST_F(Pictures, go_on_after_a_self_test_between_two_strips)
{
    run_command(self_test);
    expect_memory_as_now();  // the shell keeps its context
    picture image = noise(GREY_TONER, 64, 40);
    picture expected = halftone(image, 20);
    begin_job(GEN_PIPP_PIPR_ID);
    begin_page(image);
    send_strips(image, 20, 20);
    // Gives the first 20 rows time to go through, so that the self-test finds the page half done
    // and changes the pipeline's settings between its strips.
    board.run_for(100ms);
    run_command(self_test);
    // The remaining 20 rows follow as the last band; the strips sent before carried no such mark.
    send_band(image, 20, std::string_view{image.bytes}.substr(20 * image.row_bytes()), true);
    end_page();
    end_job();
    EXPECT_TRUE(got.planes[COLOR_BLACK].bytes == expected.bytes);
}

TEST_F(Pictures, that_are_longer_than_announced_go_on_in_bands)
{
    picture image = noise(GREY_TONER, 256, 100);
    picture expected = halftone(image, 30);
    EXPECT_EQ(got.bands.size(), 1u);
    // The page announces 60 rows and 100 arrive. The bytes must not depend on how the output is
    // divided into bands.
    EXPECT_TRUE(halftone(image, 30, [](PAGE_DATA &page) { page.RASTER_Y = 60; }).bytes ==
                expected.bytes);
    // An assertion that stops the test, since the lines below index three bands.
    ASSERT_EQ(got.bands.size(), 3u);
    EXPECT_FALSE(got.bands[0].LastData);
    EXPECT_FALSE(got.bands[1].LastData);
    EXPECT_TRUE(got.bands[2].LastData);
}

TEST_F(Pictures, that_are_cancelled_at_any_strip_leave_nothing_behind)
{
    picture image = noise(PACKED_RGB, 64, 20);
    picture expected = halftone(image, 10);
    // The end runs from 0, before any strip, to 18 of the 20 rows. Odd ends such as 3 and 9 cancel
    // the job, and even ones such as 0 and 6 abort it.
    for (std::uint32_t end = 0; end <= image.rows; end += 3) {
        begin_job(GEN_PIPP_PIPR_ID);
        begin_page(image);
        send_strips(image, 3, end);
        // There is no `end_page`, so the job ends in mid-page. The complete picture printed next
        // would differ if rows or saved pipeline state were left over.
        end_job(end % 2 ? MSG_CANCELJOB : MSG_JOBABORT);
        EXPECT_TRUE(halftone(image, 10).bytes == expected.bytes) << end;
    }
}
