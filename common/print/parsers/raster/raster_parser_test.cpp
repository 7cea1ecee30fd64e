/*
 * Sends whole documents to the raster parser through the parser_test fixture and checks what comes
 * out at the page: dots, layout, copies, and where each job ends. The helpers build CUPS headers
 * with sensible defaults, so that a test names just the fields it is about. summary() gives one
 * number for each job, its pages, with "!" after a job that was aborted. Many tests append
 * next_job, whose own "1" in the summary shows that the parser found its way to the following job,
 * whatever happened before it.
 */
#include "common/print/parsers/raster/raster_parser.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/print/parsers/raster/raster_headers.h"
#include "common/print/parsers/support/parser_fixture.h"

using namespace std::string_literals;

namespace {

const std::string next_job = exit_language + urf_start() + urf_small_page();

using cups_fields = std::map<cups_field::offset, std::uint32_t>;

// 8 by 1 pixels at 600 dpi, unless the fields say otherwise.
std::string cups_header(std::uint32_t color_space, std::uint32_t bits, cups_fields fields = {},
                        bool is_big_endian = true)
{
    constexpr std::uint32_t width = 8;
    // A map's insert leaves keys that are already there, so the caller's fields win over these
    // defaults. Assigning them instead would undo cases such as the row of 7 bytes. A caller who
    // changes the width must also set bytes_per_row, which is reckoned from 8 pixels.
    fields.insert({{cups_field::dpi_x, 600},
                   {cups_field::dpi_y, 600},
                   {cups_field::width, width},
                   {cups_field::height, 1},
                   {cups_field::bits_per_pixel, bits},
                   {cups_field::bytes_per_row, width * bits / 8},
                   {cups_field::color_space, color_space}});
    // Fields that nobody sets stay zero; a color_order of 0, for one, means that the colours of a
    // pixel lie together.
    std::string header(cups_header_size, '\0');
    // Swapping the value first turns the big-endian bytes into little-endian ones: 600 is 00 00 02
    // 58, or 58 02 00 00.
    for (auto [offset, value] : fields)
        header.replace(offset, 4, big_endian(is_big_endian ? value : __builtin_bswap32(value)));
    return header;
}

}  // namespace

class Raster : public parser_test {};

TEST_F(Raster, unpacks_every_kind_of_row)
{
    // A square page, so that none is turned. Its first row is black, black, white, black, white.
    // raster_rows.h says how rows are coded; the printer fills them up to 32 pixels.
    const cups_fields square{{cups_field::height, 8}};
    // The s suffix keeps the zeros within the string; as a plain literal it would end at the first
    // one.
    const std::string grey = "\0\0\xFF\0\xFF\xFF\xFF\xFF"s;
    auto eight_times = [](const std::string &row) {
        std::string rows;
        for (int i = 0; i < 8; ++i)
            rows += row;
        return rows;
    };
    // In the URF case, 7 repeats the row seven more times, 1 and 0 give two black pixels, FF takes
    // 257 - 255 = 2 pixels as they are (FF and 0), and 80 fills with white. For 1-bit black, D0 is
    // 11010000, where a set bit is black; 2F is the same row inverted. F9 in the CUPS 2 case takes
    // 257 - 249 = 8 pixels as they are.
    const std::pair<const char *, std::string> cases[] = {
        {"URF", urf_start(1) + urf_header(8, 8) + "\7\1\0\xFF\xFF\0\x80"s},
        {"PWG grey", "RaS2" + cups_header(cups_sgray, 8, square) + "\7\1\0\0\xFF\0\0\3\xFF"s},
        {"PWG black", "RaS2" + cups_header(cups_black, 8, square) + "\7\1\xFF\xFF\0\xFF\x80"s},
        {"PWG 1-bit black", "RaS2" + cups_header(cups_black, 1, square) + "\7\0\xD0"s},
        {"PWG 1-bit grey", "RaS2" + cups_header(cups_sgray, 1, square) + "\7\0\x2F"s},
        {"CUPS 2", "2SaR" + cups_header(cups_white, 8, square, false) + "\7\xF9" + grey},
        {"CUPS 3", "3SaR" + cups_header(cups_white, 8, square, false) + eight_times(grey)},
        {"CUPS 3 big-endian", "RaS3" + cups_header(cups_white, 8, square) + eight_times(grey)},
    };
    for (const auto &[name, document] : cases) {
        send(document + next_job);
        // This has to be an ASSERT: without a printed page there would be no bytes to compare
        // below.
        ASSERT_EQ(summary(), "1 1") << name;
        EXPECT_EQ(page().bytes, eight_times(grey + std::string(24, '\xFF'))) << name;
    }
}

TEST_F(Raster, leaves_colour_to_the_generator_unless_it_scales)
{
    // The first 1 repeats the row once, the second repeats the pixel once.
    const std::string rows = "\1\1\xFF\0\0"s;  // two by two, red
    send(urf_start() + urf_header(2, 2, 600, 24) + rows + urf_header(2, 2, 300, 24) + rows);
    EXPECT_EQ(page(0).last_band.BlockDataType, PACKED_RGB);
    EXPECT_EQ(page(0).bytes.substr(0, 9), "\xFF\0\0\xFF\0\0\xFF\xFF\xFF"s);
    // At 300 dpi each pixel becomes two dots, and the scaler knows only grey: two red pixels give
    // four dots of 4D before the white filling.
    EXPECT_EQ(page(1).last_band.BlockDataType, GREY_LUMINANCE);
    EXPECT_EQ(page(1).bytes.substr(0, 5), "\x4D\x4D\x4D\x4D\xFF") << "red is a dark grey";
}

TEST_F(Raster, puts_a_cups_image_inside_its_margins)
{
    // The header holds the bits of a float in a 32-bit field, so the value must not be converted
    // to an integer.
    auto points = [](float value) { return std::bit_cast<std::uint32_t>(value); };
    // image_top counts from the lower edge, so 595 - 72 puts the image 72 points, or 600 dots at
    // 600 dpi, below the top. The left margin of 36 points gives 300 dots.
    send("RaS3" +
         cups_header(cups_white, 8,
                     {{cups_field::page_width, points(420)},
                      {cups_field::page_height, points(595)},
                      {cups_field::image_left, points(36)},
                      {cups_field::image_top, points(595 - 72)}}) +
         std::string(8, '\0'));
    const PAGE_DATA &data = page().data;
    EXPECT_EQ(std::tuple(data.media_size, data.left, data.top), std::tuple(media_a5, 300u, 600u));
}

TEST_F(Raster, takes_copies_from_the_ticket_before_the_document)
{
    // The header asks for two copies. A ticket with one copy leaves that as it is, while one with
    // five overrides it.
    const std::string document =
        "RaS2" + cups_header(cups_black, 1, {{cups_field::copies, 2}}) + "\0\0\0"s;
    send(document, {.copies = 1});
    EXPECT_EQ(std::pair(page().data.copies, page().data.collate), std::pair(2u, false));
    send(document, {.copies = 5});
    EXPECT_EQ(std::pair(page().data.copies, page().data.collate), std::pair(5u, true));
}

TEST_F(Raster, ends_a_document_where_the_next_begins)
{
    const std::string two_pages = urf_start() + urf_small_page() + urf_small_page();
    // Documents may follow each other directly, after a line of PJL, or in another language; none
    // of these may count as a page of the document before.
    send(two_pages + two_pages + "@PJL EOJ\n" + two_pages + zj_document_bytes(zj_page()));
    EXPECT_EQ(summary(), "2 2 2 1");
    EXPECT_EQ(unirast_last_job_aborted, 0);
    // Three pages are announced and one comes, so the end of the data is an error here.
    send(urf_start(3) + urf_small_page());
    EXPECT_EQ(summary(), "1!");
    EXPECT_EQ(unirast_last_job_aborted, 1);
}

// As from "(cat page.urf; echo)".
TEST_F(Raster, leaves_what_stands_behind_a_document)
{
    // With this name at the start, zeros behind a page are padding. Without it they could begin a
    // CUPS header whose name is empty.
    const std::string pwg_page = cups_header(cups_black, 1).replace(0, 9, "PwgRaster") + "\0\0\0"s;
    // The second document announces one page but has two, and both must print: the count doesn't
    // limit the pages.
    for (const std::string &document :
         {urf_start() + urf_small_page() + urf_small_page(),
          urf_start(1) + urf_small_page() + urf_small_page(), "RaS2" + pwg_page + pwg_page}) {
        // The zeros are more than a whole header of either kind. The text isn't padding, and is
        // told from a page by its second byte in URF and by the missing name in PWG raster.
        for (const std::string &rest :
             {"\n"s, " "s, std::string(3000, '\0'), "\x1A"s, "For Ann\r\n"s}) {
            send(document + rest + next_job);
            EXPECT_EQ(summary(), "2 1") << document.substr(0, 4) << int{rest[0]};
        }
        send(document + '\n' + document);
        EXPECT_EQ(summary(), "2 2") << document.substr(0, 4);
    }
    send(zj_document_bytes(zj_page()) + '\n' + zj_document_bytes(zj_page()) + "\0\0"s + next_job);
    EXPECT_EQ(summary(), "1 1 1");
    // A second page is still due, so the newline isn't skipped as padding but read as the start of
    // a header that never gets complete.
    send(urf_start(2) + urf_small_page() + '\n');
    EXPECT_EQ(summary(), "1!");
    // The newline is skipped. The byte after 0x33 is a small number, so this passes for a page and
    // fails on its depth.
    send(urf_start() + urf_small_page() + "\n\x33" + urf_small_page());  // no page has 51 bits
    EXPECT_EQ(summary(), "1!") << "damaged";
}

TEST_F(Raster, aborts_at_a_bad_page_and_prints_the_next_job)
{
    const std::string urf = urf_start() + urf_small_page();
    const std::string pwg = "RaS2" + cups_header(cups_black, 1) + "\0\0\0"s;
    // Each document has a good page before the bad one, hence "1!". Rows of four pixels get five
    // from code 4, and also from FC, as 257 - 252 = 5; a repeat byte of 4 makes five rows out of
    // four.
    const struct {
        const char *name;
        std::string document;
        print_end_reason reason = print_end_format_error;
    } cases[] = {
        {"run beyond the row", urf + urf_header(4, 4) + "\3\4\0"s},
        {"pixels beyond the row", urf + urf_header(4, 4) +
                                      "\3\xFC"
                                      "12345"},
        {"rows beyond the page", urf + urf_header(4, 4) + "\4\3\0"s},
        {"no width", urf + urf_header(0, 4)},
        {"no resolution", urf + urf_header(4, 4, 0)},
        {"wrong row length", pwg + cups_header(cups_sgray, 8, {{cups_field::bytes_per_row, 7}})},
        {"2400 dpi", urf + urf_header(4, 4, 2400), print_end_unsupported},
        {"huge", urf + urf_header(0x80000000, 4), print_end_unsupported},
        {"16 bits", urf + urf_header(4, 4, 600, 16), print_end_unsupported},
        {"CMYK", pwg + cups_header(6, 32), print_end_unsupported},
        {"planes", pwg + cups_header(cups_srgb, 24, {{cups_field::color_order, 2}}),
         print_end_unsupported},
    };
    for (const auto &bad : cases) {
        // "the rest" stands for data that is still to come when the parser gives up, and has to be
        // passed over.
        send(bad.document + "the rest" + next_job);
        EXPECT_EQ(summary(), "1! 1") << bad.name;
        EXPECT_EQ(end_reason, bad.reason) << bad.name;
    }
}

TEST_F(Raster, aborts_wherever_a_page_is_cut)
{
    // Two rows of four pixels as they are, then two black ones, fill the page exactly. The literal
    // is split because "1234" would otherwise be read as more digits of \xFD.
    const std::string second = urf_header(4, 4) + "\1\xFD"
                                                  "1234\1\3\0"s;
    // Size 0 would be a proper end after the first page, and the full size a complete second page,
    // so both are left out.
    for (std::size_t size = 1; size < second.size(); ++size) {
        send(urf_start() + urf_small_page() + second.substr(0, size));
        EXPECT_EQ(summary(), "1!") << size;
    }
}

TEST_F(Raster, ends_with_a_silent_host_unless_more_has_to_come)
{
    auto summary_of = [&](const std::string &start, const print_ticket &ticket) {
        host silent{start + urf_small_page()};
        // The host sends nothing more but stays connected, so the input ends by time-out or by the
        // count of pages.
        silent.has_left = false;
        serve(silent, ticket);
        return summary();
    };
    // Silence ends a document of unknown length, unless the ticket says that its end is marked. A
    // count that has been reached is enough even then, and one that hasn't been reached makes
    // silence an error.
    EXPECT_EQ(summary_of(urf_start(), {}), "1");
    EXPECT_EQ(summary_of(urf_start(1), {.end_is_marked = true}), "1");
    EXPECT_EQ(summary_of(urf_start(2), {}), "1!");
    EXPECT_EQ(summary_of(urf_start(), {.end_is_marked = true}), "1!");
}

// A program that writes to a USB printer is stopped, and the next one begins.
TEST_F(Raster, ends_at_a_new_job_in_a_packet_of_its_own)
{
    // A row takes 66 bytes: no repeat, C1 for 257 - 193 = 64 pixels, and the pixels. Both cuts
    // below fall within such pixels, where nothing in the format itself shows that a new job has
    // begun.
    std::string rows;
    for (int i = 0; i < 200; ++i)
        rows += "\0\xC1"s + std::string(64, 'x');  // 64 pixels each
    const std::string document = urf_start() + urf_header(64, 200) + rows;
    const std::string jobs[] = {
        urf_start() + urf_small_page(),
        "RaS2" + cups_header(cups_sgray, 8) + "\0\7\0"s,
        "3SaR" + cups_header(cups_sgray, 8, {}, false) + std::string(8, '\0'),
        zj_document_bytes(zj_page()),
        exit_language + "@PJL ENTER LANGUAGE=URF\n" + urf_start() + urf_small_page(),
    };
    for (const std::string &job : jobs) {
        for (std::size_t size : {128, 5120}) {  // whole packets of 64 bytes
            host sender{document.substr(0, size) + job};
            serve(sender);
            // The unfinished page isn't counted, and the new job prints in full.
            EXPECT_EQ(summary(), "0! 1") << job.substr(0, 9) << " after " << size;
            EXPECT_TRUE(sender.pipe->may_be_content);
        }
    }

    // Page data may hold the same bytes: a mere signature where a packet begins, or the exit
    // language within one.
    for (const char *signature : {"RaS2", "JZJZ", "@PJL", "\xFF\xD8\xFF"}) {
        std::string similar = document;
        // Offset 128 begins a packet and lies in the pixels of the second row (bytes 112 to 175),
        // so the replacement changes dots but no codes.
        similar.replace(128, std::strlen(signature), signature);
        send(similar);
        EXPECT_EQ(summary(), "1") << signature;
    }
    std::string similar = document;
    // Two bytes further on, the exit language no longer stands at the start of a packet, and is
    // page data.
    similar.replace(130, exit_language.size(), exit_language);
    send(similar);
    EXPECT_EQ(summary(), "1");
}
