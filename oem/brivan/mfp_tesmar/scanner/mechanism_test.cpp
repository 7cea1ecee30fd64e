// mechanism_test.cpp: runs pages without a pipeline, and looks where their lines come from.
#include <algorithm>
#include <functional>
#include <vector>

#include "common/base/debug/console_test.h"
#include "common/base/startup/stages.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/adf_page_gapper.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scandbg.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "common/system/router/router.h"
#include "machine/scanner/scan_mechanism.h"
#include "oem/brivan/mfp_tesmar/scanner/bed.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "testing/settings_store.h"

namespace {

constexpr double inch = 600;

// Notes where each line comes from, in lines of 600 dpi: from the carriage's stop, or from the top
// of the sheet in the feeder.
class line_recorder : public machine::scanner {
public:
    explicit line_recorder(machine::scan_mechanism &scanner) : scanner_{scanner} {}

    row look(machine::lamp colour) override
    {
        const row seen = scanner_.look(colour);
        const machine::feeder::view sheet = scanner_.document_feeder().at_line();
        const bool in_feeder = scanner_.carriage_line() < feeder_end;
        if (!in_feeder)
            lines.push_back(scanner_.carriage_line());
        else if (sheet.document != nullptr)
            lines.push_back(sheet.from_top * inch);
        return seen;
    }
    machine::analog_front_end &converter() override { return scanner_.converter(); }
    void on_line_sync(std::function<void(machine::scan_motor)> start) override
    {
        scanner_.on_line_sync(std::move(start));
    }

    std::vector<double> lines;

private:
    static constexpr double feeder_end = 100;
    machine::scan_mechanism &scanner_;
};

machine::feeder::sheet white_page()
{
    constexpr unsigned width = 85, height = 110;
    const auto sheet = std::make_shared<machine::picture>(
        width, height, 1, std::vector<std::uint8_t>(width * height, 255));
    sheet->set_resolution(10);
    return sheet;
}

struct page {
    std::uint32_t dpi = 300;
    bool color = false;
    scan_rectangle area = {.x = 0, .y = 0, .width = 800, .height = 200};
    scan_doc_src source = SCAN_DOC_FLATBED;
    unsigned rows = 600;
    unsigned rows_before_pause = 0;  // 0: no pause
    bool launches_late = false;      // there is no room for rows at first
    unsigned rows_before_hold = 0;   // the client asks for a pause between two sheets
    scan_target_type target = SCAN_TARGET_SCAN;
    bool moves = true;
};

class scan_task_test : public console_test {
protected:
    void start(bool with_null_mech)
    {
        console_test::SetUp();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        start_settings_store();
        router_init();
        board.scan().connect(sensor);
        scanplat_use_null_mech(with_null_mech);
        scantask_start([](const scan_msg_t &msg) {
            if (msg.msgType == SMSG_ADF_EVENT)
                events.emplace_back(msg.param1, msg.param2);
            return SCANERR_NONE;
        });
        SysInitDone(0);
    }

    // As the scan task does between two scans.
    void on_scan_task(std::function<void()> action)
    {
        static std::function<void()> next;
        static bool is_done;
        static const std::uint32_t request = scandbg_next_msgid();
        next = std::move(action);
        is_done = false;
        scandbg_register_user_debug(request, [](std::uint32_t, std::uint32_t, void *) {
            next();
            is_done = true;
            return SCANERR_NONE;
        });
        std::uint32_t id = 0;
        ASSERT_EQ(scantask_add_request({.msgType = SMSG_DEBUG, .param1 = request}, id), 0);
        ASSERT_TRUE(board.wait_until(
            [&] {
                if (cancel_when && cancel_when()) {
                    cancel_when = nullptr;
                    scantask_send_cancel();
                }
                return is_done;
            },
            300s));
    }

    void scan(const page &wanted)
    {
        sensor.lines.clear();
        on_scan_task([&] { run_page(wanted); });
    }

    void run_page(const page &wanted)
    {
        scanvar *sv =
            wanted.color ? scanplat_new_color_scan_scanvar() : scanplat_new_mono_scan_scanvar();
        scanvar_set_document_source(*sv, wanted.source);
        scanvar_set_dpi(*sv, wanted.dpi);
        scanvar_set_area(*sv, wanted.area);
        scanvar_push(sv);
        scanmech_enable_motor_motion(wanted.moves);
        result = scanmech_prepare(wanted.target);
        if (result == SCANERR_NONE)
            run_prepared_page(*sv, wanted);
        else
            scanmech_done(1);
        scanvar_pop();
        scanvar_delete(sv);
    }

    void run_prepared_page(const scanvar &sv, const page &wanted)
    {
        scanimg_open(sv.cmode, wanted.dpi, 1);
        scanimg_setup();
        scan_cmdq_setup();
        scanimg_run();
        result = run_lines(wanted);
        scanimg_stop();
        scanimg_close();
        const SCANERR end = scanmech_done(result != SCANERR_NONE);
        if (result == SCANERR_NONE)
            result = end;
    }

    SCANERR run_lines(const page &wanted)
    {
        constexpr std::uint8_t channels[] = {0};
        EXPECT_EQ(scan_cmdq_open(channels, wanted.rows), SCANERR_NONE);
        const unsigned rows =
            wanted.rows_before_pause != 0 ? wanted.rows_before_pause : wanted.rows;
        if (!wanted.launches_late)
            add_rows(rows);
        scan_cmdq_launch();
        if (wanted.launches_late) {
            scanman.page_count = 2;  // meanwhile the client hears of the page
            add_rows(rows);
        }
        const SCANERR scerr = follow_scan(wanted);
        const SCANERR end = scan_cmdq_wait_for_ready();
        scan_cmdq_close();
        return scerr != SCANERR_NONE ? scerr : end;
    }

    static void add_rows(unsigned rows)
    {
        constexpr unsigned buffer = 200;
        const scan_interrupt_guard guard;
        for (unsigned done = 0; done < rows; done += buffer)
            scan_cmdq_add_rows(0, std::min(buffer, rows - done));
    }

    // As the pipeline's message loop does.
    SCANERR follow_scan(const page &wanted)
    {
        constexpr int most_silence = 1000;
        adf_page_gapper gapper;
        adf_page_gapper_init(gapper, 0, UINT32_MAX);
        adf_paper_path path;
        for (int silence = 0; silence < most_silence; ++silence) {
            if (wanted.rows_before_hold != 0 && sensor.lines.size() > wanted.rows_before_hold) {
                if (!was_held)
                    adf_page_gapper_client_hold();
                was_held = true;
                adf_page_gapper_poll(gapper);
                adf_page_gapper_test_for_pause(gapper, path);
            }
            scan_msg_t msg;
            if (scos_mq_recv_timeout(scantask_get_msgq(), msg, 20'000) != SCANERR_NONE)
                continue;
            silence = 0;
            switch (msg.msgType) {
            case SMSG_CMDQ_DONE:
                return SCANERR_NONE;
            case SMSG_CANCEL:
                scan_cmdq_stop();
                return SCANERR_CANCELLED;
            case SMSG_MECH_FAULT:
                ++pauses;
                scanmech_fault_msg(msg);
                break;
            case SMSG_ADF_EVENT:
                events.emplace_back(msg.param1, msg.param2);
                last_event_at = sensor.lines.empty() ? 0 : sensor.lines.back();
                break;
            case SMSG_MECH_STATUS:
                scan_cmdq_mech_status_change(static_cast<std::int8_t>(msg.param1));
                if (msg.param1 == SCAN_MECH_READY && wanted.rows_before_pause != 0)
                    add_rows(wanted.rows - wanted.rows_before_pause);
                if (msg.param1 == SCAN_MECH_READY && gapper.resume_on_mech_ready) {
                    adf_page_gapper_client_release();
                    EXPECT_EQ(adf_page_gapper_resume(gapper, path), SCANERR_NONE);
                }
                break;
            default:
                break;
            }
        }
        return SCANERR_TIMEDOUT;
    }

    line_recorder sensor{board.scanner()};
    SCANERR result = SCANERR_NONE;
    std::function<bool()> cancel_when;
    bool was_held = false;
    int pauses = 0;
    double last_event_at = 0;
    static inline std::vector<std::pair<std::uint32_t, std::uint32_t>> events;
};

class NullMechanism : public scan_task_test {
protected:
    void SetUp() override { start(true); }
};

TEST_F(NullMechanism, scans_the_same_line_again_and_again)
{
    board.scanner().put_carriage(650);
    scan({.rows_before_pause = 300});
    EXPECT_EQ(result, SCANERR_NONE);
    EXPECT_EQ(sensor.lines, std::vector<double>(600, 650));
    scan({.rows = 20});
    EXPECT_EQ(sensor.lines.size(), 20);
    scan_flatbed_margins margins;
    EXPECT_EQ(scanmech_get_fb_margins(300, SCAN_CMODE_MONO, margins), SCANERR_NOT_IMPLEMENTED);
}

TEST_F(NullMechanism, lets_the_gapper_stop_behind_a_sheet_only)
{
    adf_page_gapper gapper;
    adf_page_gapper_init(gapper, 0, 1000);
    EXPECT_FALSE(adf_page_gapper_update_distance(gapper, 600));
    EXPECT_TRUE(adf_page_gapper_update_distance(gapper, 600));
    EXPECT_FALSE(adf_page_gapper_update_distance(gapper, 600));
    for (const std::int32_t margin : {200, 400}) {
        adf_paper_path path{.bof = 5000, .margins = {.bof = margin}};
        path.row_counter = path.bof + (margin == 200 ? 1754 : 3507);
        adf_page_gapper_test_for_pause(gapper, path);
        EXPECT_TRUE(gapper.stop_at_next_page_gap);
        EXPECT_FALSE(gapper.resume_on_mech_ready);
    }
}

class ScanMechanism : public scan_task_test {
protected:
    void SetUp() override
    {
        start(false);
        on_scan_task([] {
            smech_move_to_home();
            bed_set_mark(600, 1997);  // as the self-test finds it
            smech_set_flag_state(smech_analog_done);
        });
    }
};

TEST_F(ScanMechanism, finds_home_from_anywhere)
{
    for (const double line : {0.0, 3.0, 500.0, 8000.0}) {
        board.scanner().put_carriage(line);
        board.scanner().touch_levers();
        on_scan_task([] { EXPECT_EQ(smech_move_to_home(), SCANERR_NONE); });
        EXPECT_EQ(board.scanner().carriage_line(), 0);
    }
}

TEST_F(ScanMechanism, calibrates_on_the_white_strip)
{
    const page still{.rows = 100, .target = SCAN_TARGET_CAL, .moves = false};
    const page moving{.dpi = 600, .color = true, .rows = 50, .target = SCAN_TARGET_CAL};
    // The search for the mark leaves the carriage behind the strip.
    on_scan_task([] { smech_set_flag_state(smech_marks_not_found); });
    scan({.dpi = 600, .rows = 900, .target = SCAN_TARGET_SCAN_NOMOVE});
    EXPECT_NEAR(sensor.lines.front(), 131, 0.5);
    on_scan_task([] { smech_set_flag_state(smech_marks_found); });
    for (const page &pass : {still, moving, still, moving}) {
        scan(pass);
        ASSERT_EQ(result, SCANERR_NONE);
        const auto [first, last] = std::ranges::minmax_element(sensor.lines);
        EXPECT_GT(*first, 560);
        EXPECT_LT(*last, 730);
        on_scan_task([] { smech_set_flag_state(smech_analog_done); });
    }
    scan({});
    EXPECT_NEAR(sensor.lines.front(), 807, 0.5);
}

TEST_F(ScanMechanism, goes_on_standing_after_a_pause)
{
    scan({.rows_before_pause = 300, .target = SCAN_TARGET_CAL, .moves = false});
    EXPECT_EQ(result, SCANERR_NONE);
}

// Only the later pages of a job lie where the layout says.
TEST_F(ScanMechanism, begins_the_first_page_at_the_corner_of_the_glass)
{
    smech_set_copy_layout(smech_two_in_one);
    scan({.launches_late = true});
    ASSERT_EQ(result, SCANERR_NONE);
    EXPECT_NEAR(sensor.lines.front(), 807, 0.5);
    scan({});
    EXPECT_NEAR(sensor.lines.front(), 777, 0.5);
}

TEST_F(ScanMechanism, is_out_of_service_when_the_carriage_is_stuck)
{
    board.scanner().set_carriage_broken(true);
    for (const double line : {0.0, 5000.0}) {
        board.scanner().put_carriage(line);
        board.scanner().touch_levers();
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
        cancel_when = stage;
        scan(wanted);
        EXPECT_EQ(result, SCANERR_CANCELLED) << &stage - stages;
        scan(wanted);
        EXPECT_EQ(result, SCANERR_NONE) << &stage - stages;
        EXPECT_EQ(sensor.lines.size(), wanted.rows) << &stage - stages;
        EXPECT_NEAR(sensor.lines.front(), 807, 0.5);
    }
}

TEST_F(ScanMechanism, tells_what_the_feeders_levers_feel)
{
    using event_list = std::vector<std::pair<std::uint32_t, std::uint32_t>>;
    const auto expect_events = [this](const event_list &expected) {
        board.scanner().touch_levers();
        board.run_for(500ms);
        EXPECT_EQ(events, expected);
        events.clear();
    };
    machine::feeder &feeder = board.scanner().document_feeder();
    events.clear();

    feeder.load({white_page()});
    expect_events({{ADF_EVENT_PAPER_PRESENT, 1}});
    EXPECT_TRUE(adf_get_paper_present());
    feeder.set_cover_open(true);
    expect_events({{ADF_EVENT_COVER, 1}});
    EXPECT_EQ(adf_get_error_flags(), adf_error_cover_open);
    // With the cover open, the tray says nothing.
    feeder.load({});
    expect_events({});
    EXPECT_FALSE(adf_get_paper_present());
    feeder.set_cover_open(false);
    expect_events({{ADF_EVENT_COVER, 0}});
    EXPECT_EQ(adf_get_error_flags(), 0);
}

TEST_F(ScanMechanism, finds_paper_that_came_while_the_printer_slept)
{
    plat_vars_init();
    pwr_mgr_start();
    SysInitSetStage4();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);

    board.scanner().document_feeder().load({white_page()});
    board.scanner().touch_levers();
    board.run_for(1s);
    EXPECT_FALSE(adf_get_paper_present());
    pwr_mgr_request_state(pwr_mgr_full_wake);
    board.run_for(1s);
    EXPECT_TRUE(adf_get_paper_present());
}

// The documents are taken out while the motor pauses, and the cover is closed before it goes on.
TEST_F(ScanMechanism, sees_no_jam_when_its_path_was_cleared_in_a_pause)
{
    machine::scan_mechanism &scanner = board.scanner();
    scanner.document_feeder().load({white_page()});
    scanner.touch_levers();
    board.run_for(100ms);
    events.clear();
    bool is_cleared = false;
    cancel_when = [&] {
        if (!is_cleared && sensor.lines.size() >= 1000 && !scanner.moves()) {
            is_cleared = true;
            scanner.document_feeder().set_cover_open(true);
            scanner.document_feeder().clear_path();
            scanner.touch_levers();
            scanner.close_cover_soon();
        }
        return std::ranges::count(events, std::pair{std::uint32_t{ADF_EVENT_COVER}, 0u}) != 0;
    };
    scan({.color = true, .source = SCAN_DOC_ADF, .rows = 4400, .rows_before_pause = 2000});
    EXPECT_EQ(result, SCANERR_CANCELLED);
    EXPECT_EQ(std::ranges::count(events, std::pair{std::uint32_t{ADF_EVENT_PAPER_JAM}, 1u}), 0);
    EXPECT_EQ(adf_get_error_flags(), 0);
}

TEST_F(ScanMechanism, leaves_a_jammed_sheet_to_the_user)
{
    machine::feeder &feeder = board.scanner().document_feeder();
    feeder.load({white_page()});
    board.scanner().touch_levers();
    board.run_for(100ms);
    cancel_when = [&] {
        if (sensor.lines.size() < 1000)
            return false;
        scanmech_force_failure(1);
        return true;
    };
    scan({.color = true, .source = SCAN_DOC_ADF, .rows = 4400});
    EXPECT_EQ(feeder.sheets_inside(), 1);
    EXPECT_EQ(adf_get_error_flags(), adf_error_jam);
}

// A sheet that was never picked lies in the tray.
TEST_F(ScanMechanism, forgets_a_jam_when_the_user_moves_the_documents)
{
    scanman.g_curr_state = SMSTATE_IDLE;
    scanman_obs_set_status(SCANMAN_ADF_PAPER_JAM);
    adf_error_set(adf_error_jam, true);
    board.scanner().document_feeder().load({white_page()});
    board.scanner().touch_levers();
    board.run_for(1s);
    EXPECT_EQ(adf_get_error_flags(), 0);
    EXPECT_EQ(scanmanobs_get_status().status, SCANMAN_IDLE);
}

TEST_F(ScanMechanism, wakes_the_printer_to_take_a_sheet_back)
{
    plat_vars_init();
    pwr_mgr_start();
    SysInitSetStage4();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    scanman.g_curr_state = SMSTATE_IDLE;
    machine::scan_mechanism &scanner = board.scanner();
    scanner.document_feeder().set_cover_open(true);
    scanner.touch_levers();
    board.run_for(1s);
    ASSERT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), 0);
    board.run_for(1s);
    scanner.document_feeder().set_cover_open(false);
    scanner.touch_levers();
    pwr_mgr_request_state(pwr_mgr_io_wake(1000));  // as for the network
    EXPECT_TRUE(board.wait_until([&] { return scanner.moves(); }, 5s));
}

struct page_case {
    const char *name;
    page wanted;
};

class Pages : public ScanMechanism, public testing::WithParamInterface<page_case> {
protected:
    // The rows follow each other without a gap or a repetition, also over a pause.
    void expect_even_rows()
    {
        const page &wanted = GetParam().wanted;
        EXPECT_EQ(pauses, wanted.rows_before_pause + wanted.rows_before_hold != 0);
        const double pitch = inch / wanted.dpi / (wanted.color ? 3 : 1);
        for (std::size_t i = 1; i < sensor.lines.size(); ++i)
            ASSERT_NEAR(sensor.lines[i] - sensor.lines[i - 1], pitch, 1.1) << i;
        const double length = sensor.lines.back() - sensor.lines.front();
        EXPECT_NEAR(length / (pitch * (sensor.lines.size() - 1)), 1, 0.004);
    }
};

class GlassPages : public Pages {};

// The glass begins 805 lines from home.
TEST_P(GlassPages, are_scanned_where_the_document_lies)
{
    const page &wanted = GetParam().wanted;
    scan(wanted);
    ASSERT_EQ(result, SCANERR_NONE);
    ASSERT_EQ(sensor.lines.size(), wanted.rows * (wanted.color ? 3 : 1));
    // A line is noted when it ends.
    const double pitch = inch / wanted.dpi / (wanted.color ? 3 : 1);
    EXPECT_NEAR(sensor.lines.front(), 805 + wanted.area.y * inch / 100 + pitch, 0.5);
    expect_even_rows();
    EXPECT_EQ(board.scanner().carriage_line(), 0);
}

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

class FeederPages : public Pages {};

TEST_P(FeederPages, pass_the_sensor_whole)
{
    board.scanner().document_feeder().load({white_page()});
    board.scanner().touch_levers();
    board.run_for(100ms);
    events.clear();
    scan(GetParam().wanted);
    ASSERT_EQ(result, SCANERR_NONE);
    // One sheet, although a pause takes its end back over the lever.
    std::erase_if(events, [](const auto &each) { return each.first != ADF_EVENT_PAGE_POSITION; });
    EXPECT_THAT(events, testing::ElementsAre(testing::Pair(ADF_EVENT_PAGE_POSITION, 1),
                                             testing::Pair(ADF_EVENT_PAGE_POSITION, 0)));
    EXPECT_NEAR(last_event_at, 6150, 15);  // 0.82 inch before the end, and 60 ms late
    ASSERT_FALSE(sensor.lines.empty());
    EXPECT_NEAR(sensor.lines.front(), 0, 3);
    EXPECT_NEAR(sensor.lines.back(), 11 * inch, 4);
    expect_even_rows();
    EXPECT_EQ(board.scanner().document_feeder().sheets_delivered(), 1);
    EXPECT_EQ(board.scanner().carriage_line(), 0);
}

constexpr scan_rectangle whole_sheet = {.x = 0, .y = 0, .width = 800, .height = 1100};
INSTANTIATE_TEST_SUITE_P(
    Scanner, FeederPages,
    testing::Values(
        page_case{"color_300",
                  {.color = true, .area = whole_sheet, .source = SCAN_DOC_ADF, .rows = 4400}},
        page_case{"grey_600",
                  {.dpi = 600, .area = whole_sheet, .source = SCAN_DOC_ADF, .rows = 8800}},
        page_case{"grey_600_paused",
                  {.dpi = 600,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = 8800,
                   .rows_before_pause = 4000}},
        page_case{"color_300_paused_at_its_end",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = 4400,
                   .rows_before_pause = 3850}},
        page_case{"color_300_paused_before_its_end",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = 4400,
                   .rows_before_pause = 3810}},
        page_case{"color_300_held",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = 4400,
                   .rows_before_hold = 2000}},
        page_case{"color_300_paused",
                  {.color = true,
                   .area = whole_sheet,
                   .source = SCAN_DOC_ADF,
                   .rows = 4400,
                   .rows_before_pause = 2000}}),
    [](const auto &info) { return info.param.name; });

}  // namespace
