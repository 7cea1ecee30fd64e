/*
 * Tests scanning from the client's side: a client creates a job, fetches its pages, and the tests
 * check the status codes, the XML answers and the bytes of the bitmaps. The job and token that a
 * client holds tie its later requests to the job. Time passes on the board only as the tests let
 * it run, which is how they reach the moments when a page is kept or given up. The feeder tests
 * use a fixture with a scan mechanism, and the storm test repeats random departures and then
 * checks that plain jobs still work.
 */
#include <cstring>
#include <list>

#include "common/base/memory/memory.h"
#include "common/copy/application/copyapp.h"
#include "common/scan/client/page_queue.h"
#include "common/services/wsd/scan/wsd_scan_fixture.h"
#include "common/services/wsd/scan/wsd_scan_image.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/storm.h"

using namespace testing;

namespace {

constexpr std::uint32_t bitmap_header_size = 54, palette_entry_size = 4;

// Holds the header fields that the tests compare. `rows` is a view into the file's string, so it
// must not be used once that string is gone.
struct bitmap {
    std::uint32_t file_size, data_offset;
    std::int32_t width, height;
    std::uint16_t bits;
    std::string_view rows;
};

// The offsets are those of the fields in a bitmap file's header.
bitmap read_bitmap(const std::string &file)
{
    // A failed retrieval gives an empty string, which ends here as a width of 0: the test then
    // fails on a comparison instead of reading past the end.
    bitmap read{};
    if (file.size() < bitmap_header_size)
        return read;
    // The fields aren't aligned in the string, so they are copied out. Bitmaps are little-endian,
    // and the copy takes the bytes as they are, so the host has to be little-endian too.
    std::memcpy(&read.file_size, &file[2], 4);
    std::memcpy(&read.data_offset, &file[10], 4);
    std::memcpy(&read.width, &file[18], 4);
    std::memcpy(&read.height, &file[22], 4);
    std::memcpy(&read.bits, &file[28], 2);
    // An offset beyond the end of the file makes substr() throw, which fails the test.
    read.rows = std::string_view{file}.substr(read.data_offset);
    return read;
}

class WsdScan : public wsd_scan_test {};

// The made page has a green strip from row 16 on. At 75 dpi, the 4 by 2 inches that the client asks
// for are 300 by 150 pixels. A row is a multiple of 4 bytes long.
TEST_F(WsdScan, brings_bitmaps_in_every_depth)
{
    // The pixels begin at 54, at 54 + 256 * 4 = 1078 and at 54 + 2 * 4 = 62. With one bit per
    // pixel, 300 pixels take 38 bytes, padded to 40; 900 and 300 are multiples of 4 already.
    constexpr struct {
        const char *color;
        std::uint16_t bits;
        std::uint32_t data_offset, bytes_per_row;
    } cases[] = {
        {"RGB24", 24, bitmap_header_size, 300 * 3},
        {"Grayscale8", 8, bitmap_header_size + 256 * palette_entry_size, 300},
        {"BlackAndWhite1", 1, bitmap_header_size + 2 * palette_entry_size, 40},
    };
    for (const auto &[color, bits, data_offset, bytes_per_row] : cases) {
        SCOPED_TRACE(color);
        wsd_scan_client client;
        ASSERT_EQ(client.create_job({.color = color}), 200) << client.answer.body;
        EXPECT_EQ(client.text_of("PixelsPerLine"), "300");
        EXPECT_EQ(client.text_of("NumberOfLines"), "150");
        EXPECT_EQ(client.text_of("BytesPerLine"), std::to_string(bytes_per_row));
        std::string file = client.retrieve_image();
        bitmap page = read_bitmap(file);
        EXPECT_EQ(page.file_size, file.size());
        EXPECT_EQ(page.data_offset, data_offset);
        EXPECT_EQ(page.bits, bits);
        EXPECT_EQ(page.width, 300);
        // A negative height means that the top row comes first, so row 20 can be found by counting
        // from the start.
        EXPECT_EQ(page.height, -150);
        EXPECT_EQ(page.rows.size(), bytes_per_row * 150u);
        // Bitmaps store blue, green, red, so 00 FF 00 is green. The bytes lie at 20 * 900 + 100 *
        // 3 = 18300, and the expected string needs its length because it contains zeros.
        if (bits == 24) {
            // Pixels 100 and 101 of row 20.
            EXPECT_EQ(page.rows.substr(20 * bytes_per_row + 100 * 3, 6),
                      std::string("\0\xFF\0\0\xFF\0", 6));
        }
        EXPECT_EQ(client.retrieve_image(), "") << "the glass has one page";
        EXPECT_THAT(client.answer.body, HasSubstr("wscn:ServerErrorNotAcceptingJobs"));
    }
    wsd_scan_client client;
    EXPECT_EQ(client.call("GetJobHistory", ""), 200);
    EXPECT_EQ(client.text_of("JobState"), "Completed");
    EXPECT_EQ(client.text_of("ScansCompleted"), "1");
}

TEST_F(WsdScan, keeps_a_page_for_a_slow_client)
{
    wsd_scan_client client;
    ASSERT_EQ(client.create_job(), 200);
    board.run_for(30s);
    wsd_scan_client later;
    // The second client gets nothing but the job and token, which shows that the page isn't bound
    // to the connection that created the job.
    later.job = client.job;
    later.token = client.token;
    EXPECT_EQ(read_bitmap(later.retrieve_image()).width, 300);

    ASSERT_EQ(wsd_scan_client{}.create_job(), 200);
    // An unfetched page has to last for the 30 seconds above, but after 70 it must no longer keep
    // another client from scanning.
    board.run_for(70s);
    wsd_scan_client next;
    EXPECT_EQ(next.create_job(), 200) << "nobody fetched the page";
    EXPECT_EQ(read_bitmap(next.retrieve_image()).width, 300);
}

TEST_F(WsdScan, gives_up_a_page_for_the_next_client_unless_its_own_has_come)
{
    // This client never asks for its page, so the next job may be created at once, and takes its
    // place.
    wsd_scan_client gone;
    ASSERT_EQ(gone.create_job(), 200);
    wsd_scan_client client;
    // Too large to be sent while the client reads nothing.
    ASSERT_EQ(client.create_job({.dpi = 300, .width = 8500, .height = 11700}), 200);
    // The request is sent but its answer isn't read, so a page of 2550 by 3510 pixels is stuck on
    // its way. As this client has come for its page, the next one is turned away instead of
    // replacing it.
    client.send_request("RetrieveImage", client.job + client.token);
    board.run_for(10s);
    wsd_scan_client next;
    EXPECT_EQ(next.create_job(), 500);
    EXPECT_THAT(next.answer.body, HasSubstr("wscn:ServerErrorNotAcceptingJobs"));
}

TEST_F(WsdScan, cuts_rows_that_are_wider_than_the_page)
{
    constexpr std::uint32_t width = 40, rows = 2;
    auto *data = static_cast<std::uint8_t *>(mem_malloc(width * rows));
    std::fill_n(data, width, 0);             // a black row
    std::fill_n(data + width, width, 0xFF);  // a white one
    page_queue pages;
    wsd_scan_image image;
    // The scanner delivers 40 pixels per row where the job wants 32. Cut to 32 bits, a row takes 4
    // bytes and both take 8; uncut, each would need 5 bytes padded to 8, or 16 in all.
    image.begin_job(pages,
                    {.pixels_per_line = 32, .lines = rows, .color = wsd_black_and_white, .dpi = 75},
                    {.padded_pixels = width, .pixels = width, .rows = rows, .bits_per_pixel = 8});
    ASSERT_TRUE(image.add_rows({.data = data, .rows = rows}));
    // The rows must be in the queue by the time add_rows() returns, because this take doesn't
    // wait.
    page_piece piece = pages.take(TX_NO_WAIT);
    ASSERT_EQ(piece.length, 8u);
    // A set bit is white. The comparison goes by length, since the black row is made of zeros.
    EXPECT_EQ(std::memcmp(piece.bytes.get(), "\0\0\0\0\xFF\xFF\xFF\xFF", 8), 0);
}

TEST_F(WsdScan, refuses_what_it_cannot_do)
{
    // A width or height of 5 is within the ticket's limits, which begin at 1, but 5 / 10 leaves 0
    // hundredths of an inch for the scanner's region. It is therefore refused at a later step than
    // the ticket's validation.
    const struct {
        wsd_scan_wish wish;
        const char *fault;
    } cases[] = {
        {{.more = "<s:ScanIdentifier>DevScanID: 0000000007</s:ScanIdentifier>"
                  "<s:DestinationToken>Token: 0000000001</s:DestinationToken>"},
         "wscn:ClientErrorInvalidScanIdentifier"},
        {{.width = 5, .height = 2000}, "wscn:InvalidArgs"},
        {{.width = 4000, .height = 5}, "wscn:InvalidArgs"},
    };
    for (const auto &[wish, fault] : cases) {
        wsd_scan_client client;
        EXPECT_EQ(client.create_job(wish), 400);
        EXPECT_THAT(client.answer.body, HasSubstr(fault));
    }
    // This must come before the next job is created, or there would be something to cancel.
    EXPECT_EQ(wsd_scanto_cancel_current(), -1) << "there is no job";
    wsd_scan_client client;
    ASSERT_EQ(client.create_job(), 200);
    wsd_scan_client second;
    EXPECT_EQ(second.call("RetrieveImage", client.job + "<s:JobToken>x</s:JobToken>"), 400);
    EXPECT_THAT(second.answer.body, HasSubstr("wscn:ClientErrorInvalidJobToken"));
    EXPECT_EQ(second.call("CancelJob", "<s:JobId>1</s:JobId>"), 400);
    EXPECT_THAT(second.answer.body, HasSubstr("wscn:ClientErrorJobIdNotFound"));
    // The wrong token and the wrong job number from the other client must not have harmed the job.
    EXPECT_EQ(read_bitmap(client.retrieve_image()).width, 300);
}

TEST_F(WsdScan, tells_that_the_feeder_is_empty)
{
    wsd_scan_client client;
    // The job is accepted even so; that there is no paper shows only when the page is fetched.
    ASSERT_EQ(client.create_job({.source = "ADF"}), 200);
    EXPECT_EQ(client.retrieve_image(), "");
    EXPECT_THAT(client.answer.body, HasSubstr("wscn:ClientErrorNoImagesAvailable"));
    EXPECT_EQ(client.create_job(), 200) << "the glass is free";
}

TEST_F(WsdScan, goes_on_beside_a_print_job)
{
    // The print job is left open on purpose, so that it still exists when the scan job is created.
    ASSERT_NE(wsd_new_job(wsd_protocol::print, "letter", "Ann"), 0u);
    EXPECT_EQ(wsd_scan_client{}.create_job(), 200);
}

TEST_F(WsdScan, is_free_after_a_cancel_and_after_a_client_that_left)
{
    wsd_scan_client client;
    ASSERT_EQ(client.create_job({.dpi = 300, .width = 8500, .height = 11700}), 200);
    EXPECT_EQ(client.call("CancelJob", client.job), 200);
    // The first cancel has ended the job, so the same number is refused now.
    EXPECT_EQ(client.call("CancelJob", client.job), 400);

    wsd_scan_client leaving;
    ASSERT_EQ(leaving.create_job({.dpi = 300, .width = 8500, .height = 11700}), 200);
    // The header lacks its closing empty line, so the connection breaks off in the middle of a
    // request, while the job's page is still unfetched.
    leaving.write("POST /scanner HTTP/1.1\r\nHost: printer\r\n");
    leaving.socket.reset();

    ASSERT_TRUE(wait_until_scans_end());
    // Nobody will fetch the page of the client that left, so it is given the time after which it
    // no longer stands in the way.
    board.run_for(70s);
    wsd_scan_client next;
    ASSERT_EQ(next.create_job(), 200);
    EXPECT_EQ(read_bitmap(next.retrieve_image()).width, 300);
}

TEST_F(WsdScan, tells_its_elements_by_qualified_names)
{
    wsd_scan_client client;
    // The names are text with a prefix, which has to be resolved through the declarations in the
    // request. The service uses "wscn" in its own answers, but that doesn't make it known in a
    // client's message.
    EXPECT_EQ(client.call("GetScannerElements",
                          "<s:RequestedElements><s:Name>s:ScannerStatus</s:Name>"
                          "<s:Name>s:ScannerConfiguration</s:Name></s:RequestedElements>"),
              200);
    EXPECT_EQ(client.text_of("ScannerState"), "Idle");
    EXPECT_EQ(client.text_of("FormatValue"), "dib");
    EXPECT_EQ(client.text_of("ADFSupportsDuplex"), "false");
    EXPECT_EQ(client.call("GetScannerElements",
                          "<s:RequestedElements><s:Name>wscn:ScannerStatus</s:Name>"
                          "</s:RequestedElements>"),
              400)
        << "that prefix isn't declared";
    EXPECT_THAT(client.answer.body, HasSubstr("wsa:ActionNotSupported"));
}

// --- the feeder

class WsdFeeder : public wsd_scan_test {
protected:
    // GoogleTest runs the constructor before SetUp(), so the flag is set by then.
    WsdFeeder() { has_scan_mechanism = true; }
};

TEST_F(WsdFeeder, gives_as_many_pages_as_the_client_wants)
{
    // Grey sheets of 8.5 by 11 inches.
    auto sheet =
        std::make_shared<machine::picture>(85, 110, 1, std::vector<std::uint8_t>(85 * 110, 200));
    sheet->set_resolution(10);
    // There are more sheets than the client wants, so the refusal of a second page below comes
    // from the wished number and not from an empty feeder.
    board.scanner().document_feeder().load({sheet, sheet, sheet});
    board.scanner().touch_levers();
    board.run_for(1s);
    wsd_scan_client client;
    ASSERT_EQ(client.create_job(
                  {.source = "ADF", .parameters = "<s:ImagesToTransfer>1</s:ImagesToTransfer>"}),
              200);
    EXPECT_EQ(read_bitmap(client.retrieve_image()).width, 300);
    EXPECT_EQ(client.retrieve_image(), "");
    EXPECT_THAT(client.answer.body, HasSubstr("wscn:ClientErrorNoImagesAvailable"));
    ASSERT_TRUE(wait_until_scans_end());
    client.call("GetJobHistory", "");
    EXPECT_EQ(client.text_of("JobState"), "Completed");
    EXPECT_EQ(client.text_of("ScansCompleted"), "1");
}

TEST_F(WsdFeeder, keeps_a_page_while_the_scanner_takes_no_other_job)
{
    wsd_scan_client client;
    ASSERT_EQ(client.create_job(), 200);
    board.run_for(10s);
    ASSERT_TRUE(copyapp_start_job());
    // The copy needs a moment to occupy the scanner; asking earlier could find it still free.
    ASSERT_TRUE(wait_until([] { return !scanman_takes_jobs(); }));
    // A waiting page is given up for a new client only if that client can be served. Here it
    // can't, so the first one must still get its page.
    EXPECT_EQ(wsd_scan_client{}.create_job(), 500);
    EXPECT_EQ(read_bitmap(client.retrieve_image()).width, 300);
}

TEST_F(WsdFeeder, tells_when_it_stops_the_scanner_and_when_that_is_over)
{
    event_receiver events;
    wsd_scan_client client;
    // The subscription has to be confirmed before the feeder is opened, or the first events would
    // have no receiver.
    client.send_message(wsd_subscription(wsd_scan_namespace, events.address()));
    ASSERT_EQ(client.read_answer().status, 200);
    order("open feeder");
    // Each change is told by two events, the condition first and then the summary; the tests take
    // them in that order.
    EXPECT_THAT(events.take("ScannerStatusConditionEvent"), HasSubstr("CoverOpen"));
    EXPECT_THAT(events.take("ScannerStatusSummaryEvent"), HasSubstr("Stopped"));
    order("close feeder");
    EXPECT_THAT(events.take("ScannerStatusConditionClearedEvent"), Not(IsEmpty()));
    EXPECT_THAT(events.take("ScannerStatusSummaryEvent"), HasSubstr("Idle"));

    order("break carriage");
    // The result doesn't matter: the job only makes the scanner move, so that it finds the broken
    // carriage.
    wsd_scan_client{}.create_job();
    EXPECT_THAT(events.take("ScannerStatusSummaryEvent"), HasSubstr("Processing"));
    EXPECT_THAT(events.take("ScannerStatusSummaryEvent"), HasSubstr("AttentionRequired"));
    client.call("GetScannerElements", "<s:RequestedElements><s:Name>s:ScannerStatus</s:Name>"
                                      "</s:RequestedElements>");
    // The same trouble that the event calls "AttentionRequired" reads as "Stopped" in the
    // scanner's state.
    EXPECT_EQ(client.text_of("ScannerState"), "Stopped");
    EXPECT_NE(client.create_job(), 200);
}

// --- clients that leave, cancel or fall silent at any moment

class WsdScanStorm : public storm_test<wsd_scan_test> {
protected:
    // One round starts a large job and lets the client leave, cancel, fall silent or fetch the
    // page as it should. The random waits let this happen at different stages of the scan.
    void run_round(unsigned) override
    {
        wsd_scan_client client;
        ASSERT_EQ(client.create_job({.color = below(2) ? "RGB24" : "Grayscale8",
                                     .dpi = below(2) ? 75 : 300,
                                     .width = 8500,
                                     .height = 11700}),
                  200)
            << client.answer.body;
        run_for_up_to(2s);
        switch (below(4)) {
        case 0:
            client.socket.reset();
            break;
        case 1:
            client.call("CancelJob", client.job);
            break;
        case 2:
            // The client asks for the page and doesn't read it; then it either drops its
            // connection or stays connected and silent.
            client.send_request("RetrieveImage", client.job + client.token);
            run_for_up_to(2s);
            if (below(2))
                client.socket.reset();
            else
                silent.push_back(std::move(client));
            break;
        case 3:
            EXPECT_NE(client.retrieve_image(), "");
            break;
        }
        // The next round expects its job to be accepted, so the scan has to be over first.
        ASSERT_TRUE(wait_until_scans_end());
        // At most three silent clients are carried into the next round; the oldest goes first.
        if (silent.size() > 3)
            silent.pop_front();
    }

    // The table keeps the newest five jobs.
    void come_to_rest() override
    {
        // The silent clients go first, and the long wait lets their jobs end. Five plain jobs then
        // push the storm's jobs out of the table, so that the state at rest doesn't depend on what
        // the random rounds did.
        silent.clear();
        board.run_for(100s);
        for (int i = 0; i < 5; ++i) {
            wsd_scan_client client;
            EXPECT_EQ(client.create_job(), 200);
            EXPECT_NE(client.retrieve_image(), "");
        }
        board.run_for(100s);
    }

    // Clients that asked for a page and don't read it, oldest first.
    std::list<wsd_scan_client> silent;
};

TEST_F(WsdScanStorm, leaves_nothing_behind)
{
    run_rounds();
}

}  // namespace
