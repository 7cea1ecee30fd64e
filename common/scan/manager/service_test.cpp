// service_test.cpp: the scanner's services beside its jobs: device requests, service commands, and
// what observers are told.
#include <set>

#include "common/base/memory/mlimiter.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/print/parsers/pjl/pjl_parser.h"
#include "common/scan/debug/scancont.h"
#include "common/scan/manager/device_request.h"
#include "common/scan/manager/scan_acl.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanmem.h"
#include "common/system/pipes/acl.h"

using testing::AnyOf;
using testing::ElementsAre;

namespace {

using status_list = std::vector<std::pair<int, int>>;
// Nothing here empties it, and the tests compare it whole, so each counts on starting with an
// empty list.
status_list statuses;

}  // namespace

// Runs each test on a scanner that is ready, and records what it publishes as pairs of status and
// value, in the order of the notifications.
class ScannerServices : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
        wait_for_scanner();
        // Attached only after the wait, so that whatever is published before the scanner is ready
        // stays out of the lists that tests compare exactly.
        scanman_obs_attach(observer_create(SCANMAN_OBSERVER_ID, [](Observer_t *, Subject_t *) {
            auto [status, value] = scanmanobs_get_status();
            statuses.emplace_back(status, value);
        }));
    }
};

// Goes through a whole job: ask for the scanner, scan, finish and give the grant back. Order and
// number of the statuses both count, so a repeated one fails the test too.
TEST_F(ScannerServices, tell_observers_of_a_scan)
{
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    scanvar *settings = scanplat_new_mono_scan_scanvar();
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    client->finish();
    client->return_grant();
    // SCANMAN_IDLE comes last, after the grant is returned; without this wait the list could be
    // compared too early.
    wait_for_scanner();
    EXPECT_EQ(statuses, (status_list{{SCANMAN_SCAN_START, 1},
                                     {SCANMAN_SCAN_RUNNING, 1},
                                     {SCANMAN_SCAN_COMPLETE, 1},
                                     {SCANMAN_IDLE, 1}}));
}

// The client holds the scanner here but never calls start(). SCANMAN_SCAN_START is expected all
// the same, so that status doesn't prove that a scan was started.
TEST_F(ScannerServices, end_the_job_when_the_feeder_is_opened)
{
    client->ask_for_scanner();
    ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    scanmech_send_adf_event(ADF_EVENT_PAPER_PRESENT, 1);
    scanmech_send_adf_event(ADF_EVENT_COVER, 1);
    ASSERT_TRUE(client->wait_for(MSG_CANCELJOB));
    wait_for_scanner();
    EXPECT_EQ(statuses, (status_list{{SCANMAN_SCAN_START, 1},
                                     {SCANMAN_ADF_PAPER_PRESENT, 1},
                                     {SCANMAN_ADF_COVER_OPEN, 1},
                                     {SCANMAN_SCAN_CANCEL, 1},
                                     {SCANMAN_IDLE, 1}}));
    // Opening the cover must leave the record of the paper alone: the stored value is still the 1
    // of the first event.
    std::int32_t present = 0;
    scands_get("adf_paper_present", present);
    EXPECT_EQ(present, 1);
}

// The sensor's clocks depend on it.
TEST_F(ScannerServices, know_where_each_scan_comes_from)
{
    // Static, so that the callback can reach it without a capture.
    static std::vector<bool> from_feeder;
    const auto follow = [](const scan_msg_t &message) {
        if (message.msgType == SMSG_PAGE_START)
            from_feeder.push_back(scantask_is_adf_scan());
        // The callback has to free the plane's data, or each scan would leave its blocks
        // allocated.
        if (message.msgType == SMSG_PLANE_DATA)
            mem_free(message.param3);
        return SCANERR_NONE;
    };
    unsigned priority;
    // If the first scan ended before the second was queued, the test couldn't tell whether the
    // answer follows the running scan or the one queued last.
    tx_thread_priority_change(self, 1, &priority);  // both scans wait
    for (scan_doc_src source : {SCAN_DOC_ADF, SCAN_DOC_FLATBED}) {
        scanvar *settings = scanplat_new_mono_scan_scanvar();
        scanvar_set_document_source(*settings, source);
        scanvar_set_callback(*settings, follow);
        std::uint32_t id;
        ASSERT_EQ(scantask_scan_start(settings, id), SCANERR_NONE);
    }
    // Passes the old priority by value and then overwrites the variable with the one replaced,
    // which is 1. So it serves for one restoration only.
    tx_thread_priority_change(self, priority, &priority);
    board.run_for(5s);
    // One entry for each scan, in the order of the queue: the feeder's gives true, the flatbed's
    // false. A second page start in either scan would fail this as well.
    EXPECT_THAT(from_feeder, ElementsAre(true, false));
}

TEST_F(ScannerServices, hear_of_the_feeder_during_a_trial_scan)
{
    scan_set_debug_flags(SCAN_CONFIG_NOCAL);  // a true scan takes its time
    scan_continuous_start(1);
    std::int32_t state = 0;
    ASSERT_TRUE(board.wait_until([&] {
        scands_get("scanner_state", state);
        return state == SCANNER_SCANNING;
    }));
    // Sent only once the store says SCANNER_SCANNING, so that the event arrives in the middle of
    // the scan and not before it.
    scanmech_send_adf_event(ADF_EVENT_PAPER_PRESENT, 1);
    ASSERT_TRUE(board.wait_until([] { return !scan_continuous_status().running; }));
    // The feeder's event is the only entry: a trial scan publishes no start, running or complete
    // as a client's job does.
    EXPECT_EQ(statuses, (status_list{{SCANMAN_ADF_PAPER_PRESENT, 1}}));
}

// Asks for scans without end, so that the run can't stop just because its count is reached; the
// hardware error has to stop it.
TEST_F(ScannerServices, try_no_scan_while_out_of_service)
{
    scan_set_hw_error(ScannerHWError_MotorMoveProblem);
    scan_continuous_start(scan_without_end);
    EXPECT_TRUE(board.wait_until([] { return !scan_continuous_status().running; }));
}

// The null mechanism carries none out, and the scan task's queue has no room for all.
TEST_F(ScannerServices, answer_every_device_request)
{
    unsigned priority;
    tx_thread_priority_change(self, 1, &priority);  // nobody serves them yet
    std::uint32_t id;
    for (std::uint32_t i = 1; i <= 12; ++i) {
        ASSERT_EQ(scanman_dev_request(smech_get_target_types, 0, nullptr, id), SCANERR_NONE);
        EXPECT_EQ(id, i);
    }
    // Twelve requests are open and none was served, so the thirteenth gets an error at once. It
    // must not show up among the answers below.
    EXPECT_EQ(scanman_dev_request(smech_get_target_types, 0, nullptr, id), SCANERR_NO_ENTRY);
    tx_thread_priority_change(self, priority, &priority);
    board.run_for(1s);
    // A multiset sorts the ids, so the order of the answers doesn't matter, but it keeps
    // duplicates, so a request that is answered twice fails the test.
    std::multiset<int> ids;
    for (auto [status, value] : statuses) {
        EXPECT_THAT(status, AnyOf(SCANMAN_DEV_REQUEST_REFUSE, SCANMAN_DEV_REQUEST_FAIL));
        ids.insert(value);
    }
    EXPECT_THAT(ids, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12));
    // Answered requests give their entries back, so there is room again.
    EXPECT_EQ(scanman_dev_request(smech_get_target_types, 0, nullptr, id), SCANERR_NONE);
}

// One command and the answer expected for it. The name becomes part of the test's name, so it may
// hold only letters, digits and underscores.
struct command_case {
    const char *name;
    std::uint16_t code;
    std::uint32_t parameter;  // the first
    bool is_done;
    std::int32_t result;  // or a SCANERR
};

// Adds the connection manager and the parsers, so that a command goes in through a host's pipe and
// its answer comes back the same way.
class ScannerCommand : public ScannerServices, public testing::WithParamInterface<command_case> {
protected:
    void SetUp() override
    {
        ScannerServices::SetUp();
        connect_mgr_init();
        acl_init();
        pjl_parser_init();
    }
};

INSTANTIATE_TEST_SUITE_P(
    Codes, ScannerCommand,
    testing::Values(
        command_case{"ping", acl_scan_service, scan_service_ping, true, 0x70696E67},  // "ping"
        command_case{"table_without_calibration", acl_scan_service, scan_service_get_shading_table,
                     false, SCANERR_NO_ENTRY},
        command_case{"unknown_service", acl_scan_service, 2, false, SCANERR_INVALID_PARAM},
        command_case{"calibrate", acl_cal_scanner, 300, false, SCANERR_NOT_IMPLEMENTED},
        command_case{"statistics", acl_get_cal_stats, 0, false, SCANERR_BUSY}),
    [](const auto &info) { return info.param.name; });

TEST_P(ScannerCommand, is_answered)
{
    const auto &[name, code, parameter, is_done, result] = GetParam();
    constexpr std::uint32_t kind_of_calibration = 1;  // one of those that a host may ask for
    host host{enter_acl + acl_block(code, parameter, kind_of_calibration) + exit_language};
    PipeConnect(host.pipe, true);
    // The answer is compared only after the pipe was closed, when no more of it can follow.
    ASSERT_TRUE(board.wait_until([&] { return host.closed > 0; }));
    // A refused command is answered in the same layout as one that is done: only the flag and the
    // result differ. For "ping" the flag is 1 and the result's bytes are 70 69 6E 67; an error
    // puts 0 in the flag and its SCANERR in the result.
    EXPECT_EQ(host.answer, big_endian(acl_prefix, 2) + big_endian(code, 2) +
                               big_endian(is_done, 2) + big_endian(0, 2) +
                               big_endian(static_cast<std::uint32_t>(result)) + big_endian(0));
}

// --- self-tests, which run on the scan task and halt when they fail

TEST_F(ScannerServices, pass_their_self_tests)
{
    // "scands" fills the store, and has to find room in it when it runs again.
    for (const char *name : {"scands", "scands", "scanlib", "scantask"}) {
        run(("scan test " + std::string{name}).c_str());
        std::uint32_t id;  // of a request behind the test
        // The scan task gets to this poll only when it is done with the self-test before it. Once
        // the poll's id is unknown, the test has ended and the next may begin.
        ASSERT_EQ(scantask_add_request({.msgType = SMSG_POLL}, id), SCANERR_NONE);
        ASSERT_TRUE(board.wait_until(
            [=] { return scan_task_queue_status(id) == scan_request_status::unknown; }));
    }
    // No trial scan may be running while memory is counted, since its buffers would count too.
    ASSERT_TRUE(board.wait_until([] { return !scan_continuous_status().running; }));
    // The self-tests have to free all that they took from the scanner's memory.
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}
