// feeder_test.cpp: the document feeder's levers, jams and pages.
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_schema.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder.h"
#include "oem/brivan/mfp_tesmar/scanner/mechanism_fixture.h"

namespace {

// Enough for a whole sheet: the rows begin 2.6 inch before it reaches the sensor.
constexpr unsigned rows_300_dpi = 4400, rows_600_dpi = 8800;
// At 300 dpi, about the row in which the sheet's end leaves the lever.
constexpr unsigned row_of_end = 3830;

// Starts the power manager, which then obeys requests to sleep.
void let_printer_sleep()
{
    plat_vars_init();
    pwr_mgr_start();
    SysInitSetStage4();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
}

TEST_F(ScanMechanism, tells_what_the_feeders_levers_feel)
{
    // The feeder is changed first, then touch_levers() passes that on to the pins. 500 ms cover
    // the filter and the settling, even the longer one of the cover. The lists must match exactly,
    // so an extra event fails as well as a missing one.
    const auto expect_events = [this](const std::vector<feeder_report> &expected) {
        board.scanner().touch_levers();
        board.run_for(500ms);
        EXPECT_EQ(events, expected);
        events.clear();
    };
    machine::feeder &feeder = board.scanner().document_feeder();
    // Drops what was reported during the setup.
    events.clear();

    feeder.load({white_page()});
    expect_events({{ADF_EVENT_PAPER_PRESENT, 1}});
    EXPECT_TRUE(adf_get_paper_present());
    feeder.set_cover_open(true);
    expect_events({{ADF_EVENT_COVER, 1}});
    EXPECT_EQ(adf_get_error_flags(), adf_error_cover_open);
    // With the cover open, the tray says nothing.
    feeder.load({});
    // No event, yet the sensor thread has noted the empty tray, which is why the next line gets
    // false.
    expect_events({});
    EXPECT_FALSE(adf_get_paper_present());
    feeder.set_cover_open(false);
    // Only the cover is reported: the tray's change was used up while it was open.
    expect_events({{ADF_EVENT_COVER, 0}});
    EXPECT_EQ(adf_get_error_flags(), 0);
}

TEST_F(ScanMechanism, finds_paper_that_came_while_the_printer_slept)
{
    let_printer_sleep();
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);

    board.scanner().document_feeder().load({white_page()});
    board.scanner().touch_levers();
    board.run_for(1s);
    // The sheet lies in the tray, but this getter gives the last report, which is still the one
    // from before the sleep.
    EXPECT_FALSE(adf_get_paper_present());
    // Full power makes the sensor code look at all levers again, without an edge.
    pwr_mgr_request_state(pwr_mgr_full_wake);
    board.run_for(1s);
    EXPECT_TRUE(adf_get_paper_present());
}

// The documents are taken out while the motor pauses, and the cover is closed before it goes on.
TEST_F(ScanMechanism, sees_no_jam_when_its_path_was_cleared_in_a_pause)
{
    machine::scan_mechanism &scanner = board.scanner();
    load_tray(1);
    events.clear();
    bool is_cleared = false;
    cancel_when = [&] {
        // This runs again and again until it returns true, hence the flag. Colour takes three
        // lines for each row, so 1000 lines are reached near row 333; the motor then stands still
        // for the first time at the pause after row 2000.
        if (!is_cleared && sensor.lines.size() >= 1000 && !scanner.moves()) {
            is_cleared = true;
            scanner.document_feeder().set_cover_open(true);
            scanner.document_feeder().clear_path();
            scanner.touch_levers();
            scanner.close_cover_soon();
        }
        // The scan is cancelled only after the closed cover has been reported, because that report
        // is where a jam would be found.
        return std::ranges::count(events, feeder_report{ADF_EVENT_COVER, 0}) != 0;
    };
    scan({.color = true, .source = SCAN_DOC_ADF, .rows = rows_300_dpi, .rows_before_pause = 2000});
    EXPECT_EQ(result, SCANERR_CANCELLED);
    EXPECT_EQ(std::ranges::count(events, feeder_report{ADF_EVENT_PAPER_JAM, 1}), 0);
    EXPECT_EQ(adf_get_error_flags(), 0);
}

TEST_F(ScanMechanism, leaves_a_jammed_sheet_to_the_user)
{
    load_tray(1);
    cancel_when = [&] {
        // By then the sheet is well inside: 1000 lines are about a third of an inch short of 1.5
        // inches, at 900 lines per inch in colour.
        if (sensor.lines.size() < 1000)
            return false;
        scanmech_force_failure(scanmech_paper_jam);
        return true;
    };
    scan({.color = true, .source = SCAN_DOC_ADF, .rows = rows_300_dpi});
    // The end of the scan must neither push the sheet out nor draw it back, and the jam stays set
    // until the user acts.
    EXPECT_EQ(board.scanner().document_feeder().sheets_inside(), 1);
    EXPECT_EQ(adf_get_error_flags(), adf_error_jam);
}

// The sheet that is being scanned comes out, unless it has only begun.
TEST_F(ScanMechanism, keeps_the_tray_when_memory_ends_the_scan)
{
    machine::feeder &feeder = board.scanner().document_feeder();
    // After 100 lines the first sheet has only begun and goes back, so all 4 are in the tray.
    // After 8000 of its 9900 lines it comes out, which leaves 3. After 20,000 lines two sheets are
    // through, at 19,800, and the third has just begun: it goes back, and 2 are left.
    constexpr struct {
        std::size_t lines;  // until the memory is short. Each sheet has 9900
        int delivered;
    } cases[] = {{100, 0}, {8000, 1}, {20'000, 2}};
    for (const auto &[lines, delivered] : cases) {
        constexpr int loaded = 4;
        load_tray(loaded);
        cancel_when = [&] {
            if (sensor.lines.size() < lines)
                return false;
            smech_keep_documents();
            return true;
        };
        // The count runs on from case to case, so only the difference belongs to this scan.
        const int before = feeder.sheets_delivered();
        // Up to 27,000 lines in colour, so that the last case gets to its 20,000 before the rows
        // run out.
        constexpr unsigned rows_to_third_sheet = 9000;
        scan({.color = true, .source = SCAN_DOC_ADF, .rows = rows_to_third_sheet});
        EXPECT_EQ(result, SCANERR_CANCELLED);
        EXPECT_EQ(feeder.sheets_inside(), 0) << lines;
        EXPECT_EQ(feeder.sheets_delivered() - before, delivered) << lines;
        EXPECT_EQ(feeder.sheets_in_tray(), loaded - delivered) << lines;
        EXPECT_EQ(adf_get_error_flags(), 0);
    }
}

// Left inside, it would begin the next scan.
TEST_F(ScanMechanism, finds_a_sheet_that_comes_back_from_the_exit)
{
    scanman.g_curr_state = SMSTATE_IDLE;
    machine::scan_mechanism &scanner = board.scanner();
    machine::feeder &feeder = scanner.document_feeder();
    feeder.load({white_page()});
    // The move has no end of its own: it goes on while the test waits below, until the soft stop.
    on_scan_task(
        [] { smot_step_move(smot_feeder, smot_grey_300, smot_endless_steps, smot_reverse); });
    // The lever rises with the sheet's front and falls behind its end. After both, the sheet is
    // past the lever but still inside, where no sensor feels it.
    ASSERT_TRUE(board.wait_until([&] { return feeder.lever_is_up(); }));
    ASSERT_TRUE(board.wait_until([&] { return !feeder.lever_is_up(); }));
    feeder.set_cover_open(true);
    on_scan_task([] { smech_soft_stop(smot_feeder); });
    scanner.touch_levers();
    board.run_for(1s);
    ASSERT_EQ(feeder.sheets_inside(), 1);
    // The lever is down, so closing the cover finds no jam at first and asks for the piece back.
    // That move brings the sheet to the lever, and only then is the jam reported. The 5 s leave
    // time for it.
    feeder.set_cover_open(false);
    scanner.touch_levers();
    board.run_for(5s);
    EXPECT_EQ(adf_get_error_flags(), adf_error_jam);
    EXPECT_EQ(scanmanobs_get_status().status, SCANMAN_ADF_PAPER_JAM);
}

// The user may lay them there as soon as the last sheet has come out.
TEST_F(ScanMechanism, leaves_the_next_documents_in_the_tray)
{
    machine::scan_mechanism &scanner = board.scanner();
    machine::feeder &feeder = scanner.document_feeder();
    load_tray(1);
    bool has_next = false;
    cancel_when = [&] {
        // The moment between the delivery of the only sheet and the end of the scan: the motor
        // stands, but the scan task is still at work.
        if (!has_next && feeder.sheets_delivered() == 1 && !scanner.moves()) {
            has_next = true;
            feeder.load({white_page()});
            scanner.touch_levers();
        }
        // Never cancels: the function serves only to act in the middle of the scan, which has to
        // end by itself.
        return false;
    };
    scan({.color = true, .source = SCAN_DOC_ADF, .rows = rows_300_dpi});
    EXPECT_EQ(result, SCANERR_NONE);
    EXPECT_TRUE(has_next);
    // The new sheet was neither picked as a second page nor cleared out at the end.
    EXPECT_EQ(feeder.sheets_in_tray(), 1);
}

// A sheet that was never picked lies in the tray.
TEST_F(ScanMechanism, forgets_a_jam_when_the_user_moves_the_documents)
{
    // Idle is published after a jam only in this state.
    scanman.g_curr_state = SMSTATE_IDLE;
    // The jam is made by hand, in both places that have to be cleared again: the observers' status
    // and the error mask.
    scanman_obs_set_status(SCANMAN_ADF_PAPER_JAM);
    adf_error_set(adf_error_jam, true);
    // With the cover closed and the path empty, paper in the tray is enough to end the jam.
    board.scanner().document_feeder().load({white_page()});
    board.scanner().touch_levers();
    board.run_for(1s);
    EXPECT_EQ(adf_get_error_flags(), 0);
    EXPECT_EQ(scanmanobs_get_status().status, SCANMAN_IDLE);
}

// The user takes the sheet out and closes the cover at once, or while the printer sleeps.
TEST_F(ScanMechanism, forgets_a_jam_when_the_sheet_has_gone)
{
    scanman.g_curr_state = SMSTATE_IDLE;
    machine::scan_mechanism &scanner = board.scanner();
    machine::feeder &feeder = scanner.document_feeder();
    // In the first round the open cover is reported, and closing it clears the jam. In the second
    // it is never opened, as far as the sensor thread knows, so the levers alone must end the jam.
    for (bool is_noticed : {true, false}) {
        feeder.load({white_page()});
        on_scan_task(
            [] { smot_step_move(smot_feeder, smot_grey_300, smot_endless_steps, smot_reverse); });
        ASSERT_TRUE(board.wait_until([&] { return feeder.lever_is_up(); }));
        // Stops while the sheet holds the lever up, as a stuck one would.
        on_scan_task([] { smech_soft_stop(smot_feeder); });
        smech_report_jam();
        if (is_noticed) {
            feeder.set_cover_open(true);
            scanner.touch_levers();
            board.run_for(1s);
        }
        feeder.clear_path();
        feeder.set_cover_open(false);
        scanner.touch_levers();
        board.run_for(5s);
        EXPECT_EQ(adf_get_error_flags(), 0) << is_noticed;
        EXPECT_EQ(scanmanobs_get_status().status, SCANMAN_IDLE) << is_noticed;
    }
}

TEST_F(ScanMechanism, wakes_the_printer_to_take_a_sheet_back)
{
    let_printer_sleep();
    scanman.g_curr_state = SMSTATE_IDLE;
    machine::scan_mechanism &scanner = board.scanner();
    // The cover has to be reported as open before the sleep. Otherwise closing it would be no
    // change after waking, and no sheet would be asked back.
    scanner.document_feeder().set_cover_open(true);
    scanner.touch_levers();
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
    board.run_for(1s);
    // Closed during the sleep, so no edge is seen; the change comes to light when the sensors get
    // power.
    scanner.document_feeder().set_cover_open(false);
    scanner.touch_levers();
    pwr_mgr_request_state(pwr_mgr_io_wake(1000));  // as for the network
    // The feeder's move needs more than the network's level of power, so any motion shows that the
    // request has woken the motors too.
    EXPECT_TRUE(board.wait_until([&] { return scanner.moves(); }, 5s));
}

// A suite of its own, so that the table below runs only with the feeder's tests.
class FeederPages : public Pages {};

TEST_P(FeederPages, pass_the_sensor_whole)
{
    load_tray(1);
    // Loading the tray has given events that don't belong to the page.
    events.clear();
    scan(GetParam().wanted);
    ASSERT_EQ(result, SCANERR_NONE);
    // One sheet, although a pause takes its end back over the lever.
    std::erase_if(events, [](const auto &each) { return each.first != ADF_EVENT_PAGE_POSITION; });
    EXPECT_THAT(events, testing::ElementsAre(testing::Pair(ADF_EVENT_PAGE_POSITION, 1),
                                             testing::Pair(ADF_EVENT_PAGE_POSITION, 0)));
    EXPECT_NEAR(last_event_at, 6150, 15);  // 0.82 inch before the end, and 60 ms late
    ASSERT_FALSE(sensor.lines.empty());
    // The rows begin before the sheet arrives, but the recorder notes only lines that show it, so
    // the first one is the sheet's top and the last one its end.
    EXPECT_NEAR(sensor.lines.front(), 0, 3);
    EXPECT_NEAR(sensor.lines.back(), 11 * lines_per_inch, 4);
    expect_even_rows();
    EXPECT_EQ(board.scanner().document_feeder().sheets_delivered(), 1);
    // Pages from the feeder must leave the carriage at its stop.
    EXPECT_EQ(board.scanner().carriage_line(), 0);
}

// In hundredths of an inch: 8 x 11 inches.
constexpr scan_rectangle whole_sheet = {.x = 0, .y = 0, .width = 800, .height = 1100};
// The pauses at rows 3850 and 3810 lie 20 rows to either side of the sheet's end passing the
// lever. In the first case the retrace can take the end back over it, in the second the end passes
// soon after the restart; both must give a single fall.
INSTANTIATE_TEST_SUITE_P(
    Scanner, FeederPages,
    testing::Values(
        page_case{
            "color_300",
            {.color = true, .area = whole_sheet, .source = SCAN_DOC_ADF, .rows = rows_300_dpi}},
        page_case{"grey_600",
                  {.dpi = 600, .area = whole_sheet, .source = SCAN_DOC_ADF, .rows = rows_600_dpi}},
        page_case{"grey_600_paused",
                  {.dpi = 600,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = rows_600_dpi,
                   .rows_before_pause = 4000}},
        page_case{"color_300_paused_at_its_end",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = rows_300_dpi,
                   .rows_before_pause = row_of_end + 20}},
        page_case{"color_300_paused_before_its_end",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = rows_300_dpi,
                   .rows_before_pause = row_of_end - 20}},
        page_case{"color_300_held",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = rows_300_dpi,
                   .lines_before_hold = 2000}},
        page_case{"color_300_paused",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = rows_300_dpi,
                   .rows_before_pause = 2000}}),
    [](const auto &info) { return info.param.name; });

}  // namespace
