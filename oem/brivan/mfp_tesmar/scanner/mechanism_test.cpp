// mechanism_test.cpp: the carriage, and what is scanned on its way.
#include "common/scan/support/scan_hw_error.h"
#include "oem/brivan/mfp_tesmar/scanner/mechanism_fixture.h"

namespace {

// Lines from home. A line is noted when it has ended, so at 300 dpi the first one of a page on the
// glass is two lines of 600 dpi behind the place where the page begins.
constexpr double glass = 805, first_line_on_glass = glass + 2;

// Starts the scanner with the mechanism that moves nothing, so the carriage stays where a test
// puts it.
class NullMechanism : public scan_task_test {
protected:
    void SetUp() override { start(mechanism::null); }
};

TEST_F(NullMechanism, scans_the_same_line_again_and_again)
{
    constexpr double line = 650;
    board.scanner().put_carriage(line);
    scan({.rows_before_pause = 300});
    EXPECT_EQ(result, SCANERR_NONE);
    // With no motor moving, each row shows the line under the carriage, so the list is 650
    // repeated once per row.
    EXPECT_EQ(sensor.lines, std::vector<double>(page{}.rows, line));
    scan({.rows = 20});
    // This scan is shorter than the one before, so the count is right only if sensor.lines holds
    // the latest scan alone.
    EXPECT_EQ(sensor.lines.size(), 20);
    scan_flatbed_margins margins;
    EXPECT_EQ(scanmech_get_fb_margins(300, SCAN_CMODE_MONO, margins), SCANERR_NOT_IMPLEMENTED);
}

TEST_F(NullMechanism, lets_the_gapper_stop_behind_a_sheet_only)
{
    adf_page_gapper gapper;
    adf_page_gapper_init(gapper, 0, 1000);
    // The distances add up: 600 is below the limit of 1000, 1200 is beyond it. The third call must
    // not report again, so the sum can't simply go on growing from 1200.
    EXPECT_FALSE(adf_page_gapper_update_distance(gapper, 600));
    EXPECT_TRUE(adf_page_gapper_update_distance(gapper, 600));
    EXPECT_FALSE(adf_page_gapper_update_distance(gapper, 600));
    // The gapper knows the resolution by the margin: 300 and 600 dpi.
    constexpr struct {
        std::int32_t margin;
        std::uint32_t rows;  // behind the sheet's end: with one more, the scan might pause
    } too_early[] = {{200, 1754}, {400, 3507}};
    for (const auto &[margin, rows] : too_early) {
        adf_paper_path path{.bof = 5000, .margins = {.bof = margin}};
        // Puts the counter at row 6754 for the first case and at row 8507 for the second.
        path.row_counter = path.bof + rows;
        adf_page_gapper_test_for_pause(gapper, path);
        EXPECT_TRUE(gapper.stop_at_next_page_gap);
        EXPECT_FALSE(gapper.resume_on_mech_ready);
    }
}

TEST_F(ScanMechanism, finds_home_from_anywhere)
{
    // Home itself, a place just beside it, and two farther away.
    for (const double line : {0.0, 3.0, 500.0, 8000.0}) {
        board.scanner().put_carriage(line);
        board.scanner().touch_levers();
        on_scan_task([] { EXPECT_EQ(smech_move_to_home(), SCANERR_NONE); });
        EXPECT_EQ(board.scanner().carriage_line(), 0);
    }
}

TEST_F(ScanMechanism, moves_by_hand_only_to_places_that_are_numbers)
{
    run("smech abspos 0x1000");
    // Keeps the place really reached, which may be up to a line off 0x1000. The refused command
    // below can then be checked for not moving the motor by a single step.
    const std::int32_t place = smot_step_get_position(smot_flatbed);
    EXPECT_NEAR(place, 0x1000, steps_per_line);
    EXPECT_THAT(run("smech abspos back"), testing::HasSubstr("Usage: smech [sensor|"));
    EXPECT_EQ(smot_step_get_position(smot_flatbed), place);
}

TEST_F(ScanMechanism, calibrates_on_the_white_strip)
{
    const page still{.rows = 100, .target = SCAN_TARGET_CAL, .moves = false};
    const page moving{.dpi = 600, .color = true, .rows = 50, .target = SCAN_TARGET_CAL};
    // The search for the mark leaves the carriage behind the strip.
    on_scan_task([] { smech_set_flag_state(smech_marks_not_found); });
    scan({.dpi = 600, .rows = 900, .target = SCAN_TARGET_SCAN_NOMOVE});
    // A row of 600 dpi is one line long and is noted at its end, hence 1 behind the start and not
    // 2 as at 300 dpi.
    EXPECT_NEAR(sensor.lines.front(), notch_scan_line + 1, 0.5);
    // prepare() brings the carriage to the strip only in this state; in any other it returns
    // without a move.
    on_scan_task([] { smech_set_flag_state(smech_marks_found); });
    constexpr double strip_begin = 560, strip_end = 730;
    // A calibration page doesn't end at home, so each pass starts from where the one before left
    // the carriage, and each kind also follows the other.
    for (const page &pass : {still, moving, still, moving}) {
        scan(pass);
        ASSERT_EQ(result, SCANERR_NONE);
        const auto [first, last] = std::ranges::minmax_element(sensor.lines);
        EXPECT_GT(*first, strip_begin);
        EXPECT_LT(*last, strip_end);
        // From now on prepare() no longer positions the carriage. A moving pass still finds the
        // strip, since run() plans its way from the strip's first line.
        on_scan_task([] { smech_set_flag_state(smech_analog_done); });
    }
    // Places are counted from home, so the passes over the strip must not shift the page that
    // follows.
    scan({});
    EXPECT_NEAR(sensor.lines.front(), first_line_on_glass, 0.5);
}

TEST_F(ScanMechanism, goes_on_standing_after_a_pause)
{
    // After the pause run() starts from lines_ended, also in a pass whose carriage stands.
    scan({.rows_before_pause = 300, .target = SCAN_TARGET_CAL, .moves = false});
    EXPECT_EQ(result, SCANERR_NONE);
}

// Only the later pages of a job lie where the layout says.
TEST_F(ScanMechanism, begins_the_first_page_at_the_corner_of_the_glass)
{
    smech_set_copy_layout(smech_two_in_one);
    scan({.launches_late = true});
    ASSERT_EQ(result, SCANERR_NONE);
    EXPECT_NEAR(sensor.lines.front(), first_line_on_glass, 0.5);
    scan({});
    constexpr double earlier = 30;  // smech_two_in_one at 300 dpi, see bed.cpp
    EXPECT_NEAR(sensor.lines.front(), first_line_on_glass - earlier, 0.5);
}

TEST_F(ScanMechanism, is_out_of_service_when_the_carriage_is_stuck)
{
    board.scanner().set_carriage_broken(true);
    // run() sees that the carriage doesn't leave home and sends a fault message;
    // take_fault_message() answers it with the error that ends the scan.
    scan({});
    EXPECT_EQ(result, SCANERR_HARDWARE) << "all rows would show the feeder's window";
    for (const double line : {0.0, 5000.0}) {
        board.scanner().put_carriage(line);
        board.scanner().touch_levers();
        // Clears the error of the round before, which would otherwise satisfy the last check.
        scan_set_hw_error(ScannerHWError_None);
        on_scan_task([] { EXPECT_EQ(smech_move_to_home(), SCANERR_HARDWARE); });
        EXPECT_EQ(scan_get_hw_error(), ScannerHWError_MotorMoveProblem);
    }
}

TEST_F(ScanMechanism, stays_usable_after_a_cancel_at_any_stage)
{
    const page wanted{.rows_before_pause = 300};
    const std::function<bool()> stages[] = {
        [] { return true; },
        [this] { return board.scanner().carriage_line() > 300; },
        [this] { return sensor.lines.size() > 100; },
        [this] { return sensor.lines.size() == 300 && !board.scanner().moves(); },
        [this] { return sensor.lines.size() == 600; },
    };
    for (const std::function<bool()> &stage : stages) {
        // Meant for the next scan only. The first stage is always true, so the second scan can
        // succeed only if the condition is dropped after the cancel.
        cancel_when = stage;
        scan(wanted);
        EXPECT_EQ(result, SCANERR_CANCELLED) << &stage - stages;
        // Has a pause of its own, and must not go on from the cancelled one: page_done() clears
        // is_paused and lines_ended.
        scan(wanted);
        EXPECT_EQ(result, SCANERR_NONE) << &stage - stages;
        EXPECT_EQ(sensor.lines.size(), wanted.rows) << &stage - stages;
        EXPECT_NEAR(sensor.lines.front(), first_line_on_glass, 0.5);
    }
}

// GoogleTest ties parameters to a fixture class, so a class of its own keeps these cases apart
// from those of other tests on Pages.
class GlassPages : public Pages {};

TEST_P(GlassPages, are_scanned_where_the_document_lies)
{
    const page &wanted = GetParam().wanted;
    scan(wanted);
    ASSERT_EQ(result, SCANERR_NONE);
    ASSERT_EQ(sensor.lines.size(), wanted.rows * (wanted.color ? 3 : 1));
    // The area is in hundredths of an inch: from_the_middle begins 500 * 600 / 100 = 3000 lines
    // into the glass, so its first row is noted at 805 + 3000 + 2 = 3807.
    EXPECT_NEAR(sensor.lines.front(), glass + wanted.area.y * lines_per_inch / 100 + wanted.pitch(),
                0.5);
    expect_even_rows();
    // page_done() sends the carriage home after a page, except while the mark is still to be
    // found.
    EXPECT_EQ(board.scanner().carriage_line(), 0);
}

// Rows grow with the resolution: 1200 at 600 dpi and 2400 at 1200 dpi both cover two inches. The
// names become part of the test names, so they must be unique and hold only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(
    Scanner, GlassPages,
    testing::Values(
        page_case{"grey_300", {}}, page_case{"color_300", {.color = true}},
        page_case{"grey_600", {.dpi = 600, .rows = 1200}},
        page_case{"color_600", {.dpi = 600, .color = true, .rows = 1200}},
        page_case{"grey_1200", {.dpi = 1200, .rows = 2400}},
        page_case{"from_the_middle", {.area = {.x = 0, .y = 500, .width = 800, .height = 200}}},
        page_case{"grey_300_paused", {.rows_before_pause = 300}},
        page_case{"grey_600_paused", {.dpi = 600, .rows = 1200, .rows_before_pause = 100}},
        page_case{"color_600_paused",
                  {.dpi = 600, .color = true, .rows = 1200, .rows_before_pause = 700}}),
    [](const auto &info) { return info.param.name; });

}  // namespace
