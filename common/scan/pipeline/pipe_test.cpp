// pipe_test.cpp: whole scans through the pipeline, with the mechanism standing still under a made
// picture.
#include "common/scan/pipeline/pipe.h"

#include <random>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/pipeline/chipgap.h"
#include "common/scan/pipeline/piehp.h"
#include "common/scan/sensor/scan_lines_fixture.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "testing/mutations.h"
#include "testing/test_ram.h"

namespace {

// Rows of 1200 dpi need more than a test's board usually has.
const test_with_product_ram ram;

class pipeline_test : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        // The mechanism stands still under the picture, so there is no white to calibrate with.
        scan_set_debug_flag(SCAN_CONFIG_NOCAL, true);
        board.scan().connect(glass);
        wait_for_scanner();
    }

    // Returns false when the scan ended with an error.
    bool scan(scanvar *settings)
    {
        const bool is_done = client->scan(settings);
        wait_for_scanner();
        return is_done;
    }

    test_glass glass;
};

struct page_case {
    const char *name;
    bool is_color;
    void (*change)(scanvar &sv);
    // What comes, but for some padding. The area is 4.24 by 1 inch at 300 dpi, unless it is
    // changed.
    std::uint32_t pixels, rows, bits_per_pixel;
};

class ScannedPage : public pipeline_test, public testing::WithParamInterface<page_case> {};

}  // namespace

INSTANTIATE_TEST_SUITE_P(
    Kinds, ScannedPage,
    testing::Values(
        page_case{"grey", false, [](scanvar &) {}, 1280, 300, 8},
        page_case{"colour", true, [](scanvar &) {}, 1280, 300, 24},
        page_case{"raw_colour", true, [](scanvar &sv) { scanvar_set_use_pie(sv, false); }, 1280,
                  300, 16},
        page_case{"150_dpi", false, [](scanvar &sv) { scanvar_set_dpi(sv, 150); }, 640, 150, 8},
        page_case{"200_dpi", true, [](scanvar &sv) { scanvar_set_dpi(sv, 200); }, 853, 200, 24},
        page_case{"enlarged", false, [](scanvar &sv) { scanvar_set_xyscale(sv, {{4, 1}, {4, 1}}); },
                  5120, 1200, 8},
        page_case{"stretched", true,
                  [](scanvar &sv) {
                      scanvar_set_dpi(sv, 1200);
                      scanvar_set_xyscale(sv, {{7, 12}, {3, 1}});
                      scanvar_set_area(sv, {0, 0, 850, 20});
                  },
                  5954, 720, 24},
        page_case{"five_times", false,
                  [](scanvar &sv) { scanvar_set_xyscale(sv, {{3, 1}, {5, 1}}); }, 3840, 1500, 8},
        page_case{"smoothed", false, [](scanvar &sv) { sv.sw_filter = SCANVAR_FILTER_AFTER_PIE; },
                  1280, 300, 8},
        page_case{"halftone", false,
                  [](scanvar &sv) {
                      scanvar_set_use_hp(sv, true);
                      sv.hp_bpp = 1;
                  },
                  1280, 300, 1},
        page_case{"smoothed_halftone", false,
                  [](scanvar &sv) {
                      scanvar_set_use_hp(sv, true);
                      sv.hp_bpp = 4;
                      sv.sw_filter = SCANVAR_FILTER_AFTER_PIE;
                  },
                  1280, 300, 4},
        page_case{"filled_gaps", true,
                  [](scanvar &sv) {
                      scanvar_set_dpi(sv, 600);
                      scands_set("chipgap", 1);
                  },
                  2560, 600, 24}),
    [](const auto &info) { return info.param.name; });

TEST_P(ScannedPage, is_whole)
{
    const auto [name, is_color, change, pixels, rows, bits_per_pixel] = GetParam();
    scanvar *settings =
        is_color ? scanplat_new_smjob_color_scan_scanvar() : scanplat_new_smjob_mono_scan_scanvar();
    scanvar_set_area(*settings, {0, 0, 424, 100});  // in hundredths of an inch
    change(*settings);
    ASSERT_TRUE(scan(settings));
    ASSERT_EQ(client->pages.size(), 1u);
    const scanned_page &page = client->pages.front();
    EXPECT_TRUE(page.has_ended && page.has_last_rows);
    EXPECT_NEAR(page.size.pixels, pixels, 16);
    // PIE works on whole strips, so some rows may follow those that were asked for.
    EXPECT_GE(page.size.rows, rows);
    EXPECT_LE(page.size.rows, rows + rows / 10 + 16);
    EXPECT_EQ(page.size.bits_per_pixel, bits_per_pixel);
    const std::uint32_t planes = settings->use_pie || settings->use_hp || !is_color ? 1 : 3;
    EXPECT_EQ(page.pixels.size(), planes * page.size.rows * page.size.bytes_per_row());
    scanvar_delete(settings);
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

// The rows wait for memory, and none is lost.
TEST_F(pipeline_test, waits_for_a_slow_client)
{
    scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
    scanvar_set_area(*settings, {0, 0, 850, 1100});
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    client->start(settings);
    while (!client->returned) {
        ASSERT_NE(client->step(60 * TX_TICKS_PER_SECOND), 0u);
        tx_thread_sleep(3);
    }
    ASSERT_EQ(client->pages.size(), 1u);
    const scanned_page &page = client->pages.front();
    EXPECT_EQ(page.pixels.size(), page.size.rows * page.size.bytes_per_row());
    client->finish();
    client->return_grant();
    scanvar_delete(settings);
}

// --- any settings

namespace {

class AnySettings : public pipeline_test {
protected:
    // A random number. Both bounds are possible.
    std::int32_t any(std::int32_t least, std::int32_t most)
    {
        return least + static_cast<std::int32_t>(random_()) % (most - least + 1);
    }

    // Changes settings of one kind, to values that needn't fit.
    void change(scanvar &sv)
    {
        switch (any(0, 12)) {
        case 0:
            scanvar_set_dpi(sv, static_cast<std::uint32_t>(any(75, 1200)));
            break;
        case 1:
            scanvar_set_dpi(sv, 75u << any(0, 4));
            break;
        case 2:
            scanvar_set_xyscale(sv, {{any(1, 16), any(1, 16)}, {any(1, 16), any(1, 16)}});
            break;
        case 3:
            scanvar_set_area(sv, {any(0, 870), any(0, 1200), any(1, 900), any(1, 60)});
            break;
        case 4:
            scanvar_set_bpp(sv, any(1, 4) * 8);
            break;
        case 5:
            scanvar_set_use_pie(sv, any(0, 3) != 0);
            break;
        case 6:
            scanvar_set_use_hp(sv, true);
            sv.hp_bpp = 1u << any(0, 3);
            sv.hp_horiz_rep = any(0, 1);
            break;
        case 7:
            sv.sw_filter = static_cast<std::uint32_t>(any(0, 2));
            break;
        case 8:
            scanvar_set_pic_bpp(sv, any(1, 2) * 8);
            break;
        case 9:
            sv.pie_row_align_bytes = any(0, 130);
            sv.pie_min_pixels = any(0, 6000);
            break;
        case 10:
            sv.pie_min_rows_per_buffer = any(0, 100);
            break;
        case 11:
            scands_set("chipgap", any(0, 1));
            break;
        case 12:
            sv.mf_enable = any(0, 1);
            sv.cis_colorshift_enable = any(0, 1);
            scanvar_set_pieout(sv, static_cast<scan_pieout>(any(0, 6)));
            break;
        }
    }

    std::minstd_rand random_{mutation_seed()};
};

}  // namespace

TEST_F(AnySettings, give_a_whole_page_or_an_error)
{
    const unsigned scans = mutation_rounds(150);
    const char *log = std::getenv("LOG");  // such as LOG=1: prints the settings of each scan
    scanlog_set_level(log ? atoi(log) : 0);
    unsigned pages = 0;
    for (unsigned i = 0; i < scans; ++i) {
        scanvar *settings = i % 2 ? scanplat_new_smjob_color_scan_scanvar()
                                  : scanplat_new_smjob_mono_scan_scanvar();
        ASSERT_TRUE(settings);
        scanvar_set_area(*settings, {0, 0, 850, 20});
        for (int changes = any(0, 5); changes > 0; --changes)
            change(*settings);
        if (log)
            std::fprintf(stderr,
                         "%u: dpi %u c%d scale %d/%d %d/%d mode %d pie %d hp %d bpp %d mf %d cs %d "
                         "out %d filter %u\n",
                         i, settings->dpi, settings->cmode, settings->pie_scale.x.numer,
                         settings->pie_scale.x.denom, settings->pie_scale.y.numer,
                         settings->pie_scale.y.denom, settings->xy_scaler_mode, settings->use_pie,
                         settings->use_hp, settings->pic_bpp, settings->mf_enable,
                         settings->cis_colorshift_enable, settings->pieout, settings->sw_filter);
        if (scan(settings)) {
            ++pages;
            ASSERT_EQ(client->pages.size(), 1u) << i;
            const scanned_page &page = client->pages.front();
            const bool is_planar =
                settings->cmode == SCAN_CMODE_COLOR && !settings->use_pie && !settings->use_hp;
            ASSERT_EQ(page.pixels.size(),
                      (is_planar ? 3 : 1) * page.size.rows * page.size.bytes_per_row())
                << i;
            ASSERT_TRUE(page.has_ended) << i;
        }
        scanvar_delete(settings);
        ASSERT_EQ(scanmem_limiter()->current, 0u) << i;
    }
    EXPECT_GT(pages, scans / 3);
}

TEST_F(AnySettings, can_be_cancelled_at_any_moment)
{
    const unsigned scans = mutation_rounds(60);
    const std::uint32_t free_before = mem_get_free_size();
    for (unsigned i = 0; i < scans; ++i) {
        scanvar *settings = i % 2 ? scanplat_new_smjob_color_scan_scanvar()
                                  : scanplat_new_smjob_mono_scan_scanvar();
        ASSERT_TRUE(settings);
        scanvar_set_area(*settings, {0, 0, 850, 100});
        if (i % 3 == 0)
            settings->sw_filter = SCANVAR_FILTER_AFTER_PIE;
        client->was_cancelled = false;
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
        client->start(settings);
        for (int steps = any(0, 60); steps > 0; --steps)
            client->step(1);
        sjm_cancel_job(resource_scanner, test_scan_client::id);
        while (!client->was_cancelled)
            ASSERT_NE(client->step(60 * TX_TICKS_PER_SECOND), 0u) << i;
        wait_for_scanner();
        scanvar_delete(settings);
        client->pages.clear();
        ASSERT_EQ(scanmem_limiter()->current, 0u) << i;
    }
    EXPECT_EQ(mem_get_free_size(), free_before);
    scanvar *settings = scanplat_new_smjob_color_scan_scanvar();
    EXPECT_TRUE(scan(settings));
    scanvar_delete(settings);
}

// --- the arithmetic of the stages

TEST(ChipGaps, are_filled_with_the_mean_of_their_neighbours)
{
    constexpr std::uint32_t width = 5100;
    constexpr std::uint32_t step = 10;  // from each pixel to the next
    std::vector<std::uint16_t> row(width), filled(width);
    for (std::uint32_t i = 0; i < width; ++i)
        row[i] = static_cast<std::uint16_t>(i * step);
    chipgap_precalculate_segment_positions(0, width - 1, 16);
    chipgap_interpolate_row_16(reinterpret_cast<std::uint8_t *>(row.data()),
                               reinterpret_cast<std::uint8_t *>(filled.data()), 2 * width);
    std::uint32_t first_gap, chip;
    chipgap_get_params(first_gap, chip);
    const auto expected = [&](std::uint32_t i) {
        const std::uint32_t gaps = i < first_gap ? 0 : (i - first_gap) / (chip + 1) + 1;
        const bool is_gap = i >= first_gap && (i - first_gap) % (chip + 1) == 0;
        return (i - gaps) * step + (is_gap ? step / 2 : 0);
    };
    for (std::uint32_t i = 0; i < width; ++i)
        ASSERT_EQ(filled[i], expected(i)) << i;
}

// A unit is 32 bytes: 256 pixels with 1 bit, 128 with 2, or 64 with 4.
TEST(HalftoneRow, fills_whole_units_of_the_dma)
{
    const auto widths = [](std::int32_t ppr, std::uint32_t bpp, bool doubling) {
        const piehp_row row = piehp_calc_row(ppr, bpp, doubling);
        return std::array{row.pixels_in, row.pixels_out, row.bytes_in, row.bytes_out};
    };
    EXPECT_EQ(widths(2480, 1, false), (std::array{2560, 2560, 2560, 320}));
    EXPECT_EQ(widths(2480, 2, false), (std::array{2560, 2560, 2560, 640}));
    EXPECT_EQ(widths(2480, 4, false), (std::array{2496, 2496, 2496, 1248}));
    EXPECT_EQ(widths(1240, 1, true), (std::array{1280, 2560, 1280, 320}));
}
