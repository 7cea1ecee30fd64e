/*
 * Runs scan jobs from a test client through the scan manager and the scan task, on made pages
 * instead of a real sensor. A job asks for the scanner, waits for the grant, starts one or more
 * scans with settings that the test owns, and then gives the scanner back. The tests check the
 * pages, the order of messages and what is left behind after good, cancelled and failed jobs.
 * Settings are deleted by the test, once they have come back or the job has been cancelled.
 */
#include "common/scan/manager/scan_fixture.h"

#include "common/base/memory/mlimiter.h"
#include "common/scan/manager/scan_counts.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scanmem.h"

using testing::Each;

class ScanJob : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        wait_for_scanner();
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    void take_scanner()
    {
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    }

    // Scans one page, of whatever settings.
    void scan(scanvar *settings)
    {
        // Cleared first, because tests scan repeatedly with the same settings. A pointer left from
        // the scan before would otherwise pass the check below.
        client->returned = nullptr;
        client->start(settings);
        ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
        EXPECT_EQ(client->returned, settings);
    }

    // Finishes the job before it returns the grant. The scanner must be free again before jobs are
    // counted, as the manager needs some time to get there.
    void give_scanner_back()
    {
        client->finish();
        client->return_grant();
        wait_for_scanner();
        EXPECT_EQ(sjm_get_active_job_count(), 0u);
    }

    // A job as all others. Fails when an earlier one has left something behind.
    void expect_good_scan()
    {
        // A cancelled job may have left part of a page here, which would spoil the count of one
        // below.
        client->pages.clear();
        take_scanner();
        scanvar *settings = scanplat_new_mono_scan_scanvar();
        ASSERT_TRUE(settings);
        scan(settings);
        scanvar_delete(settings);
        give_scanner_back();
        ASSERT_EQ(client->pages.size(), 1u);
        // One byte for each pixel. Letter width is 8.5 * 300 = 2550 pixels, which 80 units of 32
        // raise to 2560. The height is 11 * 300 = 3300 rows and isn't rounded.
        EXPECT_EQ(client->pages[0].pixels.size(), padded_width * height);
    }

    // A letter page at 300 dpi, in whole units of 32 pixels.
    static constexpr std::uint32_t padded_width = 2560, height = 3300;
};

// fakescan.h describes the page.
TEST_F(ScanJob, brings_the_made_page_to_its_client)
{
    take_scanner();
    scanvar *settings = scanplat_new_color_scan_scanvar();
    scan(settings);
    ASSERT_EQ(client->pages.size(), 1u);
    const scanned_page &page = client->pages[0];
    EXPECT_EQ(page.size.padded_pixels, padded_width);
    EXPECT_EQ(page.size.rows, height);
    EXPECT_EQ(page.size.bits_per_pixel, 24u);
    EXPECT_EQ(page.type, SCAN_DATA_TYPE_RGB);
    EXPECT_TRUE(page.has_last_rows);
    EXPECT_TRUE(page.has_ended);
    // Ends the test when it fails, since the checks below take their rows from these pixels.
    ASSERT_EQ(page.pixels.size(), height * page.size.bytes_per_row());
    EXPECT_THAT(page.row(0), Each('\0'));
    // Three pixels of three bytes: black, red, black. The length is given because a plain literal
    // would end at its first zero byte. The white pixel below has none, and can do without.
    EXPECT_EQ(page.row(1).substr(0, 9), std::string("\0\0\0\xFF\0\0\xFF\0\0", 9)) << "red";
    EXPECT_EQ(page.row(17).substr(3, 3), std::string("\0\xFF\0", 3)) << "green";
    EXPECT_EQ(page.row(200).substr(3, 3), "\xFF\xFF\xFF");
    EXPECT_THAT(page.row(height - 1), Each('\0'));

    scanvar_delete(settings);
    give_scanner_back();
}

TEST_F(ScanJob, scans_again_with_the_same_settings)
{
    take_scanner();
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    scanvar_set_area(*settings, {0, 0, 100, 100});
    for (int i = 0; i < 3; ++i)
        scan(settings);  // the scan task may not be ready yet for the next one
    EXPECT_EQ(client->pages.size(), 3u);
    // Three scans under one grant count as three. After the counts are cleared, the fourth scan
    // must give 1, not 4.
    EXPECT_EQ(Scanman_get_fp_scan_counts().flatbed, 3u);
    Scanman_set_fp_scan_counts({});  // a service command clears them
    scan(settings);
    EXPECT_EQ(Scanman_get_fp_scan_counts().flatbed, 1u);
    scanvar_delete(settings);
    give_scanner_back();
}

TEST_F(ScanJob, gives_pages_of_the_size_that_is_asked_for)
{
    take_scanner();
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    ASSERT_EQ(scanvar_set_dpi(*settings, 150), SCANERR_NONE);
    ASSERT_EQ(scanvar_set_area(*settings, {0, 0, 400, 600}), SCANERR_NONE);
    scan(settings);
    // 4 inches at 150 dpi are 600 pixels. 18 units of 32 make just 576, so it takes 19, which are
    // 608. The rows are 6 * 150 = 900, without rounding.
    EXPECT_EQ(client->pages[0].size.pixels, 608u) << "4 inches, in whole units of 32 pixels";
    EXPECT_EQ(client->pages[0].size.rows, 900u);
    scanvar_delete(settings);
    give_scanner_back();
}

// --- cancelled jobs

struct cancel_case {
    const char *name;
    std::uint32_t after;  // the message that the client gets before
    // False when the job is cancelled before it has handed over any settings.
    bool starts;
};

class CancelledScan : public ScanJob, public testing::WithParamInterface<cancel_case> {};

INSTANTIATE_TEST_SUITE_P(
    Stages, CancelledScan,
    testing::Values(cancel_case{"with_the_scanner_just_granted", MSG_ACKRECIPE, false},
                    cancel_case{"with_the_start_on_its_way", MSG_ACKRECIPE, true},
                    cancel_case{"before_the_page", MSG_SCAN_SIZE, true},
                    cancel_case{"in_the_page", MSG_SCAN_PLANEDATA, true},
                    cancel_case{"after_the_page", MSG_SCAN_PAGEEND, true},
                    cancel_case{"after_the_scan", MSG_SCAN_JOBEND, true}),
    [](const auto &info) { return info.param.name; });

TEST_P(CancelledScan, leaves_settings_and_scanner_free)
{
    // Taken before the settings are made, so the same figure at the end shows that both settings
    // and page memory have been freed.
    std::uint32_t free_before = mem_get_free_size();
    client->ask_for_scanner();
    scanvar *settings = scanplat_new_color_scan_scanvar();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    if (GetParam().starts)
        client->start(settings);
    // The grant's message has been taken by the wait above, and a second wait for it would fail.
    // In those cases the cancel follows at once, and may overtake the start.
    if (GetParam().after != MSG_ACKRECIPE) {
        ASSERT_TRUE(client->wait_for(GetParam().after));
    }
    sjm_cancel_job(resource_scanner, test_scan_client::id);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    scanvar_delete(settings);  // halts while the scan task has it
    EXPECT_EQ(client->step(TX_TICKS_PER_SECOND), 0u) << "nothing comes after the cancel";
    wait_for_scanner();
    EXPECT_EQ(mem_get_free_size(), free_before);
    expect_good_scan();
}

// A host that doesn't fetch its pages must not hold up the others.
TEST_F(ScanJob, ends_while_its_client_reads_nothing)
{
    take_scanner();
    scanvar *settings = scanplat_new_color_scan_scanvar();
    client->start(settings);
    // Time passes for the scanner while the client takes no messages. The whole colour page has
    // 2560 * 3300 * 3 bytes, about 24 MiB, so staying under 8 MiB shows that the scan is held up.
    board.run_for(10s);
    EXPECT_EQ(scanman_get_state(), SMSTATE_SCANNING);
    EXPECT_LT(scanmem_limiter()->current, 8 * MiB) << "the scanner waits for its client";
    sjm_cancel_job(resource_scanner, test_scan_client::id);
    // Waits for the scanner before the client reads its cancel. The other order would let the
    // client's reading help the scan to its end.
    wait_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    scanvar_delete(settings);
    client->pages.clear();
    EXPECT_EQ(scanmem_limiter()->current, 0u);
    expect_good_scan();
}

// Whoever cancels can't know whether the scan still runs.
TEST_F(ScanJob, ignores_a_cancel_that_came_before_it)
{
    scantask_send_cancel();
    expect_good_scan();
}

// --- scans that fail

TEST_F(ScanJob, ends_when_its_settings_fit_no_scan)
{
    take_scanner();
    scanvar *settings = scanplat_new_color_scan_scanvar();
    // Each is possible, but not both: the scan then has no resolution for the sensor.
    scanvar_set_dpi(*settings, 75);
    // The settings are started although the setter refuses them, to see that the job is cancelled
    // and doesn't hang.
    EXPECT_EQ(scanvar_set_xyscale(*settings, {{1, 16}, {1, 16}}), SCANERR_INVALID_PARAM);
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    scanvar_delete(settings);
    wait_for_scanner();
    expect_good_scan();
}

TEST_F(ScanJob, ends_when_the_scan_task_has_too_many_requests)
{
    take_scanner();
    const std::uint32_t request = scandbg_next_msgid();
    scandbg_register_user_debug(request, [](std::uint32_t, std::uint32_t, void *) {
        // Keeps the scan task busy for a second per request, so that requests pile up faster than
        // they are served.
        tx_thread_sleep(TX_TICKS_PER_SECOND);
        return SCANERR_NONE;
    });
    std::uint32_t id;
    // Ends with the first request that is refused. The manager then can't queue the scan, and has
    // to end the job itself.
    while (scantask_add_request({.msgType = SMSG_DEBUG, .param1 = request}, id) == SCANERR_NONE) {
    }
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    scanvar_delete(settings);
    wait_for_scanner();
    board.run_for(11s);  // until the requests are done
    expect_good_scan();
}

// The panel goes on saying why.
TEST_F(ScanJob, is_refused_while_the_scanner_is_out_of_service)
{
    scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    // Gives a later status the time to replace the error, which it must not do.
    board.run_for(1s);
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
    EXPECT_EQ(scanmanobs_get_status().status, SCANMAN_INTERNAL_ERR_12);
}

TEST_F(ScanJob, of_another_client_ignores_a_late_start)
{
    take_scanner();
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    // Sent in the name of a client that doesn't hold the scanner. The settings are not taken, so
    // the test may delete them right after.
    scan_send_job_start(HTTPSCANAPPID, settings);
    EXPECT_EQ(client->step(TX_TICKS_PER_SECOND), 0u);
    scanvar_delete(settings);
    give_scanner_back();
}

// --- the start

class ScannerStart : public scan_test {};

TEST_F(ScannerStart, serves_a_job_that_came_too_early)
{
    scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    // Shows that the job really comes before the manager is ready. For that reason this fixture
    // doesn't wait for the scanner first.
    ASSERT_EQ(scanman_get_state(), SMSTATE_NONE);
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    scanvar_delete(settings);
}
