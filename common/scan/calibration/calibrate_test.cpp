// calibrate_test.cpp: scans of the real bed with the sensor's faults measured and corrected.
#include "common/scan/calibration/calibrate.h"

#include <algorithm>
#include <random>

#include "common/scan/calibration/cal_cache.h"
#include "common/scan/calibration/cal_run.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/quality/siq.h"
#include "machine/scanner/scan_mechanism.h"

namespace {

// At 10 pixels per inch, 85 by 110 pixels make a sheet of 8.5 by 11 inches, filled with one grey
// value. Whatever unevenness a scan of it shows comes from the scanner, not from the page.
std::shared_ptr<const machine::picture> grey_page(std::uint8_t grey)
{
    constexpr unsigned width = 85, height = 110;
    auto page = std::make_shared<machine::picture>(width, height, 1,
                                                   std::vector<std::uint8_t>(width * height, grey));
    page->set_resolution(10);
    return page;
}

}  // namespace

class CalibratedScan : public scan_test {
protected:
    // Set in the constructor, since it must hold before scan_test::SetUp() runs.
    CalibratedScan() { has_mechanism = true; }

    void SetUp() override
    {
        scan_test::SetUp();
        wait_for_scanner();
    }

    // Scans a strip across the sheet. Returns false when the scan was cancelled.
    bool scan(scan_cmode cmode)
    {
        scanvar *settings = cmode == SCAN_CMODE_COLOR ? scanplat_new_color_scan_scanvar()
                                                      : scanplat_new_mono_scan_scanvar();
        scanvar_set_dpi(*settings, 300);
        // In hundredths of an inch: at 300 dpi, 800 by 20 is nominally 2400 columns of 60 rows, so
        // each column's mean rests on many samples.
        scanvar_set_area(*settings, {.x = 10, .y = 100, .width = 800, .height = 20});
        const bool is_done = client->scan(settings);
        scanvar_delete(settings);
        return is_done;
    }

    // The mean of each column of the strip, colour after colour.
    std::vector<double> columns()
    {
        const scanned_page &page = client->pages.at(0);
        const std::uint32_t channels = page.size.bits_per_pixel / 8;
        std::vector<double> means;
        // The samples of a row are interleaved, but the result is planar: column x of a colour is
        // at channel * page.size.pixels + x. With 24 bits per pixel that makes three runs, one
        // behind the other.
        for (std::uint32_t channel = 0; channel < channels; ++channel) {
            for (std::uint32_t x = 0; x < page.size.pixels; ++x) {
                double sum = 0;
                for (std::uint32_t y = 0; y < page.size.rows; ++y)
                    sum += static_cast<std::uint8_t>(page.row(y)[x * channels + channel]);
                means.push_back(sum / page.size.rows);
            }
        }
        return means;
    }
};

// How far the columns' means are apart. Noise changes single ones, so twenty at a time are
// averaged.
double spread(const std::vector<double> &means)
{
    std::vector<double> smooth;
    constexpr std::size_t window = 20;
    // The groups don't overlap, and a rest of fewer than 20 means is left out: 2410 means give 120
    // groups, and the last 10 don't count. At least 20 means are needed, since minmax() takes no
    // empty range.
    for (std::size_t i = 0; i + window <= means.size(); i += window)
        smooth.push_back(std::accumulate(&means[i], &means[i + window], 0.0) / window);
    const auto [least, most] = std::ranges::minmax(smooth);
    return most - least;
}

TEST_F(CalibratedScan, is_even_and_neutral)
{
    constexpr std::uint8_t grey = 160;
    board.scanner().lay_on_glass(grey_page(grey));
    for (scan_cmode cmode : {SCAN_CMODE_MONO, SCAN_CMODE_COLOR}) {
        ASSERT_TRUE(scan(cmode));
        const std::vector<double> means = columns();
        // In colour, the means of all three channels go into one spread, so a colour cast fails
        // here just as a dark column does. The next check ties the level to the page's grey, by
        // one column of the first channel.
        EXPECT_LT(spread(means), 3) << cmode;
        EXPECT_NEAR(means[100], grey, 4) << cmode;
    }
    // The counter-check: with this flag, the same page must come out uneven. Otherwise the limits
    // above would prove nothing about the correction.
    scan_set_debug_flags(SCAN_CONFIG_NOPC);
    ASSERT_TRUE(scan(SCAN_CMODE_COLOR));
    EXPECT_GT(spread(columns()), 10) << "the sensor has its faults";
    scan_set_debug_flags(SCAN_CONFIG_NOXMARGINS);
    EXPECT_TRUE(scan(SCAN_CMODE_COLOR)) << "with the dummy pixels beside the line";
}

// Grey scans have one value, which must light all LEDs.
TEST_F(CalibratedScan, stays_bright_with_the_light_of_a_quality_file)
{
    for (scan_cmode cmode : {SCAN_CMODE_MONO, SCAN_CMODE_COLOR}) {
        const std::string name = cmode == SCAN_CMODE_MONO ? "Mono" : "Color";
        // The name is made from the mode, so that the entry is for the scan that follows.
        ASSERT_EQ(siqdata_add_siqfile("name = \"" + name +
                                      " Scan Host\" cal_led_pwm = 80 cal_led_exp = 50"),
                  SCANERR_NONE);
        ASSERT_TRUE(scan(cmode));
        // The darkest single column of any channel counts here, without smoothing.
        EXPECT_GT(std::ranges::min(columns()), 100) << name;
    }
}

// A broken sensor costs the scan, and not the scanner.
TEST_F(CalibratedScan, fails_without_light)
{
    board.scanner().set_lamp_broken(true);
    EXPECT_FALSE(scan(SCAN_CMODE_COLOR));
    board.scanner().set_lamp_broken(false);
    wait_for_scanner();
    EXPECT_TRUE(scan(SCAN_CMODE_COLOR));
}

TEST_F(CalibratedScan, can_be_cancelled_at_any_moment)
{
    // Comes before the measurement of free memory, so that what a first scan leaves allocated for
    // good isn't taken for a leak at the end.
    ASSERT_TRUE(scan(SCAN_CMODE_COLOR));
    const std::uint32_t free_before = mem_get_free_size();
    // Default-seeded, so each run cancels after the same delays, from 0 to 2999 ms. The first
    // value is 48271, which gives 271 ms.
    std::minstd_rand random;
    for (int i = 0; i < 40; ++i) {
        // The loop below ends on this flag, so one left over from the last round would end it at
        // once.
        client->was_cancelled = false;
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
        scanvar *settings = scanplat_new_color_scan_scanvar();
        scanvar_set_area(*settings, {0, 0, 850, 300});
        client->start(settings);
        board.run_for(std::chrono::milliseconds{random() % 3000});
        sjm_cancel_job(resource_scanner, test_scan_client::id);
        while (!client->returned && !client->was_cancelled)
            ASSERT_NE(client->step(60 * TX_TICKS_PER_SECOND), 0u);
        // Then the client still holds the grant, which must go back before the next round can ask
        // for the scanner.
        if (client->returned) {  // the scan ended first
            client->finish();
            client->return_grant();
            client->returned = nullptr;
        }
        scanvar_delete(settings);
        client->pages.clear();
        wait_for_scanner();
    }
    // After forty rounds, a whole scan must still be even, and free memory must be back at exactly
    // its earlier size.
    ASSERT_TRUE(scan(SCAN_CMODE_COLOR));
    EXPECT_LT(spread(columns()), 3);
    EXPECT_EQ(mem_get_free_size(), free_before);
}

// A scan that captures the calibration ends with it, without a page.
TEST_F(CalibratedScan, sends_the_records_of_its_calibration)
{
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    scanvar_set_capture_cal(*settings, true);
    client->pages.emplace_back();  // raw rows come, too
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    client->start(settings);
    int records = 0;
    while (!client->returned && !client->was_cancelled) {
        const std::uint32_t type = client->step(60 * TX_TICKS_PER_SECOND);
        ASSERT_NE(type, 0u);
        if (type == MSG_SCAN_DATABLOB)
            ++records;
    }
    // The loop ends on a cancel, too, so this tells the proper end from it.
    EXPECT_FALSE(client->was_cancelled);
    EXPECT_GT(records, 10);
    client->finish();
    client->return_grant();
    scanvar_delete(settings);
}
