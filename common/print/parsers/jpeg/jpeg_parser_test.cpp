/*
 * Prints JPEG files and checks the outcome. JpegPhoto renders a sample page, compresses it, sends
 * it to the whole printer and compares the sheet with the source pixels, mapped through the
 * expected centring, scaling and turning. JpegParser's tests feed altered files to the parser and
 * mostly read summary(): the pages of each job, with an exclamation mark after an aborted one.
 * That fixture also compares a memory limiter's level before and after each test.
 */
#include "common/base/debug/outbuf.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/imaging/jpeg/jpeg_header.h"
#include "common/print/parsers/support/parser_fixture.h"
#include "common/print/parsers/support/sample_page_fixture.h"
#include "testing/printer_fixture.h"

using namespace std::string_literals;

namespace {

struct photo_case {
    const char *name;
    const char *options;
    int width, height;  // in points
    int dpi;
    job_wrapping wrapping = {};

    friend void PrintTo(const photo_case &c, std::ostream *out) { *out << c.name; }
};

// At 288 dpi a point is 4 pixels, so 300 x 400 points give 1200 x 1600 pixels. 303 points give
// 1212 rows, a multiple of neither 8 nor 16, so the last row of blocks is only partly picture.
constexpr photo_case photo_cases[] = {
    {"upright", "", 300, 400, 288},
    {"grey_in_pjl", "-grayscale", 200, 400, 288, {.in_pjl = true}},
    {"wide", "", 400, 300, 288, {.gzipped = true}},
    {"wide_with_a_partial_mcu_row", "", 400, 303, 288},
    {"wide_progressive", "-progressive", 400, 200, 288, {.in_pjl = true, .gzipped = true}},
};

// A segment of a JPEG file.
std::string segment(jpeg_marker marker, const std::string &data)
{
    // The length covers itself but not the two marker bytes: 4 bytes of data give a length of 6.
    // Data of more than 65533 bytes wouldn't fit the field.
    constexpr std::size_t length_size = 2;  // which the length counts, too
    return big_endian(jpeg_marker_prefix, 1) + big_endian(marker, 1) +
           big_endian(length_size + data.size(), 2) + data;
}

}  // namespace

class JpegPhoto : public printer_test, public testing::WithParamInterface<photo_case> {};

INSTANTIATE_TEST_SUITE_P(, JpegPhoto, testing::ValuesIn(photo_cases));

TEST_P(JpegPhoto, prints_every_square_in_its_tone)
{
    const photo_case &c = GetParam();
    const std::string pixels = run_host_tool(
        "gs -q -dBATCH -dNOPAUSE -sDEVICE=ppmraw -sOutputFile=- -r" + std::to_string(c.dpi) + " -",
        sample_page(c.width, c.height));
    const std::string file = run_host_tool(std::string{"cjpeg "} + c.options, pixels);
    dbg_outbuf_bypass_off();
    send(wrapped(file, "JPG", c.wrapping));
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), 1u);
    EXPECT_THAT(board.take_console(), Not(testing::HasSubstr("jpeg")));

    const pnm_image source{pixels};
    const bool is_turned = source.width > source.height;
    const double width = std::min(source.width, source.height),
                 height = std::max(source.width, source.height);
    const machine::paper_size paper = sheets[0].size();
    const double margins = machine::dots_of_mm(10);
    const double scale =
        std::min((paper.width - margins) / width, (paper.length - margins) / height);
    auto expected = [&](unsigned dot_x, unsigned dot_y) {
        // Goes from a dot back to a source pixel: the dot's centre, measured from the centre of
        // the sheet, is divided by the scale and counted from the centre of the picture.
        const double x = (dot_x + 0.5 - paper.width / 2.0) / scale + width / 2;
        const double y = (dot_y + 0.5 - paper.length / 2.0) / scale + height / 2;
        if (x < 0 || x >= width || y < 0 || y >= height)
            return 0.0;
        // Turned clockwise, the printed column x is a source row counted from the bottom, and the
        // printed row y a source column. With 1200 source rows, the left printed column shows row
        // 1199.
        return is_turned ? source.tone(y, source.height - 1 - unsigned(x)) : source.tone(x, y);
    };
    EXPECT_LT(worst_tone_error(sheets[0], expected), 0.04);
}

class JpegParser : public parser_test {
protected:
    void SetUp() override
    {
        parser_test::SetUp();
        in_use_ = mlimiter_by_name("uncached")->current;
    }
    void TearDown() override { EXPECT_EQ(mlimiter_by_name("uncached")->current, in_use_); }

    const print_ticket unscaled{.scaling = print_scaling::none};
    const std::string file = picture::waves(128, 160, 3).cjpeg();

private:
    std::uint32_t in_use_ = 0;
};

TEST_F(JpegParser, finds_the_end_of_each_file)
{
    // The thumbnail is a complete JPEG with its own end marker. A parser that searched for that
    // marker, rather than stepping over the segment by its length, would end the outer file too
    // early.
    const std::string thumbnail = segment(jpeg_app1, file);
    const std::string appendix_note = segment(jpeg_app2, "MPF\0"s);
    const std::string list =
        segment(jpeg_app1, "http://ns.adobe.com/xap/1.0/\0"s +
                               "<Container:Item/><Container:Item Item:Length=\"" +
                               std::to_string(file.size()) + "\"/>");
    auto with = [&](const std::string &first_segment) {
        return std::string{file}.insert(jpeg_marker_size, first_segment);
    };
    // Pieces of 1 and 5 bytes split markers and lengths between reads.
    for (std::uint32_t piece : {1, 5, 4096}) {
        host sender{file + with(thumbnail) + with(list) + file + with(appendix_note) + file +
                    exit_language + file};
        sender.piece = piece;
        serve(sender, unscaled);
        connmgr_unregister_pipe(sender.pipe);
        // The third job prints two photos: the one with the list, whose listed file is dropped, and
        // the next, which isn't listed. The file behind that one's note is dropped, too.
        EXPECT_EQ(summary(), "1 1 2 1");
    }
}

TEST_F(JpegParser, prints_a_file_that_lacks_only_its_end_marker)
{
    const std::string cut = file.substr(0, file.size() - 2);
    send(cut + exit_language + cut, unscaled);
    EXPECT_EQ(summary(), "1 1");
}

TEST_F(JpegParser, aborts_bad_files_and_prints_the_next)
{
    // The height and width in the frame's header: just above jpeg_most_pixels.
    std::string huge = file;
    // Behind the marker come two bytes of length and one of precision, so height and width start
    // at offset 5. 7072 x 7072 is 50,013,184 pixels.
    huge.replace(huge.find("\xFF\xC0") + 5, 4, big_endian(7072, 2) + big_endian(7072, 2));
    std::string endless = picture::waves(8, 8, 1).cjpeg("-progressive");
    // The last scan, without the end marker. Compressed data can't hold FF DA, as an FF there is
    // followed by 00 or a restart marker, so the search from the back finds a scan's start. Adding
    // jpeg_most_scans copies to the scans already there exceeds the limit.
    const std::string scan =
        endless.substr(endless.rfind("\xFF\xDA"), endless.size() - 2 - endless.rfind("\xFF\xDA"));
    for (int i = 0; i < jpeg_most_scans; ++i)
        endless.insert(endless.size() - 2, scan);
    const std::pair<std::string, print_end_reason> cases[] = {
        {file.substr(0, 100), print_end_format_error},
        {file.substr(0, file.size() / 2), print_end_format_error},
        {file.substr(0, file.size() / 2) + "\xFF\xD9", print_end_format_error},
        {"\xFF\xD8\xFF\xD9", print_end_format_error},
        {huge, print_end_unsupported},
        {endless, print_end_unsupported},
    };
    // Sent alone, a bad file shows its reason; with a good one behind it, that the parser finds
    // the next job.
    for (const auto &[bad, reason] : cases) {
        send(bad, unscaled);
        EXPECT_EQ(end_reason, reason);
        send(bad + exit_language + file, unscaled);
        EXPECT_EQ(summary(), "0! 1");
    }
}

TEST_F(JpegParser, follows_the_ticket)
{
    picture corner{64, 32, 1, std::string(64 * 32, '\xFF')};
    for (int y = 0; y < 8; ++y)
        corner.pixels.replace(y * 64, 8, 8, '\0');
    // Turned clockwise, source rows 0 to 7 land in columns 31 down to 24, so the black corner is
    // at the top right and holds dot (28, 4). Turned the other way it is at the bottom left, and
    // upside down at the bottom right. Portrait still turns this wide picture.
    const struct {
        print_orientation orientation;
        std::uint32_t rows;  // of the printed image
        std::uint32_t x, y;  // a dot of it that is in the black corner
    } cases[] = {{print_orientation::portrait, 64, 28, 4},
                 {print_orientation::landscape, 64, 4, 60},
                 {print_orientation::reverse_landscape, 64, 28, 4},
                 {print_orientation::reverse_portrait, 32, 60, 28}};
    for (auto c : cases) {
        send(corner.cjpeg(), {.scaling = print_scaling::none, .orientation = c.orientation});
        ASSERT_EQ(page().rows, c.rows);
        EXPECT_EQ(page().bytes.at(c.y * page().data.image_width + c.x), 0)
            << static_cast<int>(c.orientation);
    }

    const std::string at_150_dpi = picture::waves(32, 64, 1).page_file(150);
    send(at_150_dpi, unscaled);
    EXPECT_EQ(page().rows, 64u * 600 / 150);
    send(at_150_dpi, {.media_size = media_a6, .scaling = print_scaling::fit});
    EXPECT_NEAR(page().rows, machine::dots_of_mm(148 - 2 * 5), 4);  // A6 without its margins

    // 64 pixels at 204 dpi are 0.31 inches, 48 at 98 dpi are 0.49, so it stays upright with about
    // 293 rows. Turned, it would have about 188.
    send(picture::waves(64, 48, 1).page_file(204, 98), unscaled);  // a fax
    EXPECT_NEAR(page().rows, 48 * 600 / 98, 4) << "it has more pixels across, but isn't wide";
}

TEST_F(JpegParser, gives_all_memory_back_wherever_it_is_cancelled)
{
    for (const std::string &data : {file, picture::waves(128, 160, 3).cjpeg("-progressive")}) {
        int cancelled = 0;
        std::uint32_t in_use = 0;
        // Each round cancels 40 us later than the one before, until a job completes in spite of
        // its cancel. At least one must have been cancelled by then.
        for (auto delay = 1us; cancelled == 0 || summary() != "1"; delay += 40us) {
            host sender{data};
            machine::event cancel{[&] { sender.pipe->job_info->cancel_requested = true; }};
            cancel.after(delay);
            serve(sender, {.media_size = media_a6});
            connmgr_unregister_pipe(sender.pipe);
            if (summary() == "0!")
                ++cancelled;
            // The first round sets the level for the later ones, so what a first job leaves
            // allocated for good isn't taken for a leak.
            const std::uint32_t now = mlimiter_by_name("syslimiter")->current;
            if (in_use == 0)
                in_use = now;
            EXPECT_LT(now, in_use + 200);  // a message may be on its way
        }
        EXPECT_GT(cancelled, 10);
    }
}
