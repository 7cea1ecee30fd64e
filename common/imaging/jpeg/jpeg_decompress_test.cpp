/*
 * Decodes files made by the host's tools and compares the rows with djpeg's, sample by sample. A
 * decoding plays the client of a session: run() reads the header, sets up a strip and starts,
 * while the callbacks hand in pieces of the file and collect rows, finding their object through
 * session->client. Tests that hold the encoder open send the work through the software library.
 * Others feed damaged or altered files, or compare a rotation with jpegtran's.
 */
#include "common/imaging/jpeg/jpeg_decompress.h"

#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/imaging/jpeg/jpeg_header.h"

namespace {

// Differs from the -1 of a failed decoding, so a test can tell which of the two steps turned the
// file down.
constexpr int header_refused = -2;

// strips_wanted is counted down by take_rows and not set again, so a second run on the same object
// would start from what is left.
struct decoding {
    int strip_lines = 32;
    int padding = 0;
    bool auto_header = true;
    int piece = 0;             // the file comes in pieces of this size; 0: whole
    int strips_wanted = 1000;  // after so many, the client stops

    // Returns what jpeg_decompress() does, or header_refused.
    int run(const std::string &bytes)
    {
        const dma_buffer file{bytes};
        jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
        if (jpeg_read_header(session.get(), {file.get(), bytes.size()}) != 0)
            return header_refused;
        const jpeg_info_t &info = session->info;
        // The height starts at 0 and grows as strips arrive. Padding counts as part of the width,
        // so with 16 pixels of it a 333-pixel image in 16-pixel MCUs gives rows of 336 + 16 = 352
        // pixels.
        rows = {info.line_width + padding, 0, info.planes};
        const dma_buffer strip{rows.width * rows.planes * strip_lines};
        room = {strip.get(), rows.width, strip_lines, strip.size};
        unsent = {file.get(), bytes.size()};
        const std::span first = next_piece();
        jpeg_set_session_strip(
            session.get(), jpeg_create_strip(info.line_width, info.planes, strip_lines,
                                             first.data(), first.size(), strip.get(), strip.size));
        jpeg_set_session_int(session.get(), JPEG_SESS_VIDEO_LINE_PADDING, padding);
        jpeg_set_session_int(session.get(), JPEG_SESS_AUTO_HEADER, auto_header);
        session->client = this;
        session->notify_ready = take_rows;
        session->req_more_src = send_more;
        const int result = jpeg_decompress(session.get());
        error = session->error;
        used_software = session->use_software;
        return result;
    }

    // Cuts the next piece off unsent. With a piece of 97 and 250 bytes left it gives 97, 97, 56
    // and then an empty span, which send_more takes as the end; with 0 it gives the whole rest at
    // once.
    std::span<std::uint8_t> next_piece()
    {
        std::span next =
            unsent.first(piece > 0 ? std::min<std::size_t>(piece, unsent.size()) : unsent.size());
        unsent = unsent.subspan(next.size());
        return next;
    }

    static int send_more(jpeg_session_t *session, jpeg_area_t *area, bool)
    {
        const std::span next = static_cast<decoding *>(session->client)->next_piece();
        if (next.empty())
            return jpeg_no_more_input;
        if (area)
            *area = {.buffer = next.data(), .bytes = static_cast<int>(next.size())};
        return area ? 0 : jpeg_add_incoming_data(session, next.data(), next.size());
    }

    static jpeg_area_t *take_rows(jpeg_session_t *session, jpeg_area_t *area)
    {
        auto &self = *static_cast<decoding *>(session->client);
        self.rows.pixels.append(reinterpret_cast<char *>(area->buffer), area->bytes);
        self.rows.height += area->lines;
        self.saw_last = session->setup.strip->last;
        *area = self.room;
        // Null tells the session to stop. With strips_wanted at 2 the first strip leaves 1 and
        // goes on, the second leaves 0 and ends it, after both were kept.
        return --self.strips_wanted > 0 ? area : nullptr;
    }

    picture rows;
    jpeg_area_t room;
    std::span<std::uint8_t> unsent;
    std::uint32_t error = 0;
    bool used_software = false, saw_last = false;
};

struct file_case {
    const char *name;
    const char *options;  // of cjpeg
    int width = 100, height = 75;
    bool needs_software = false;

    friend void PrintTo(const file_case &c, std::ostream *out) { *out << c.name; }
};

// At quality 5 the IJG library scales its usual tables tenfold, which takes entries past 255 and
// needs 16-bit tables. parse_dqt would refuse those, so that case relies on progressive files
// being recognised before any table is parsed.
constexpr file_case file_cases[] = {
    {"grey", "-grayscale"},
    {"grey_subsampled", "-grayscale -sample 2x2"},
    {"full_chroma", "-sample 1x1"},
    {"half_chroma", "-sample 2x1"},
    {"quarter_chroma", "-sample 2x2", 333, 217},
    {"restarts", "-restart 3B -quality 95"},
    {"optimised", "-optimize -quality 40"},
    {"whole_mcus", "", 64, 64},
    {"one_pixel", "", 1, 1},
    {.name = "progressive",
     .options = "-progressive",
     .width = 101,
     .height = 150,
     .needs_software = true},
    {.name = "progressive_grey", .options = "-progressive -grayscale", .needs_software = true},
    {.name = "progressive_with_coarse_tables",
     .options = "-progressive -quality 5",
     .needs_software = true},
    {.name = "rgb_coded", .options = "-rgb", .needs_software = true},
};

// The file with another byte at an offset in the data of its first such segment.
std::string replaced(std::string file, std::uint8_t marker, int offset, std::uint8_t value)
{
    // The segment is a view into the file held here, so the two addresses give its position. The
    // marker has to be there; negative offsets reach its length and the marker itself.
    const byte_span segment = jpeg_find_segment(as_byte_span(file), marker);
    file[as_text(segment).data() - file.data() + offset] = static_cast<char>(value);
    return file;
}

}  // namespace

class JpegFiles : public jpeg_test, public testing::WithParamInterface<file_case> {};

INSTANTIATE_TEST_SUITE_P(, JpegFiles, testing::ValuesIn(file_cases));

TEST_P(JpegFiles, decode_as_djpeg_does_however_they_are_fed)
{
    const file_case &c = GetParam();
    const std::string file = picture::waves(c.width, c.height, 3).cjpeg(c.options);
    const picture expected = picture::of_jpeg(file);
    // Pieces of 97 bytes split the file without regard to its structure, and a strip of 27 lines
    // is no multiple of an MCU's 8 or 16 rows.
    for (decoding way : {decoding{},
                         {.auto_header = false},
                         {.piece = 97},
                         {.auto_header = false, .piece = 97},
                         {.strip_lines = 27, .padding = 16}}) {
        ASSERT_GE(way.run(file), 0);
        EXPECT_EQ(way.used_software, c.needs_software);
        EXPECT_TRUE(way.saw_last);
        // The codec fills up the last MCU row, so 75 lines in MCUs of 16 may come as 80. The
        // comparison covers just the rows and columns both pictures have.
        ASSERT_GE(way.rows.height, c.height);
        EXPECT_EQ(way.rows.distance_to(expected).largest, 0);
        if (way.padding > 0) {
            EXPECT_EQ(way.rows.at(way.rows.width - 1, way.rows.height - 1), 255);
        }
    }
}

class JpegDecoder : public jpeg_test {};

// The planes may be RGB or YCbCr. JFIF's marker counts first, then Adobe's, then the planes' names.
TEST_F(JpegDecoder, tells_the_colour_space_as_djpeg_does)
{
    const picture source = picture::waves(100, 75, 3);
    const std::string ycc = source.cjpeg("-sample 1x1"), rgb = source.cjpeg("-rgb");
    // The segments behind SOI.
    const std::string jfif = ycc.substr(2, 18), adobe = rgb.substr(2, 16);
    ASSERT_EQ(jfif.substr(4, 4) + adobe.substr(4, 5), "JFIFAdobe");
    const std::string named = std::string{rgb}.erase(2, adobe.size());
    // The third plane's name, in the headers of frame and scan.
    constexpr int name_in_frame = 12, name_in_scan = 9;
    // The frame's data has 6 bytes and then 3 for each plane, so the third name is at 6 + 2 * 3 =
    // 12. Counted from the scan's marker it is at 2 + 2 + 1 + 2 * 2 = 9. Both must change
    // together, or the scan names a plane that the frame lacks.
    std::string partly_named = replaced(named, jpeg_sof0, name_in_frame, 'b');
    partly_named[partly_named.find("\xFF\xDA") + name_in_scan] = 'b';
    const struct {
        const char *name;
        std::string file;
    } cases[] = {
        {"JFIF and Adobe", std::string{ycc}.insert(2 + jfif.size(), adobe)},
        {"Adobe", std::string{ycc}.replace(2, jfif.size(), adobe)},
        {"no marker", std::string{ycc}.erase(2, jfif.size())},
        {"named R, G, B", named},
        {"named R, G, b", partly_named},
        {"JFIF, named R, G, B", std::string{named}.insert(2, jfif)},
    };
    for (const auto &c : cases) {
        const picture expected = picture::of_jpeg(c.file);
        decoding way;
        ASSERT_GE(way.run(c.file), 0) << c.name;
        EXPECT_EQ(way.rows.distance_to(expected).largest, 0) << c.name;
        // With the encoder open jpeg_read_header picks the software, so each file is decoded by
        // the library too, whatever was picked before.
        jpeg_dev_desc_t *encoder = jpeg_open(JPEG_SESS_MODE_ENCODE | jpeg_open_wait);
        decoding by_software;
        ASSERT_GE(by_software.run(c.file), 0) << c.name;
        EXPECT_EQ(by_software.rows.distance_to(expected).largest, 0) << c.name;
        jpeg_hw_close(encoder);
    }
}

TEST_F(JpegDecoder, gives_cmyk_as_rgb)
{
    decoding way;
    ASSERT_EQ(
        way.run(run_host_tool("gs -q -dBATCH -dNOPAUSE -sDEVICE=jpegcmyk -g16x16 -sOutputFile=- -",
                              "0 1 1 0.5 setcmykcolor clippath fill showpage")),
        0);
    // Red is (1 - cyan) * (1 - black) = 1 * 0.5, about 128, and green is (1 - magenta) * 0.5 = 0.
    // The margin allows for lossy coding.
    EXPECT_NEAR(way.rows.at(8, 8, 0), 128, 3);
    EXPECT_NEAR(way.rows.at(8, 8, 1), 0, 3);
}

TEST_F(JpegDecoder, does_not_wait_for_a_scan_that_has_the_codec)
{
    const std::string file = picture::waves(100, 75, 3).cjpeg();
    jpeg_dev_desc_t *encoder = jpeg_open(JPEG_SESS_MODE_ENCODE | jpeg_open_wait);
    decoding way;
    // Exactly 0 is the software's result; the codec would return the bytes decoded.
    EXPECT_EQ(way.run(file), 0);
    EXPECT_EQ(way.rows.distance_to(picture::of_jpeg(file)).largest, 0);
    jpeg_hw_close(encoder);
}

TEST_F(JpegDecoder, reports_damage_and_works_again)
{
    const picture source = picture::waves(200, 200, 3);
    for (const char *options : {"", "-progressive"}) {
        const std::string file = source.cjpeg(options);
        const std::string half = file.substr(0, file.size() / 2);
        // The result is -1 and not header_refused: the header is whole, and the damage shows up in
        // decoding.
        EXPECT_EQ(decoding{}.run(half), -1);
        EXPECT_EQ(decoding{}.run(half + "\xFF\xD9"), -1);
        decoding stopped{.strips_wanted = 2};
        stopped.run(file);
        EXPECT_EQ(stopped.rows.height, 2 * stopped.strip_lines);
        EXPECT_GE(decoding{}.run(file), 0);
    }
    decoding dry;
    dry.run(source.cjpeg().substr(0, 2000));
    EXPECT_EQ(dry.error, jpeg_err_timeout | jpeg_err_decode);
}

TEST_F(JpegDecoder, refuses_impossible_headers)
{
    const std::string file = picture::waves(100, 75, 3).cjpeg();
    // In front of a segment's data are its marker, at -3, and its length, from -2 on.
    // A frame header's data are the bits of a sample, height and width in two bytes each, the
    // number of planes, and for each of them its name, sampling factors and table.
    const struct {
        const char *name;
        std::string file;
    } cases[] = {
        {"12 bits", replaced(file, jpeg_sof0, 0, 12)},
        {"no height", replaced(file, jpeg_sof0, 2, 0)},
        {"five planes", replaced(file, jpeg_sof0, 5, 5)},
        {"sampling 0", replaced(file, jpeg_sof0, 7, 0x02)},
        {"sampling 2 and 3", replaced(file, jpeg_sof0, 10, 0x31)},
        {"unknown plane in the scan", replaced(file, jpeg_sof0, 6, 9)},
        {"lossless", replaced(file, jpeg_sof0, -3, 0xC3)},
        {"16-bit quantisation", replaced(file, jpeg_dqt, 0, 0x10)},
        {"third Huffman table", replaced(file, jpeg_dht, 0, 2)},
        {"too many codes", replaced(file, jpeg_dht, 16, 200)},
        {"segment beyond the end", replaced(file, jpeg_dqt, -2, 0x7F)},
        {"no scan", file.substr(0, file.find("\xFF\xDA"))},
    };
    // The height 75 is 0x004B, so clearing its low byte makes it 0. With sampling 0x31 for the
    // second plane the largest factor is 3, which the first plane's 2 doesn't divide. Without a
    // scan the parser itself succeeds, but jpeg_read_header finds no offset of coded data.
    for (const auto &c : cases)
        EXPECT_EQ(decoding{}.run(c.file), header_refused) << c.name;

    jpeg_info_t info;
    ASSERT_EQ(jpeg_determine_img_dim(file.data(), file.size(), &info), jpeg_header_parsed);
    EXPECT_EQ(info.num_mcu_m1, 7 * 5 - 1) << "MCUs of 16 by 16 pixels";
    EXPECT_EQ(info.mcu_aligned_image_width, 112);
    EXPECT_EQ(info.mcu_aligned_image_height, 80);
    // Marker 2, length 2, plane count 1, two bytes for each of three planes, and 3 closing bytes.
    constexpr std::size_t scan_header_size = 14;
    EXPECT_EQ(std::size_t(info.ecs_offset), file.find("\xFF\xDA") + scan_header_size);
}

TEST_F(JpegDecoder, turns_as_jpegtran_does)
{
    for (const char *options :
         {"-grayscale", "-sample 2x1", "-optimize -quality 100", "-progressive"}) {
        const std::string file = picture::waves(333, 217, 3, 100).cjpeg(options);
        std::uint8_t *turned = nullptr;
        int length = 0;
        ASSERT_EQ(jpeg_sw_rotate(file.data(), &turned, file.size(), &length), 0);
        EXPECT_TRUE(as_text({turned, std::size_t(length)}) ==
                    run_host_tool("jpegtran -rotate 90 -trim", file))
            << options;
        // The failing call is given the block from the first, which is still the caller's to free
        // afterwards.
        EXPECT_EQ(jpeg_sw_rotate(file.data(), &turned, file.size() / 2), -1);
        mem_free(turned);
    }
}
