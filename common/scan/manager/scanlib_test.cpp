// scanlib_test.cpp: the order in which a scan uses its parts, and what it leaves behind when one
// fails. Calibration and pipeline are the test's own; sensor, command queue and mechanism are real.
#include "common/scan/manager/scanlib.h"

#include "common/scan/calibration/cal_run.h"
#include "common/scan/calibration/calibrate.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scan.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/support/scan_hw_error.h"

namespace {

constexpr std::uint8_t channel = 0;
constexpr std::uint16_t rows_of_a_page = 300;

struct {
    std::string steps;
    std::string failing;  // the step that fails
    bool has_bad_pixels;
} parts;

SCANERR step(const std::string &name)
{
    parts.steps += name + " ";
    return name == parts.failing ? SCANERR_HARDWARE : SCANERR_NONE;
}

}  // namespace

// --- calibration

SCANERR calibrate(std::uint32_t, std::uint32_t dpi, scan_cmode, bool, bool, bool)
{
    EXPECT_EQ(scanvar_current().id, SCAN_CLASS_CAL);
    EXPECT_EQ(scanvar_current().hw_dpi_horiz, dpi);
    return step("calibrate");
}

SCANERR cal_load_from_cache(std::uint32_t, scan_cmode, bool, std::uint8_t, std::uint32_t)
{
    return step("load");
}

SCANERR cal_cisx_start(const scanvar &)
{
    return SCANERR_NO_ENTRY;  // as for a sensor that doesn't need the block
}

SCANERR prnudsnu_sanity_check(scan_cmode)
{
    return SCANERR_NONE;
}

void cal_pic_bypass_all() {}

void cal_done()
{
    step("cal_done");
}

bool cal_get_too_many_bad_pixels()
{
    return parts.has_bad_pixels;
}

void cal_set_too_many_bad_pixels(bool found)
{
    parts.has_bad_pixels = found;
}

bool cal_get_shading_table(std::uint32_t, scan_cmode, cal_shading_table &)
{
    return false;
}

// --- a pipeline that has room for all rows, and throws them away

SCANERR pipe_onetime_init()
{
    return SCANERR_NONE;
}

pipe_rows pipe_calc_rows(std::uint32_t expected_rows)
{
    return {expected_rows, expected_rows};
}

SCANERR pipe_start(std::uint32_t, const pipe_rows &rows, std::uint32_t)
{
    if (SCANERR scerr = step("start"); scerr != SCANERR_NONE)
        return scerr;
    scan_cmdq_open(std::span{&channel, 1}, rows.scanner);
    scan_interrupt_guard guard;
    scan_cmdq_add_rows(channel, static_cast<std::uint16_t>(rows.scanner));
    return SCANERR_NONE;
}

SCANERR pipe_wait()
{
    for (scan_msg_t message{}; message.msgType != SMSG_CMDQ_DONE;) {
        scos_mq_recv_timeout(scantask_get_msgq(), message, scos_wait_forever);
        if (message.msgType == SMSG_MECH_STATUS)
            scan_cmdq_mech_status_change(static_cast<scan_mech_status>(message.param1));
        if (message.msgType == SMSG_CANCEL) {
            scan_cmdq_stop();
            step("cancelled");
            return SCANERR_CANCELLED;
        }
    }
    return step("wait");
}

void pipe_cancel()
{
    step("cancel");
}

void pipe_close()
{
    step("close");
}

// --- the tests

class ScanLibrary : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        wait_for_scanner();
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
        settings = scanplat_new_color_scan_scanvar();
        // In hundredths of an inch, at 300 dpi.
        scanvar_set_area(*settings, {0, 0, 850, rows_of_a_page / 3});
    }

    scanvar *settings = nullptr;
};

TEST_F(ScanLibrary, calibrates_and_scans_a_page)
{
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    EXPECT_EQ(parts.steps, "calibrate load start wait close cal_done ");
    EXPECT_EQ(scanvar_get_pixel_area(*settings).height, rows_of_a_page);
    EXPECT_FALSE(scanlib_is_scanning());
    scanvar_delete(settings);
}

struct failing_case {
    const char *part;
    const char *steps;
};

class FailingScan : public ScanLibrary, public testing::WithParamInterface<failing_case> {};

INSTANTIATE_TEST_SUITE_P(
    Parts, FailingScan,
    testing::Values(failing_case{"calibrate", "calibrate "},
                    failing_case{"start", "calibrate load start cancel close cal_done "},
                    failing_case{"wait", "calibrate load start wait close cal_done "}),
    [](const auto &info) { return info.param.part; });

TEST_P(FailingScan, ends_the_job_and_not_the_scanner)
{
    parts.failing = GetParam().part;
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    EXPECT_EQ(parts.steps, GetParam().steps);
    wait_for_scanner();

    parts.failing.clear();
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    scanvar_delete(settings);
}

TEST_F(ScanLibrary, stops_a_cancelled_page)
{
    scanvar_set_area(*settings, {0, 0, 850, 1100});
    client->start(settings);
    ASSERT_TRUE(board.wait_until([] { return parts.steps.ends_with("start "); }));
    board.run_for(100ms);
    sjm_cancel_job(resource_scanner, test_scan_client::id);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    EXPECT_EQ(parts.steps, "calibrate load start cancelled close cal_done ");
    scanvar_delete(settings);
}

// A picture from a file that breaks off is no page: icefile_app.cpp then cancels the scan, as the
// test does in its place.
TEST_F(ScanLibrary, fails_with_a_broken_picture_in_place_of_the_sensors)
{
    scan_set_debug_flags(SCAN_CONFIG_ICEFILE);
    client->start(settings);
    ASSERT_TRUE(board.wait_until([] { return parts.steps == "start "; }));
    scantask_send_cancel();
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    EXPECT_EQ(parts.steps, "start cancelled close cal_done ");
    scanvar_delete(settings);
}

TEST_F(ScanLibrary, reports_bad_pixels)
{
    parts.failing = "calibrate";
    parts.has_bad_pixels = true;
    static std::vector<int> statuses;
    scanman_obs_attach(observer_create(SCANMAN_OBSERVER_ID, [](Observer_t *, Subject_t *) {
        statuses.push_back(scanmanobs_get_status().status);
    }));
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    EXPECT_THAT(statuses, testing::Contains(SCANMAN_INTERNAL_ERR_14));
    EXPECT_FALSE(parts.has_bad_pixels);
}
