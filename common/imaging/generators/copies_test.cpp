// What the N-up and poster generators make of copied pages.
#include <algorithm>
#include <random>

#include "common/imaging/generators/generator_fixture.h"

namespace {

constexpr std::uint32_t sheet_width = 4864, sheet_height = 6976;

// White, but for a black block in its upper left corner and a dot in the lower right one.
picture page_with_block(std::uint32_t width, std::uint32_t rows, std::uint32_t block)
{
    // The function is called for each byte, which has 8 pixels here, so the block's side must be a
    // multiple of 8 to come out exactly square.
    picture page = make_picture(PLANAR_K, width, rows, 1, [&](auto i, auto y) {
        return i < block / 8 && y < block ? 0xFF : 0;
    });
    // The leftmost pixel is the highest bit. With a width of 203 the last pixel is bit 202 % 8 = 2
    // from the left, which gives 0x20. The dot shows whether a page arrives whole, down to its
    // last pixel.
    page.bytes.back() = static_cast<char>(0x80 >> (width - 1) % 8);
    return page;
}

std::uint32_t black_dots(const picture &image, std::uint32_t left, std::uint32_t top,
                         std::uint32_t width, std::uint32_t rows)
{
    // With one bit a pixel the values are 0 or 1, so their sum is the number of black dots. The
    // area must lie within the image, as nothing is clipped here.
    std::uint32_t count = 0;
    for (std::uint32_t y = top; y < top + rows; ++y) {
        for (std::uint32_t x = left; x < left + width; ++x)
            count += image.at(x, y);
    }
    return count;
}

struct layout_case {
    const char *name;
    copy_layout_t layout = copy_layout_4in1;
    std::uint16_t images;
    bool down_first = false;
    std::uint32_t columns;
    std::uint32_t percentage;          // to which the pages are reduced
    std::vector<std::uint32_t> pages;  // from the upper left cell to the lower right one; 0: none
    bool is_on_side = false;           // a page's upper left is then its cell's upper right
};

// GoogleTest calls this to name a case in its messages; otherwise it would print the bytes of the
// structure.
void PrintTo(const layout_case &layout, std::ostream *out)
{
    *out << layout.name;
}

}  // namespace

class Copies : public generator_test {
protected:
    void send_page(const picture &image, const std::function<void(PAGE_DATA &)> &adjust,
                   std::uint32_t strip_rows = 64)
    {
        // The common values are set before adjust() runs, so a test can replace them.
        begin_page(image, [&](PAGE_DATA &page) {
            page.DocType = e_COPYPAGE;
            page.nup.sheet_width = sheet_width;
            page.nup.sheet_height = sheet_height;
            adjust(page);
        });
        send_strips(image, strip_rows);
        end_page();
    }

    std::uint32_t sheets() const
    {
        // Each sheet that leaves the generator ends with this message, also one that was begun but
        // not filled when the job ended.
        return static_cast<std::uint32_t>(std::ranges::count(got.messages, MSG_JOBPAGEEND));
    }

    // One of several sheets of the same size.
    picture sheet(std::uint32_t number) const
    {
        picture all = got.planes[COLOR_BLACK], one = all;
        // The rows of all sheets follow each other in one plane. With 8 sheets and 1200 rows each
        // has 150, and sheet 2 starts at row 300. There must be at least one sheet, or this
        // divides by zero.
        one.rows = all.rows / sheets();
        one.bytes =
            all.bytes.substr(number * one.rows * all.row_bytes(), one.rows * all.row_bytes());
        return one;
    }
};

class Layouts : public Copies, public testing::WithParamInterface<layout_case> {};

// Each page has a block of its own size.
std::uint32_t block_side(std::uint32_t page)
{
    // Different sizes let the number of dots tell which page is in a cell. Page 0 gives 0, just
    // what an empty cell should show, and multiples of 16 suit page_with_block().
    return 16 * page;
}

TEST_P(Layouts, show_each_page_in_its_cell)
{
    constexpr std::uint32_t page_width = 4800, page_rows = 6800;  // before they are reduced
    const layout_case &layout = GetParam();
    const std::uint32_t width = page_width * layout.percentage / 100;
    const std::uint32_t rows = page_rows * layout.percentage / 100;
    // Only pages that are named get sent: a single one for the clones, which the generator must
    // repeat, and three for the sheet with an empty cell, which the end of the job must bring out.
    const std::uint32_t last_page = *std::ranges::max_element(layout.pages);
    begin_job(GEN_NUP_ID);
    for (std::uint32_t page = 1; page <= last_page; ++page)
        send_page(page_with_block(width, rows, block_side(page)), [&](PAGE_DATA &record) {
            record.copied.layout = layout.layout;
            record.nup.images = layout.images;
            record.nup.down_first = layout.down_first;
        });
    end_job();
    ASSERT_EQ(sheets(), 1u);
    picture sheet = got.planes[COLOR_BLACK];
    ASSERT_EQ(std::pair(sheet.width, sheet.rows), std::pair(sheet_width, sheet_height));
    EXPECT_EQ(std::pair(got.page.VIDEO_X, got.page.VIDEO_Y), std::pair(sheet_width, sheet_height));

    // For four pages a cell has 4864 / 2 = 2432 columns and 6976 / (4 / 2) = 3488 rows.
    const std::uint32_t cell_width = sheet_width / layout.columns;
    const std::uint32_t cell_rows = sheet_height / (layout.images / layout.columns);
    for (std::uint32_t cell = 0; cell < layout.images; ++cell) {
        std::uint32_t page = cell < layout.pages.size() ? layout.pages[cell] : 0;
        std::uint32_t left = cell % layout.columns * cell_width;
        // A page on its side has its block in the right half of the cell and its corner dot in the
        // left, so the other half is looked at.
        if (layout.is_on_side)
            left += cell_width / 2;
        std::uint32_t top = cell / layout.columns * cell_rows;
        // Lower rows of cells begin higher, by up to so many dots.
        constexpr std::uint32_t largest_shift = 135;
        // The first row of cells has nothing above it, and the minimum keeps the unsigned value
        // from wrapping around. The area is a quarter of the cell, which leaves out the dots in
        // the pages' far corners.
        top -= std::min(top, largest_shift);
        EXPECT_EQ(black_dots(sheet, left, top, cell_width / 2, cell_rows / 2),
                  block_side(page) * block_side(page))
            << cell;
    }
    // The whole sheet is counted as well, to catch lost corner dots and anything black between the
    // cells. For four pages that is 256 + 1024 + 2304 + 4096 for the blocks and 4 for the dots,
    // 7684 in all.
    std::uint32_t all = 0;
    for (std::uint32_t page : layout.pages) {
        if (page != 0)
            all += block_side(page) * block_side(page) + 1;  // the block, and the dot in the corner
    }
    EXPECT_EQ(black_dots(sheet, 0, 0, sheet.width, sheet.rows), all);
}

// Pages are listed by cell, row by row. Going down first therefore gives 1, 3, 2, 4: page 2 lies
// below page 1. The names become parts of the test names, so they must differ and have only
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(
    Of, Layouts,
    testing::Values(
        layout_case{.name = "two",
                    .layout = copy_layout_2in1,
                    .images = 2,
                    .columns = 1,
                    .percentage = 60,
                    .pages = {1, 2},
                    .is_on_side = true},
        layout_case{
            .name = "four", .images = 4, .columns = 2, .percentage = 47, .pages = {1, 2, 3, 4}},
        layout_case{.name = "four_down_first",
                    .images = 4,
                    .down_first = true,
                    .columns = 2,
                    .percentage = 47,
                    .pages = {1, 3, 2, 4}},
        layout_case{.name = "three_of_four",
                    .images = 4,
                    .columns = 2,
                    .percentage = 47,
                    .pages = {1, 2, 3, 0}},
        layout_case{.name = "nine",
                    .images = 9,
                    .columns = 3,
                    .percentage = 32,
                    .pages = {1, 2, 3, 4, 5, 6, 7, 8, 9}},
        layout_case{.name = "sixteen",
                    .images = 16,
                    .columns = 4,
                    .percentage = 24,
                    .pages = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}},
        layout_case{.name = "four_clones",
                    .layout = copy_layout_clone_2x2,
                    .images = 4,
                    .columns = 2,
                    .percentage = 47,
                    .pages = {1, 1, 1, 1}},
        layout_case{.name = "nine_clones",
                    .layout = copy_layout_clone_3x3,
                    .images = 9,
                    .columns = 3,
                    .percentage = 32,
                    .pages = {1, 1, 1, 1, 1, 1, 1, 1, 1}}),
    [](const auto &param) { return std::string{param.param.name}; });

TEST_F(Copies, of_300_dpi_fill_the_sheet_when_two_share_it)
{
    // At 300 dpi each pixel must be doubled both ways to keep its size on a sheet of 600 dpi. The
    // 16 by 16 block and the corner dot thus give 4 * 257 = 1028 dots. Only one page is sent, and
    // it belongs in the upper half.
    auto as_two = [](PAGE_DATA &page) {
        page.copied = {.quality = copy_quality_auto, .layout = copy_layout_2in1};
        page.nup.images = 2;
        page.RESOLUTION_X = page.RESOLUTION_Y = 300;
    };
    constexpr std::uint32_t block = 16;
    begin_job(GEN_NUP_ID);
    send_page(page_with_block(1440, 2000, block), as_two);
    end_job();
    // Four dots for each, and for the single dot in the corner.
    EXPECT_EQ(black_dots(got.planes[COLOR_BLACK], 0, 0, sheet_width, sheet_height / 2),
              4 * (block * block + 1));
    EXPECT_EQ(got.page.RESOLUTION_X, 600);
}

TEST_F(Copies, pass_single_pages_on_as_they_come)
{
    // 300 rows in strips of 64 are four full strips and one of 44. Five bands show that the strips
    // were neither joined nor split.
    picture page = page_with_block(800, 300, 16);
    for (MODULE_ID generator : {GEN_NUP_ID, GEN_POSTER_ID}) {
        EXPECT_TRUE(pass(generator, page, 64).bytes == page.bytes);
        EXPECT_THAT(got.bands, testing::SizeIs(5));
    }
}

TEST_F(Copies, become_posters_whose_sheets_join)
{
    // The fixed seed makes each run alike, and noise shows a shift by even one pixel. The width of
    // 203 isn't a multiple of 8, so the joints don't fall on whole bytes.
    std::minstd_rand random{1};
    picture page = make_picture(PLANAR_K, 203, 150, 1, [&](auto, auto) { return random() >> 8; });
    constexpr struct {
        copy_poster_t poster;
        std::uint32_t factor;
    } cases[] = {{copy_poster_2x2, 2}, {copy_poster_3x3, 3}, {copy_poster_4x4, 4}};
    for (const auto &[poster, factor] : cases) {
        begin_job(GEN_POSTER_ID);
        // The same page goes in twice, to show that the second poster starts afresh.
        for (int i = 0; i < 2; ++i)
            send_page(page, [&](PAGE_DATA &record) { record.copied.poster = poster; });
        end_job();
        ASSERT_EQ(sheets(), 2 * factor * factor);
        for (std::uint32_t part = 0; part < 2 * factor * factor; ++part) {
            // The sheets of a poster come column by column, each from the top.
            picture one = sheet(part);
            // With a factor of 3, part 5 is in column 1 and row 2: it starts at 203 across and 300
            // down in the enlarged page. The second remainder makes the next poster, from part 9,
            // begin at column 0 again. With a factor of 2 the joint cuts through source pixel 101,
            // half of which is on either sheet.
            std::uint32_t left = part / factor % factor * page.width;
            std::uint32_t top = part % factor * page.rows;
            for (std::uint32_t y = 0; y < one.rows; ++y) {
                for (std::uint32_t x = 0; x < one.width; ++x)
                    ASSERT_EQ(one.at(x, y), page.at((left + x) / factor, (top + y) / factor))
                        << part << ": " << x << ", " << y;
            }
        }
    }
}

TEST_F(Copies, become_posters_of_what_the_engine_prints)
{
    constexpr std::uint32_t a4_rows = 7016;
    constexpr std::uint32_t printed_rows = a4_rows - 2 * print_margin_dots;
    constexpr std::uint32_t copied_rows = printed_rows + 24;  // a few more than are printed
    // One byte a row is enough, since only the height matters here.
    picture page = make_picture(PLANAR_K, 8, copied_rows, 1, [](auto, auto) { return 0xFF; });
    begin_job(GEN_POSTER_ID);
    send_page(page, [](PAGE_DATA &record) {
        record.copied.poster = copy_poster_2x2;
        record.media_size = media_a4;
    });
    end_job();
    // A sheet must have the height that is printed, and not the 24 rows more that the copied page
    // has.
    EXPECT_EQ(sheet(0).rows, printed_rows);
}

TEST_F(Copies, that_are_cancelled_at_any_strip_leave_nothing_behind)
{
    picture page = page_with_block(800, 300, 16);
    auto as_four = [](PAGE_DATA &record) {
        record.copied.layout = copy_layout_4in1;
        record.copied.poster = copy_poster_2x2;
        record.nup.images = 4;
    };
    // The second page breaks off before its first strip, after one or two strips, or when all its
    // rows have come but not its end.
    constexpr struct {
        std::uint32_t rows_sent;
        AGMSG ending;
    } cases[] = {{0, MSG_JOBABORT}, {64, MSG_CANCELJOB}, {128, MSG_JOBABORT}, {300, MSG_CANCELJOB}};
    for (MODULE_ID generator : {GEN_NUP_ID, GEN_POSTER_ID}) {
        for (const auto &[rows_sent, ending] : cases) {
            begin_job(generator);
            // The first page is complete, so the generator already has something to keep when the
            // second is cut short. That one gets no end_page(), and the ending arrives in the
            // middle of it. The next job then follows in the same fixture.
            send_page(page, as_four);
            begin_page(page, as_four);
            send_strips(page, 64, rows_sent);
            end_job(ending);
        }
    }
}
