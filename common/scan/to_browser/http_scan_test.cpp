/*
 * Posts scan requests to the printer's HTTP port while the scanner runs with its fake-scan flag,
 * and checks the status, the JPEG picture and the end of the job. The fixture starts the printer,
 * builds raw requests and offers a good scan as proof that the service has recovered. A second
 * fixture on top of it hands name and value pairs straight to the query reader, without a
 * connection. The last test needs no printer and compares the bytes of an Exif block.
 */
#include "common/scan/to_browser/http_scan.h"

#include <array>

#include "common/copy/application/copyapp.h"
#include "common/imaging/jpeg/jpeg_fixture.h"
#include "common/network/http/client_fixture.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/to_browser/http_scan_exif.h"
#include "common/scan/to_browser/http_scan_query.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/printer_fixture.h"

using namespace testing;

class HttpScan : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    // The target may carry a query of its own, so the arguments can come either there or in the
    // form. Without a form the length is 0 and the request ends with its header.
    static std::string post_request(const std::string &target, const std::string &form = {})
    {
        return "POST " + target +
               " HTTP/1.1\r\nHost: printer\r\nContent-Length: " + std::to_string(form.size()) +
               "\r\n\r\n" + form;
    }

    static http_answer scan(const std::string &form)
    {
        return test_client{http_port}.send(post_request("/dev/scan", form));
    }

    // Waits for the old job to go first, since a scan asked for during another one is answered
    // with 503. A failed wait leaves this helper, but not the test that called it.
    void expect_good_scan()
    {
        ASSERT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; }));
        http_answer answer = scan("dpi=75");
        EXPECT_EQ(answer.status, 200);
        EXPECT_TRUE(answer.body.ends_with(end_of_jpeg));
    }

    // The JPEG marker for the end of an image. A body that ends with it wasn't cut off.
    static constexpr std::string_view end_of_jpeg = "\xFF\xD9";
};

TEST_F(HttpScan, brings_a_picture_in_the_wanted_resolution_and_colours)
{
    // Where the file's header has its segments, and the JFIF segment the horizontal density.
    constexpr std::size_t jfif = 2, density = 14, exif = 20;
    // Without arguments the scan is mono at 300 dpi. 200 dpi isn't on offer and becomes 300 too.
    struct {
        const char *query;
        int dpi, planes;
    } cases[] = {{"", 300, 1}, {"type=color&dpi=75", 75, 3}, {"type=color&dpi=200", 300, 3}};
    for (const auto &[query, dpi, planes] : cases) {
        SCOPED_TRACE(query);
        ASSERT_TRUE(wait_for_scanner());
        http_answer answer = scan(query);
        EXPECT_EQ(answer.status, 200);
        EXPECT_EQ(answer.field("Content-Type"), "image/jpeg");
        ASSERT_GT(answer.body.size(), 100u);
        EXPECT_EQ(answer.body.substr(jfif, 2), "\xFF\xE0");
        // The density has its high byte first: 300 is 1 * 256 + 44. The cast keeps a low byte
        // above 127 from counting as negative where char is signed.
        EXPECT_EQ(answer.body[density] * 256 + static_cast<std::uint8_t>(answer.body[density + 1]),
                  dpi);
        EXPECT_EQ(answer.body.substr(exif, 2), "\xFF\xE1");
        // Skips the segment's marker and its length, two bytes each.
        EXPECT_THAT(answer.body.substr(exif + 4, 256), HasSubstr("Scanned image"));

        picture page = picture::of_jpeg(answer.body);
        EXPECT_EQ(page.planes, planes);
        // The page is 8.5 by 11.7 inches, give or take a tenth of an inch: at 300 dpi 2550 by 3510
        // pixels, each within 30.
        EXPECT_NEAR(page.width, 8.5 * dpi, dpi / 10.0);
        EXPECT_NEAR(page.height, 11.7 * dpi, dpi / 10.0);
    }
}

TEST_F(HttpScan, refuses_senseless_queries_and_a_second_browser)
{
    // In turn: above the range, below it, no number, no value, a hundredfold enlargement, and a
    // numerator that 32 bits can't hold.
    for (const char *query : {"brightness=301", "contrast=-1", "sharpness=much", "brightness=",
                              "xn=100&xd=1&yn=1&yd=1", "xn=99999999999&xd=1&yn=1&yd=1"})
        EXPECT_EQ(scan(query).status, 400) << query;

    EXPECT_EQ(test_client{http_port}.get("/dev/scan?dpi=75").status, 405) << "any page can link it";

    // The first browser sends its request but reads nothing yet, so its job is still there when
    // the second one asks. Its own answer must not suffer from that.
    test_client first{http_port};
    first.write(post_request("/dev/scan?type=color&dpi=600"));
    board.run_for(1s);  // it waits for its browser by now
    EXPECT_EQ(scan("").status, 503);
    EXPECT_EQ(first.read_answer().status, 200);
}

TEST_F(HttpScan, ends_the_job_when_the_browser_goes)
{
    std::uint32_t free_before = 0;
    // The delays let the browser leave at different stages of the job. The inner block destroys
    // the client, and so ends its connection, before the waiting begins.
    for (auto delay : {10ms, 100ms, 300ms, 1000ms, 2000ms}) {
        {
            test_client browser{http_port};
            browser.write(post_request("/dev/scan?type=color&dpi=600"));
            board.run_for(delay);
        }
        ASSERT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; })) << delay.count();
        expect_good_scan();
        ASSERT_TRUE(wait_for_scanner());
        board.run_for(5s);
        // The first round sets the mark after a complete scan, so what is allocated once and kept
        // doesn't count as lost. Later rounds must come back to within 100,000 bytes of it.
        if (free_before == 0)
            free_before = mem_get_free_size();
        EXPECT_NEAR(mem_get_free_size(), free_before, 100'000);
    }
}

TEST_F(HttpScan, gives_the_place_of_a_browser_that_has_left_to_the_next)
{
    const std::string request = post_request("/dev/scan?dpi=75");
    ASSERT_TRUE(copyapp_start_id_job());
    board.run_for(5s);  // it keeps the scanner for the card's other side
    // This client is a temporary and is gone at the end of the statement, while the copy job still
    // holds the scanner. Its request must not block the next one.
    test_client{http_port}.write(request);
    board.run_for(1s);
    test_client next{http_port};
    next.write(request);
    board.run_for(2s);
    copyapp_copy_input(copy_answer_cancel);
    EXPECT_EQ(next.read_answer().status, 200);
}

TEST_F(HttpScan, drops_the_connection_when_the_job_is_cancelled)
{
    test_client browser{http_port};
    browser.write(post_request("/dev/scan?type=color&dpi=600"));
    // Cancelling before the scanner has left its idle state could come too early to hit the scan.
    ASSERT_TRUE(wait_until([] { return scanman_get_state() != SMSTATE_IDLE; }));
    board.run_for(2s);  // the browser doesn't read, so the picture waits
    sjm_cancel_current_job();
    http_answer answer = browser.read_answer();
    // Status 200 may already have been sent when the job is cancelled. Then the missing end of the
    // picture and the closed connection tell the browser.
    EXPECT_FALSE(answer.status == 200 && answer.body.ends_with(end_of_jpeg));
    EXPECT_TRUE(browser.is_closed_by_server());
    expect_good_scan();
}

// --- the query

class HttpScanQuery : public HttpScan {
protected:
    // The scanvar for {"type", "mono"} and the like. Null when they are refused.
    scanvar *read(std::initializer_list<std::array<const char *, 2>> arguments)
    {
        http_pairs pairs;
        for (auto [name, value] : arguments)
            pairs.push_back({name, value});
        // Stays null when the query is refused, so the status isn't needed here. The caller
        // deletes what it gets.
        scanvar *settings = nullptr;
        http_scan_read_query(pairs, settings);
        return settings;
    }
};

TEST_F(HttpScanQuery, drops_only_the_tones_before_a_type)
{
    // The resolution given before the type survives, and so does the brightness given after it.
    scanvar *bright = read({{"dpi", "600"}, {"type", "mono"}, {"brightness", "5"}});
    ASSERT_TRUE(bright);
    EXPECT_EQ(bright->brightness, 5);
    EXPECT_EQ(bright->dpi, 600u);
    scanvar_delete(bright);

    // Here the brightness comes before the type and is lost. The unknown name "other" is no reason
    // to refuse the query.
    scanvar *replaced = read({{"brightness", "5"}, {"type", "color"}, {"other", "x"}});
    ASSERT_TRUE(replaced);
    EXPECT_NE(replaced->brightness, 5);
    EXPECT_EQ(replaced->pieout, PIE_PIXEL_RGB);
    scanvar_delete(replaced);
}

TEST_F(HttpScanQuery, scales_only_with_all_four_terms)
{
    scanvar *unscaled = read({{"xn", "1"}, {"xd", "2"}, {"yn", "1"}});
    ASSERT_TRUE(unscaled);
    EXPECT_EQ(scanvar_get_xyscale(*unscaled), (scan_scale{{1, 1}, {1, 1}}));
    scanvar_delete(unscaled);
    // 2/4 has to compare equal to 1/2.
    scanvar *halved = read({{"xn", "1"}, {"xd", "2"}, {"yn", "2"}, {"yd", "4"}});
    ASSERT_TRUE(halved);
    EXPECT_EQ(scanvar_get_xyscale(*halved), (scan_scale{{1, 2}, {1, 2}}));
    scanvar_delete(halved);
}

// http_scan_exif.cpp says where what stands.
TEST(HttpScanExif, names_the_printer)
{
    const std::string exif = http_scan_make_exif("Maker", "M1");
    // After the six bytes of "Exif" come "II" for low byte first, the offset 8 of the directory
    // and its count of 3 entries. The length is given because the text contains zeros.
    EXPECT_EQ(exif.substr(0, 16), std::string("Exif\0\0II*\0\x08\0\0\0\x03\0", 16));
    EXPECT_EQ(exif.substr(16, 12), std::string("\x0E\x01\x02\0\x0E\0\0\0\x32\0\0\0", 12))
        << "the first entry: a text of 14 bytes, 50 bytes behind \"II\"";
    // 56 is the 6 bytes before "II" plus the 50 from the first entry. Those 50 are 8 of header, 2
    // of count, three entries of 12 and 4 for the next directory's offset.
    EXPECT_EQ(exif.substr(56), std::string("Scanned image\0Maker\0M1\0\0\0", 25));
    // Names of 300 characters have to be shortened to keep the block this small.
    EXPECT_LE(http_scan_make_exif(std::string(300, 'a'), std::string(300, 'b')).size(), 256u);
}
