// mechanism_fixture.h: runs pages without a pipeline, and notes where their lines come from.
#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "common/base/debug/console_fixture.h"
#include "common/base/startup/stages.h"
#include "common/scan/manager/scan_task_fixture.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/adf_page_gapper.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/mechanism/smech.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/router/router.h"
#include "machine/scanner/scan_mechanism.h"
#include "oem/brivan/mfp_tesmar/scanner/bed.h"
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"
#include "testing/settings_store.h"

inline constexpr double lines_per_inch = 600;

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
            lines.push_back(sheet.from_top * lines_per_inch);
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

inline machine::feeder::sheet white_page()
{
    constexpr unsigned width = 85, height = 110;
    const auto sheet = std::make_shared<machine::picture>(
        width, height, 1, std::vector<std::uint8_t>(width * height, 255));
    sheet->set_resolution(10);
    return sheet;
}

// A scan that a test asks for.
struct page {
    std::uint32_t dpi = 300;
    bool color = false;
    scan_rectangle area = {.x = 0, .y = 0, .width = 800, .height = 200};  // 8 x 2 inches
    scan_doc_src source = SCAN_DOC_FLATBED;
    unsigned rows = 600;
    unsigned rows_before_pause = 0;  // 0: no pause
    bool launches_late = false;      // there is no room for rows at first
    unsigned rows_before_hold = 0;   // the client asks for a pause between two sheets
    scan_target_type target = SCAN_TARGET_SCAN;
    bool moves = true;  // false: all rows show the same line

    // How many lines of 600 dpi the sensor moves on between two of its own: colour takes three for
    // each row.
    double pitch() const { return lines_per_inch / dpi / (color ? 3 : 1); }
};

// An ADF_EVENT_... and its value.
using feeder_report = std::pair<std::uint32_t, std::uint32_t>;

enum class mechanism : bool {
    simulated,
    null,  // nothing moves
};

class scan_task_test : public console_test {
protected:
    void start(mechanism used)
    {
        console_test::SetUp();
        pwr_mgr_init_objects();
        sys_init_create_flags();
        start_settings_store();
        router_init();
        board.scan().connect(sensor);
        scanplat_use_null_mech(used == mechanism::null);
        scantask_start([](const scan_msg_t &msg) {
            if (msg.msgType == SMSG_ADF_EVENT)
                events.emplace_back(msg.param1, msg.param2);
            return SCANERR_NONE;
        });
        SysInitDone(0);
    }

    // Runs the action in the scan task, between two scans, and waits for its end.
    void on_scan_task(std::function<void()> action)
    {
        scan_task_call call{std::move(action)};
        queue_scan_task_call(call);
        ASSERT_TRUE(board.wait_until(
            [&] {
                if (cancel_when && cancel_when()) {
                    cancel_when = nullptr;
                    scantask_send_cancel();
                }
                return call.is_done;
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
            scanmech_done(scanmech_page_failed);
        scanvar_pop();
        scanvar_delete(sv);
    }

    void run_prepared_page(const scanvar &sv, const page &wanted)
    {
        scanimg_open(sv.cmode, wanted.dpi, scanimg_only_sensor_bit);
        scanimg_setup();
        scan_cmdq_setup();
        scanimg_run();
        result = run_lines(wanted);
        scanimg_stop();
        scanimg_close();
        const SCANERR end =
            scanmech_done(result == SCANERR_NONE ? scanmech_page_complete : scanmech_page_failed);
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
            scanman.page_messages = 2;  // as the scan manager may do meanwhile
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
        constexpr std::int32_t poll_usec = 20'000;
        constexpr int most_silence = 1000;  // in polls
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
            if (scos_mq_recv_timeout(scantask_get_msgq(), msg, poll_usec) != SCANERR_NONE)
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
                if (const SCANERR scerr = scanmech_fault_msg(msg); scerr != SCANERR_NONE) {
                    scan_cmdq_stop();
                    return scerr;
                }
                break;
            case SMSG_ADF_EVENT:
                events.emplace_back(msg.param1, msg.param2);
                last_event_at = sensor.lines.empty() ? 0 : sensor.lines.back();
                break;
            case SMSG_MECH_STATUS:
                scan_cmdq_mech_status_change(static_cast<scan_mech_status>(msg.param1));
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
    SCANERR result = SCANERR_NONE;      // of the last scan()
    std::function<bool()> cancel_when;  // cancels the scan once, as soon as it holds
    bool was_held = false;
    int pauses = 0;
    double last_event_at = 0;  // the line that was scanned then
    // What the feeder has reported.
    static inline std::vector<feeder_report> events;
};

class ScanMechanism : public scan_task_test {
protected:
    void SetUp() override
    {
        start(mechanism::simulated);
        on_scan_task([] {
            smech_move_to_home();
            bed_set_mark(600, 1997);  // as the self-test finds it: the glass begins at line 805
            smech_set_flag_state(smech_analog_done);
        });
    }
};

struct page_case {
    const char *name;
    page wanted;
};

// For tables of pages, on the glass and in the feeder.
class Pages : public ScanMechanism, public testing::WithParamInterface<page_case> {
protected:
    // The rows follow each other without a gap or a repetition, also over a pause.
    void expect_even_rows()
    {
        const page &wanted = GetParam().wanted;
        const bool has_pause = wanted.rows_before_pause != 0 || wanted.rows_before_hold != 0;
        EXPECT_EQ(pauses, has_pause ? 1 : 0);
        const double pitch = wanted.pitch();
        for (std::size_t i = 1; i < sensor.lines.size(); ++i)
            ASSERT_NEAR(sensor.lines[i] - sensor.lines[i - 1], pitch, 1.1) << i;
        const double length = sensor.lines.back() - sensor.lines.front();
        EXPECT_NEAR(length / (pitch * (sensor.lines.size() - 1)), 1, 0.004);
    }
};
