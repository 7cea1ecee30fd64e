// feeder_test.cpp: sheets from the document feeder, through the stages behind PIE.
#include "common/base/memory/mlimiter.h"
#include "common/scan/manager/scan_counts.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"
#include "machine/core/core.h"
#include "machine/scanner/scan_mechanism.h"

namespace {

struct stages_case {
    const char *name;
    scanvar *(*make)();
    std::uint32_t dpi;
    // Called after the other settings are made, so it has the last word.
    void (*change)(scanvar &sv);
    std::uint32_t bits_per_pixel;
};

constexpr unsigned sheet_inches = 4;

// A light sheet of that length, with a black bar an inch below its top.
std::shared_ptr<const machine::picture> short_sheet()
{
    // Ten pixels to the inch make the sheet 8.5 by 4 inches. The bar starts at row 10 and is two
    // rows, or 0.2 inch, high.
    constexpr unsigned inch = 10, width = 85, height = sheet_inches * inch;
    std::vector<std::uint8_t> pixels(width * height, 200);
    std::fill_n(pixels.begin() + inch * width, 2 * width, 0);
    auto sheet = std::make_shared<machine::picture>(width, height, 1, std::move(pixels));
    sheet->set_resolution(inch);
    return sheet;
}

class feeder_scan : public scan_test {
protected:
    // The constructor runs before googletest calls SetUp, so the flag is already set there.
    feeder_scan() { has_mechanism = true; }

    // Waits for the scanner before it fills the tray. As with the cover in the tests below,
    // touch_levers comes after the change.
    void load(std::size_t sheets)
    {
        wait_for_scanner();
        board.scanner().document_feeder().load({sheets, short_sheet()});
        board.scanner().touch_levers();
    }

    static scanvar *new_grey_settings()
    {
        scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
        scanvar_set_document_source(*settings, SCAN_DOC_ADF);
        return settings;
    }

    // Returns while the scan is still running, so that a test can interfere with it. The settings
    // go out only after the scanner has been granted, and stay the caller's to delete.
    void begin_scan(scanvar *settings)
    {
        client->ask_for_scanner();
        EXPECT_TRUE(client->wait_for(MSG_ACKRECIPE));
        client->start(settings);
    }

    // Each is cut at its own top: the bar lies an inch below.
    void expect_sheets_cut_at_their_tops(std::size_t sheets)
    {
        // A failed ASSERT leaves only this helper, not the test that called it.
        scanvar *settings = new_grey_settings();
        ASSERT_TRUE(client->scan(settings));
        ASSERT_EQ(client->pages.size(), sheets);
        for (const scanned_page &page : client->pages) {
            constexpr int light = 0x80;  // every grey from the middle on
            std::uint32_t row = 0;
            // Tests the top bit in the middle column: the sheet's 200 has it, the bar's 0 doesn't.
            // The count of light rows is thus the distance from the page's top to the bar, one
            // inch or about `dpi` rows.
            while (row < page.size.rows && page.row(row)[page.size.pixels / 2] & light)
                ++row;
            EXPECT_NEAR(row, settings->dpi, 25);
        }
        scanvar_delete(settings);
    }
};

}  // namespace

class FeederStages : public feeder_scan, public testing::WithParamInterface<stages_case> {};

INSTANTIATE_TEST_SUITE_P(
    Scans, FeederStages,
    testing::Values(stages_case{"smoothed", scanplat_new_smjob_mono_scan_scanvar, 300,
                                [](scanvar &sv) { sv.sw_filter = SCAN_FILTER_AFTER_PIE; }, 8},
                    stages_case{"halftone", scanplat_new_smjob_mono_scan_scanvar, 300,
                                [](scanvar &sv) {
                                    // Halftoning to one bit is why this case expects 1 bit per
                                    // pixel, though it starts from the same grey settings as the
                                    // first.
                                    scanvar_set_use_hp(sv, true);
                                    sv.hp_bpp = 1;
                                },
                                1},
                    stages_case{
                        "enlarged_colour_with_pauses", scanplat_new_smjob_color_scan_scanvar, 1200,
                        [](scanvar &) { scan_set_debug_flag(SCAN_CONFIG_PRTEST, true); }, 24}),
    [](const auto &info) { return info.param.name; });

TEST_P(FeederStages, give_every_sheet)
{
    load(2);
    const auto [name, make, dpi, change, bits_per_pixel] = GetParam();
    scanvar *settings = make();
    scanvar_set_dpi(*settings, dpi);
    scanvar_set_area(*settings, {100, 0, 200, 1100});
    scanvar_set_document_source(*settings, SCAN_DOC_ADF);
    change(*settings);
    ASSERT_TRUE(client->scan(settings));
    ASSERT_EQ(client->pages.size(), 2u);
    for (const scanned_page &page : client->pages) {
        EXPECT_TRUE(page.has_ended && page.has_last_rows);
        EXPECT_EQ(page.size.bits_per_pixel, bits_per_pixel);
        // An edge is known to a buffer's height.
        EXPECT_NEAR(page.pixels.size() / page.size.bytes_per_row(), sheet_inches * dpi, dpi / 7);
    }
    scanvar_delete(settings);
    // Memory is counted only once the scanner is done, as stages may hold buffers until then.
    // Anything above 0 is a leak.
    wait_for_scanner();
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}

TEST_F(feeder_scan, is_cancelled_by_an_open_cover_and_counts_what_came_before)
{
    load(2);
    scanvar *settings = new_grey_settings();
    begin_scan(settings);
    // The cover must open after the first page has ended and before the job has, so that just one
    // of the two sheets counts.
    ASSERT_TRUE(client->wait_for(MSG_SCAN_PAGEEND));
    board.scanner().document_feeder().set_cover_open(true);
    board.scanner().touch_levers();
    // A step that returns 0 fails the test, so a scan that hangs can't keep this loop going.
    while (!client->was_cancelled)
        ASSERT_NE(client->step(10 * TX_TICKS_PER_SECOND), 0u);
    wait_for_scanner();
    EXPECT_EQ(Scanman_get_fp_scan_counts().feeder, 1u);
    scanvar_delete(settings);
}

struct shortage_case {
    const char *name;
    bool in_page;                 // memory runs out in the first page, else before the scan
    // Not read when in_page is true, which is why that case gives 0.
    std::uint32_t free_at_start;  // in bytes
    // Running short before the scan must leave all three sheets; in the first page, the sheet
    // already drawn in is gone and two remain.
    int sheets_left;              // of three
};

class FeederInShortMemory : public feeder_scan,
                            public testing::WithParamInterface<shortage_case> {};

INSTANTIATE_TEST_SUITE_P(
    Moments, FeederInShortMemory,
    testing::Values(
        shortage_case{
            .name = "at_the_start", .in_page = false, .free_at_start = 10 * MiB, .sheets_left = 3},
        // The cutter holds more rows than there are buffers for.
        shortage_case{
            .name = "of_buffers", .in_page = false, .free_at_start = 15 * MiB, .sheets_left = 3},
        shortage_case{
            .name = "in_the_first_page", .in_page = true, .free_at_start = 0, .sheets_left = 2}),
    [](const auto &info) { return info.param.name; });

TEST_P(FeederInShortMemory, leaves_the_documents_in_the_tray)
{
    load(3);
    std::vector<void *> others;
    // Takes blocks of 64 KiB until no more than `bytes` are free. It also stops when a block can't
    // be had, since free memory in smaller pieces still counts as free.
    const auto leave_free = [&](std::uint32_t bytes) {
        while (mem_get_free_size() > bytes) {
            void *other = mem_malloc(64 * KiB);
            if (!other)
                return;
            others.push_back(other);
        }
    };
    scanvar *settings = scanplat_new_smjob_color_scan_scanvar();
    scanvar_set_dpi(*settings, 600);
    scanvar_set_document_source(*settings, SCAN_DOC_ADF);
    // The settings are allocated above, before memory gets scarce, so the shortage meets the scan
    // and not its preparation.
    if (!GetParam().in_page)
        leave_free(GetParam().free_at_start);
    begin_scan(settings);
    if (GetParam().in_page) {
        ASSERT_TRUE(client->wait_for(MSG_SCAN_PLANEDATA));
    }
    // Buffers that the client frees would end the shortage, so in the page case memory is taken
    // again before every step.
    while (!client->was_cancelled) {
        if (GetParam().in_page)
            leave_free(64 * KiB);  // also of what the client gives back
        ASSERT_NE(client->step(200 * TX_TICKS_PER_SECOND), 0u) << "nobody should wait for ever";
    }
    EXPECT_EQ(scanman_get_failure(), SCANERR_OUT_OF_MEMORY);
    wait_for_scanner();
    const machine::feeder &feeder = board.scanner().document_feeder();
    EXPECT_EQ(feeder.sheets_in_tray(), GetParam().sheets_left);
    // No sheet may be stuck in the paper path, whichever moment the shortage came.
    EXPECT_EQ(feeder.sheets_inside(), 0);
    scanvar_delete(settings);
    // The blocks must go back first, because the scan below needs the memory. It shows that the
    // sheets left can still be scanned properly after the failure.
    for (void *other : others)
        mem_free(other);
    expect_sheets_cut_at_their_tops(feeder.sheets_in_tray());
}

TEST_F(feeder_scan, finds_the_top_of_each_sheet_when_it_pauses_between_them)
{
    load(4);
    // On a sheet of 4 inches, 100 rows are less than its length at any resolution above 25 dpi.
    constexpr std::int32_t less_than_a_sheet = 100;
    scands_set("pipecut_move_distance_rows", less_than_a_sheet);
    expect_sheets_cut_at_their_tops(4);
}

TEST_F(feeder_scan, ends_well_when_the_cover_is_opened_behind_the_last_sheet)
{
    load(1);
    scanvar *settings = new_grey_settings();
    begin_scan(settings);
    machine::feeder &feeder = board.scanner().document_feeder();
    // Steps of one tick notice the delivery soon, so the cover opens close behind the sheet, when
    // its page may still be on the way through the stages.
    while (feeder.sheets_delivered() == 0)
        client->step(1);
    feeder.set_cover_open(true);
    board.scanner().touch_levers();
    // The job must end as usual with its one page: no sheet is left that the open cover could
    // stop.
    EXPECT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    ASSERT_EQ(client->pages.size(), 1u);
    EXPECT_TRUE(client->pages[0].has_ended);
    scanvar_delete(settings);
}

TEST_F(feeder_scan, finds_the_top_of_each_sheet_while_other_pages_are_computed)
{
    constexpr unsigned priority = 15;  // of the image generators
    tx_thread generator;
    // Spins for 70 ms, then sleeps for five ticks, over and over. In ThreadX a lower number is
    // more urgent, so threads with numbers above 15 get the processor only in the pauses.
    tx_thread_start(
        generator, "generator",
        [](std::uintptr_t) {
            for (;;) {
                machine::spin(70ms);
                tx_thread_sleep(5);
            }
        },
        priority);
    load(4);
    expect_sheets_cut_at_their_tops(4);
    // The thread never returns by itself and its control block is a local variable, so it must be
    // stopped before the test returns.
    tx_thread_terminate(generator);
}
