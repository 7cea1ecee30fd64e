// random_scans_test.cpp: whatever clients ask for and whenever they leave, through the real
// pipeline.
#include <random>

#include "common/base/memory/mlimiter.h"
#include "common/scan/calibration/cal_cache.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scanmem.h"
#include "testing/mutations.h"

// --- cancels at any moment

class RandomCancels : public scan_test, public testing::WithParamInterface<std::uint32_t> {};

// The parameter is the set of debug flags for the scans: 0 takes the page from the sensor's path,
// the other from fakescan_run().
INSTANTIATE_TEST_SUITE_P(Sources, RandomCancels, testing::Values(0, SCAN_CONFIG_FAKESCAN),
                         [](const auto &info) { return info.param ? "made_page" : "sensor"; });

// Cancels a hundred jobs, each at a random tick, and then checks that jobs, messages and memory
// are as they were before.
TEST_P(RandomCancels, leave_nothing_behind)
{
    wait_for_scanner();
    scan_set_debug_flags(GetParam());
    // Has the default seed, so each run cancels at the same random offsets.
    std::minstd_rand random;
    std::uint32_t longest_scan_ticks = GetParam() ? 3 : 30;  // a page is made sooner than scanned
    // Taken once the scanner is idle, so that memory which its start-up took isn't counted as
    // lost.
    std::uint32_t free_before = mem_get_free_size();
    for (int i = 0; i < 100; ++i) {
        client->was_cancelled = false;
        client->ask_for_scanner();
        scanvar *settings = scanplat_new_mono_scan_scanvar();
        ASSERT_TRUE(settings) << i;
        scanvar_set_area(*settings, {0, 0, 850, 100});
        // Counted from the request for the scanner, not from the start of the scan. The cancel can
        // therefore hit a job that still waits for its grant, one that scans, or one between two
        // scans.
        auto cancel_at = tx_time_get() + random() % longest_scan_ticks;
        bool is_cancelled = false;
        while (!client->was_cancelled) {
            std::uint32_t type = client->step(1);
            // A finished scan is followed by another with the same settings, so the job goes on
            // until the cancel and never ends by itself.
            if (type == MSG_ACKRECIPE || type == MSG_SCAN_JOBEND)
                client->start(settings);
            if (!is_cancelled && tx_time_get() >= cancel_at) {
                sjm_cancel_job(resource_scanner, test_scan_client::id);
                is_cancelled = true;
            }
            // Makes a cancel that is never answered fail the test instead of hanging it.
            ASSERT_LT(tx_time_get(), cancel_at + 1000) << i;
        }
        scanvar_delete(settings);
        // After the cancel was answered, no late message of the old job may reach the client,
        // where the next round would take it for its own.
        EXPECT_EQ(client->step(), 0u) << i;
        client->pages.clear();
        scan_set_debug_flags(GetParam());  // without SCAN_CONFIG_KEEP_CAL, which scans set
    }
    wait_for_scanner();
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
    // Calibration tables outlive the scans on purpose and would look like lost memory. The second
    // after the flush gives the tasks time to free what they still hold.
    cal_cache_flush();
    board.run_for(1s);
    EXPECT_EQ(mem_get_free_size(), free_before);
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

// --- whatever hosts ask for

class RandomSettings : public scan_test, public testing::WithParamInterface<std::uint32_t> {
protected:
    // Gives a value from `least` to `most`, both included, except for about one call in 50, which
    // gives nearly any number, also a negative one.
    std::int32_t any(std::int32_t least, std::int32_t most)
    {
        // Now and then something that no host should send.
        if (random_() % 50 == 0)
            return static_cast<std::int32_t>(random_() * 3 - 1'000'000'000);
        // The generator stays below 2^31, so the cast gives no negative number. For any(5, 110)
        // the remainder is 0 to 105, and the result 5 to 110.
        return least + static_cast<std::int32_t>(random_()) % (most - least + 1);
    }

    // Changes one group of settings at random. Several calls may hit the same group, and then the
    // last one counts.
    void change(scanvar &sv)
    {
        auto unsigned_of = [](std::int32_t value) { return static_cast<std::uint32_t>(value); };
        switch (random_() % 10) {
        case 0:
            scanvar_set_document_source(sv, unsigned_of(any(0, 6)));
            break;
        case 1:
            scanvar_set_dpi(sv, unsigned_of(any(50, 1300)));
            break;
        case 2:
            scanvar_set_xyscale(sv, {{any(1, 8), any(1, 8)}, {any(1, 8), any(1, 8)}});
            break;
        case 3:
            // At most 30 hundredths of an inch high, which is 90 rows at 300 dpi, so that many
            // scans fit into one test.
            scanvar_set_area(sv, {any(0, 870), any(0, 1200), any(1, 900), any(1, 30)});
            break;
        case 4:
            // Rounds down to a multiple of 8: 29 becomes 24. Only a draw of exactly 32 gives 32.
            scanvar_set_bpp(sv, any(8, 32) & ~7);
            break;
        case 5:
            scanvar_set_gamma(sv, any(5, 110));
            scanvar_set_sharpness(sv, any(0, 500));
            break;
        case 6:
            scanvar_set_contrast(sv, any(0, 250));
            scanvar_set_brightness(sv, any(0, 250));
            break;
        case 7:
            scanvar_set_black_white_clip_all(sv, static_cast<std::uint16_t>(any(0, 255)),
                                             static_cast<std::uint16_t>(any(0, 255)));
            break;
        case 8:
            scanvar_set_rgb_tint(sv, {any(-50, 50), any(-50, 50), any(-50, 50)});
            break;
        case 9:
            scanvar_set_pic_bpp(sv, any(8, 16) & ~7);
            break;
        }
    }

    // The settings follow from this seed alone, so the same seed brings a failure back.
    std::minstd_rand random_{mutation_seed()};
};

INSTANTIATE_TEST_SUITE_P(Sources, RandomSettings, testing::Values(0, SCAN_CONFIG_FAKESCAN),
                         [](const auto &info) { return info.param ? "made_page" : "sensor"; });

TEST_P(RandomSettings, give_a_page_or_an_error)
{
    wait_for_scanner();
    scanplat_set_has_adf(GetParam() != 0);  // the null mechanism feeds no sheets
    const unsigned scans = mutation_rounds(100);
    unsigned pages = 0, errors = 0;
    for (unsigned i = 0; i < scans; ++i) {
        scanvar *settings = i % 2 ? scanplat_new_smjob_color_scan_scanvar()
                                  : scanplat_new_smjob_mono_scan_scanvar();
        ASSERT_TRUE(settings);
        scanvar_set_area(*settings, {0, 0, 850, 20});
        // From none to five changes. About one scan in six keeps its plain settings.
        for (std::uint32_t changes = random_() % 6; changes > 0; --changes)
            change(*settings);
        scan_set_debug_flags(GetParam());
        // Either outcome is right for settings made at random. A scan that gives neither a page
        // nor a cancel halts in the client when its patience ends.
        if (client->scan(settings))
            ++pages;
        else
            ++errors;
        scanvar_delete(settings);
    }
    // Enough of each for the test to mean something.
    EXPECT_GT(pages, scans * 3 / 10);
    // With 100 scans, more than 30 must give a page and more than 10 an error.
    EXPECT_GT(errors, scans / 10);
}
