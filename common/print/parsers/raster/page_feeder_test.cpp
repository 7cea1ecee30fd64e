/*
 * Checks the feeder's scaling, turning and clipping against a direct calculation of each dot. The
 * test sets the shared `pixels` and `layout`, then sends a job that makes the parser call
 * feed_image(), which reads both. The page that comes out is compared with expected_at(), which
 * goes from a dot of the paper back to the source and mixes its four nearest pixels.
 */
#include "common/print/parsers/raster/page_feeder.h"

#include <cmath>
#include <random>

#include "common/print/parsers/support/parser_fixture.h"
#include "common/print/parsers/support/print_parser.h"

namespace {

constexpr dot_size size{150, 333};

// Shared by the test and feed_image(), so they have to be set before the job is sent.
std::vector<std::uint8_t> pixels;
page_layout layout;

bool feed_image(parser_job &job)
{
    job.input().accept("TEST");
    page_feeder feeder{job, job.new_page(), pixel_format::grey, size, layout};
    for (int y = 0; y < size.height; ++y)
        feeder.add_row(&pixels[y * size.width]);
    feeder.finish();
    return true;
}

// The slow way: the source's value at a dot of the paper.
double expected_at(std::int64_t x, std::int64_t y)
{
    // Halves stand for the centres of dots and pixels. At 401 dots for 150 pixels, the first dot
    // lies at column 0.5 / 401 * 150 - 0.5 = -0.31, which is clamped to 0 below, so the edge
    // pixels reach out to the border.
    double across = (x - layout.image.left + 0.5) / layout.image.width;
    double down = (y - layout.image.top + 0.5) / layout.image.height;
    // The pair is built from the old values before either is assigned. After one clockwise turn
    // the top left dot, near (0, 0), comes from near (0, 1), the source's bottom left corner.
    for (int turns = static_cast<int>(layout.turn); turns > 0; --turns)
        std::tie(across, down) = std::pair{down, 1 - across};  // a quarter turn back
    double column = std::clamp(across * size.width - 0.5, 0.0, size.width - 1.0);
    double row = std::clamp(down * size.height - 0.5, 0.0, size.height - 1.0);
    // `r` is a whole row by now. The clamping above keeps the upper neighbour inside the image
    // too, at column 149 and row 332 at most.
    auto in_row = [&](double r) {
        auto at = [&](double c) { return pixels[static_cast<std::size_t>(r * size.width + c)]; };
        return std::lerp<double, double>(at(std::floor(column)), at(std::ceil(column)),
                                         column - std::floor(column));
    };
    return std::lerp(in_row(std::floor(row)), in_row(std::ceil(row)), row - std::floor(row));
}

}  // namespace

class PageFeeder : public parser_test {};

TEST_F(PageFeeder, scales_turns_and_clips_like_the_slow_way)
{
    static constexpr parser_language languages[] = {{.name = "TEST", .signature = "TEST"}};
    // It takes the place of the PNM parser, which isn't started here.
    static constexpr print_parser_definition definition{
        .identity = {.thread_name = "test",
                     .queue_name = "test",
                     .module = PNMPARSERID,
                     .languages = languages},
        .log_prefix = "test",
        .resource = resource_pnm_parser,
        .job_type = ejob_PrintIO,
        .doc_type = e_DOCUMENT,
        .parse = feed_image,
    };
    static print_parser parser;
    parser.start(definition);
    pixels.resize(size.width * size.height);
    // The generator has its default seed, so each run gets the same noise. Neighbouring pixels
    // differ widely in it, so that a shifted or wrongly turned image shows.
    std::ranges::generate(pixels, std::minstd_rand{});

    // A6 is 2480 by 3496 dots.
    const dot_rect places[] = {
        {200, 300, 150, 333},    // as it is, unless it is turned
        {10, 30, 401, 555},      // enlarged, and cut at the top left
        {2300, 3350, 100, 140},  // reduced, and cut at the bottom right
    };
    for (dot_rect place : places) {
        for (int quarters = 0; quarters < 4; ++quarters) {
            // The place is what the image fills after its turn. For a quarter turn the 150 by 333
            // place therefore needs an image of 333 by 150 before it, and even the first place is
            // scaled then.
            layout = {layout_ticket_paper({.media_size = media_a6}), page_turn(quarters), place};
            send("TEST");
            const PAGE_DATA &data = page().data;
            dot_rect visible = layout.visible();
            ASSERT_EQ(std::pair(data.left, data.top),
                      std::pair(std::uint32_t(visible.left), std::uint32_t(visible.top)));
            double worst = 0;
            for (std::uint32_t y = 0; y < data.RASTER_Y; ++y) {
                for (std::uint32_t x = 0; x < data.image_width; ++x) {
                    // The page is wider and higher than the visible part where the strips are
                    // padded, and the padding has to be white.
                    bool is_padding = x >= visible.width || y >= visible.height;
                    double expected = is_padding ? 255 : expected_at(data.left + x, data.top + y);
                    // The bytes are made unsigned first, or light tones could count as negative.
                    auto got = static_cast<std::uint8_t>(page().bytes[y * data.image_width + x]);
                    worst = std::max(worst, std::abs(got - expected));
                }
            }
            // Across and down, weights and values are rounded.
            EXPECT_LT(worst, 3) << place.left << ", turned by " << quarters;
        }
    }
}
