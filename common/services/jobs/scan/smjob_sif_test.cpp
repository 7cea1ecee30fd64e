/*
 * Tests the two halves of a network scan without a scanner: the settings made from a client's
 * record, and the pages made from rows. The settings tests compare the fields of the finished
 * scanvar. The image tests play the scanner with scan(), which feeds a generated picture in
 * strips, and play the client with next_page(), which empties the queue. The JPEG pages are
 * decoded again and compared at single points, with a tolerance because JPEG is lossy.
 */
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/scan/client/page_queue.h"
#include "common/scan/settings/scanvar.h"
#include "common/services/jobs/scan/ippscan_settings.h"
#include "common/services/jobs/scan/smjob_sif_image.h"
#include "common/services/jobs/scan/smjob_sif_settings.h"

namespace {

// --- what the scanner has to do

struct settings_case {
    escl_source source;
    escl_color color;
    std::int32_t dpi, x, y;  // the offsets are in 1/300 inch
    // In hundredths of an inch, without the mechanism's margins. All have the default size.
    scan_rectangle area;
    scan_pieout format;
};

class SmjobSettings : public board_test {};

TEST_F(SmjobSettings, give_the_scan_that_the_client_wants)
{
    // The second case checks the rounding: an offset of 302 gives (302 * 100 + 150) / 300 = 101.
    // The size of 2550 x 3550 gives 850 x 1183 in every case.
    const settings_case cases[] = {
        {escl_platen, escl_gray8, 300, 0, 0, {0, 0, 850, 1183}, PIE_PIXEL_MONO},
        {escl_platen, escl_rgb24, 600, 300, 302, {100, 101, 850, 1183}, PIE_PIXEL_RGB},
        {escl_feeder, escl_black_and_white, 75, 0, 0, {0, 0, 850, 1183}, PIE_PIXEL_MONO},
        {escl_feeder, escl_rgb48, 150, 0, 0, {0, 0, 850, 1183}, PIE_PIXEL_RGB},
    };
    for (const settings_case &c : cases) {
        ippscan_settings_t wish;
        wish.input_source = c.source;
        wish.color_mode = c.color;
        wish.x_resolution = c.dpi;
        wish.x_offset = c.x;
        wish.y_offset = c.y;
        scanvar *settings = smjob_sif_scan_config_from_ippscan(wish);
        ASSERT_TRUE(settings);
        EXPECT_TRUE(scanvar_is_fit(settings));
        // The resolution differs in each case, so it tells which one failed.
        EXPECT_EQ(settings->user_area_hinch, c.area) << c.dpi;
        EXPECT_EQ(settings->pieout, c.format);
        EXPECT_EQ(settings->doc_src, c.source == escl_platen ? SCAN_DOC_FLATBED : SCAN_DOC_ADF);
        EXPECT_EQ(settings->dpi, static_cast<std::uint32_t>(c.dpi));
        scanvar_delete(settings);
    }
    ippscan_settings_t wish;
    // An impossible resolution still yields a scanvar, which has to be deleted like the others.
    wish.x_resolution = 99999;
    scanvar *settings = smjob_sif_scan_config_from_ippscan(wish);
    EXPECT_FALSE(scanvar_is_fit(settings));
    scanvar_delete(settings);
}

// --- the pages

// In grey levels, from 0 to 255.
constexpr int jpeg_error = 12, nearly_white = 250;

constexpr int one_plane = 1;  // grey pictures have only that

picture smooth_page(int width, int height)
{
    // Without noise, neighbouring pixels differ little, which keeps the compression error within
    // jpeg_error.
    constexpr unsigned no_noise = 1;
    return picture::waves(width, height, one_plane, no_noise);
}

class SmjobImage : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        jpegdrvr_init();
    }

    // The scanner gives only the first `rows` rows of the page.
    bool scan(const picture &page, std::uint32_t rows)
    {
        // The picture has no padding, so padded and real width are the same.
        auto pixels = static_cast<std::uint32_t>(page.width);
        if (!image.begin_page({.padded_pixels = pixels,
                               .pixels = pixels,
                               .rows = static_cast<std::uint32_t>(page.height),
                               .bits_per_pixel = 8}))
            return false;
        // The strips need writable data, and the picture has to stay unchanged for the comparison.
        std::string copy = page.pixels;
        constexpr std::uint32_t most_rows = 16;
        for (std::uint32_t y = 0; y < rows; y += most_rows) {
            // The last strip may be shorter: 100 rows go in as six strips of 16 and one of 4, and
            // the one that reaches `rows` is marked as the last.
            std::uint32_t count = std::min(most_rows, rows - y);
            auto *data = reinterpret_cast<std::uint8_t *>(copy.data()) + y * pixels;
            if (!image.add_rows({.data = data,
                                 .rows = count,
                                 .max_rows = most_rows,
                                 .last = y + count == rows}))
                return false;
        }
        return image.end_page();
    }

    std::string next_page()
    {
        std::string bytes;
        page_piece piece;
        // Stops at the end of a page, which it takes out too, so the next call starts with the
        // following page. It never waits, so an empty queue gives an empty string.
        while ((piece = pages.take(TX_NO_WAIT)).kind == page_piece::data)
            bytes.append(static_cast<char *>(piece.bytes.get()), piece.length);
        return bytes;
    }

    page_queue pages;
    smjob_sif_image image;
};

TEST_F(SmjobImage, has_the_size_that_was_asked_for)
{
    image.begin_job(pages, {.dpi = 300, .width = 150, .height = 120});
    // Wider and lower than what was asked for: 10 columns have to be cut off and 20 rows filled up
    // with white.
    const picture page = smooth_page(160, 100);
    ASSERT_TRUE(scan(page, 100));
    ASSERT_TRUE(image.end_job());
    // The queue has its own copies, so the pages can be read after the image has let go of
    // everything.
    image.drop();
    const picture made = picture::of_jpeg(next_page());
    EXPECT_EQ(made.width, 150);
    ASSERT_EQ(made.height, 120);
    EXPECT_NEAR(made.at(140, 90), page.at(140, 90), jpeg_error);
    EXPECT_GT(made.at(140, 115), nearly_white) << "below the scanner's last row";
}

TEST_F(SmjobImage, keeps_the_last_rows_of_a_page_that_ends_early)
{
    image.begin_job(pages, {.dpi = 300, .width = 160, .height = 100});
    const picture page = smooth_page(160, 100);
    ASSERT_TRUE(scan(page, 100));
    // 56 rows are three strips of 16 and one of 8. Row 52 lies in that short strip, which must not
    // get lost; row 90 was never scanned and has to be white.
    ASSERT_TRUE(scan(page, 56));
    ASSERT_TRUE(image.end_job());
    image.drop();
    picture first = picture::of_jpeg(next_page()), second = picture::of_jpeg(next_page());
    EXPECT_EQ(first.height, 100);
    ASSERT_EQ(second.height, 100);
    EXPECT_NEAR(second.at(30, 52), page.at(30, 52), jpeg_error);
    EXPECT_GT(second.at(30, 90), nearly_white);
    // Two scans must give two pages and no empty third one.
    EXPECT_EQ(next_page(), "");
}

TEST_F(SmjobImage, ends_a_document_when_memory_is_short)
{
    image.begin_job(pages, {.is_pdf = true, .dpi = 600, .width = 1600, .height = 1600});
    constexpr unsigned all_levels = 256;  // of noise, so that the page's JPEG is large
    const picture noisy = picture::waves(1600, 1600, one_plane, all_levels);
    EXPECT_TRUE(scan(noisy, 1600));
    // Takes the first page's data out of the queue, so its memory is released before the rest is
    // used up.
    next_page();
    std::vector<mem_owner<void>> others;
    // Uses up the memory block by block, so that the second page has just the one returned below.
    while (void *block = mem_malloc(jpg2pdf_block_size))
        others.emplace_back(block);
    others.pop_back();  // leaves one block
    EXPECT_FALSE(scan(noisy, 1600));
    // The memory has to be free again before the new document is started.
    others.clear();
    image.drop();
    image.begin_job(pages, {.is_pdf = true, .dpi = 600, .width = 160, .height = 100});
    EXPECT_TRUE(scan(picture::waves(160, 100, one_plane), 100));
    // Dropped without end_job(), so the document stays incomplete and only its beginning can be
    // checked.
    image.drop();
    EXPECT_TRUE(next_page().starts_with("%PDF-1.7")) << "the next document is a new one";
}

}  // namespace
