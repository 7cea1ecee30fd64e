// task_commands.cpp: what the scan task does on command: cancels, self-tests and trial scans.
#include <algorithm>
#include <iterator>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/scan/correction/pic.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/debug/scancont.h"
#include "common/scan/debug/selftests/scantest.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scanmem.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

// --- what the scan task does on request

SCANERR dump_afe(std::uint32_t, std::uint32_t, void *)
{
    // Runs when the scan task takes the request from its queue, not when the command is typed.
    afe_dump();
    return SCANERR_NONE;
}

SCANERR dump_scif(std::uint32_t, std::uint32_t, void *)
{
    scif_dump();
    return SCANERR_NONE;
}

// Passes the code on as it is and returns pic_debug()'s result, whereas the two dumps always
// return SCANERR_NONE.
SCANERR debug_pic(std::uint32_t, std::uint32_t code, void *)
{
    return pic_debug(code);
}

// A scan in progress keeps the switches that it began with.
SCANERR set_config(std::uint32_t, std::uint32_t flags, void *)
{
    scan_set_debug_flags(flags);
    return SCANERR_NONE;
}

SCANERR find_notch(std::uint32_t, std::uint32_t, void *)
{
    return scanmech_notchfind();
}

SCANERR test_mechanism(std::uint32_t, std::uint32_t, void *)
{
    return scanmech_selftest();
}

// Ties a request number to the function that carries it out. scan_task_commands_init() registers
// each pair.
struct request_handler {
    scan_dbgmsg request;
    scan_debug_handler handle;
};

constexpr request_handler request_handlers[] = {
    {SCAN_DBGMSG_AFE_DUMP, dump_afe},   {SCAN_DBGMSG_SCIF_DUMP, dump_scif},
    {SCAN_DBGMSG_PIC, debug_pic},       {SCAN_DBGMSG_NOTCHFIND, find_notch},
    {SCAN_DBGMSG_POST, test_mechanism}, {SCAN_DBGMSG_CONFIG, set_config},
};

// --- commands

template <scan_dbgmsg request>
int post_without_words(int argc, char **)
{
    // A callback gets just the typed words, so the request is fixed as a template argument and
    // each row has a function of its own. CMD_OK means that the request is queued, not that the
    // work is done or went well.
    return argc == 1 ? scan_post_request(request) : CMD_USAGE_ERROR;
}

int scan_cmd_cancel_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // CMD_OK says that the cancel was sent, not that a scan was running or has stopped.
    scantask_send_cancel();
    return CMD_OK;
}

int scan_cmd_jobcancel_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    sjm_cancel_current_job();
    return CMD_OK;
}

int scan_cmd_test_cb(int argc, char **argv)
{
    struct named_test {
        std::string_view name;
        scan_test_id id;
    };
    static constexpr named_test tests[] = {
        {"sensor", SCANTEST_SENSOR},     {"finger", SCANTEST_FINGER},
        {"scanlib", SCANTEST_SCANLIB},   {"scands", SCANTEST_SCANDS},
        {"scantask", SCANTEST_SCANTASK}, {"pic", SCANTEST_PIC},
        {"scanvars", SCANTEST_SCANVARS}, {"cisx", SCANTEST_CISX},
        {"pie", SCANTEST_PIE},           {"afe", SCANTEST_AFE},
    };
    // Words after the test's name are ignored.
    if (argc < 2)
        return CMD_USAGE_ERROR;
    // Compares the text and not the pointer, as name is a string_view. The match is exact: "pic"
    // is found, "PIC" isn't.
    auto test = std::ranges::find(tests, argv[1], &named_test::name);
    if (test == std::end(tests)) {
        cmd_printf("unknown test \"%s\"\n", argv[1]);
        return CMD_USAGE_ERROR;
    }
    // The id travels as param2; the test runs later on the scan task, and its result doesn't come
    // back to the command.
    return scan_post_request(SCAN_DBGMSG_TEST, test->id);
}

int scan_cmd_cont_cb(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    std::string_view word = argv[1];
    if (word == "start") {
        scan_continuous_start(scan_without_end);
    } else if (word == "stop") {
        scan_continuous_stop();
    } else if (word == "status") {
        auto [running, max, count] = scan_continuous_status();
        cmd_printf("scan_cmd_cont_start_cb running=%d max=%d count=%d\n", running, max, count);
    } else {
        // An unknown word shows the usage but still gives CMD_OK; a wrong number of words gives
        // CMD_USAGE_ERROR.
        cmd_printf("usage: scan cont [start|stop|status]\n");
    }
    return CMD_OK;
}

int scan_cmd_mem_cb(int, char **)
{
    // Two separate calls, so the figures may belong to different moments. With a max of 1000 and
    // 400 free, delta is 600.
    std::uint32_t max = scanmem_get_max(), free = scanmem_get_free();
    cmd_printf("scan memory maxheap=%lu freeheap=%lu delta=%lu (Grain of salt required.)\n", max,
               free, max - free);
    return CMD_OK;
}

// "scan afe" has no callback and only groups "scan afe regs". Rows that use post_without_words
// need no function of their own.
constexpr cmd_definition commands[] = {
    {"scan repost", "redo the scan hardware power on self test", nullptr, nullptr,
     post_without_words<SCAN_DBGMSG_POST>},
    {"scan notch", "go do the scan notch find", nullptr, nullptr,
     post_without_words<SCAN_DBGMSG_NOTCHFIND>},
    {"scan afe", nullptr, nullptr, nullptr, nullptr},
    {"scan afe regs", "dump some afe registers", nullptr, nullptr,
     post_without_words<SCAN_DBGMSG_AFE_DUMP>},
    {"scan cancel", "cancel the current scan", nullptr,
     "A scan cancel is NOT NOT NOT \"Scan Job Cancel\". This scan cancel ONLY sends an internal "
     "message to scantask telling it to cancel. Canceling an official job is elsewhere.",
     scan_cmd_cancel_cb},
    {"scan jobcancel", "cancel the system job", nullptr,
     "note that this may be any system job, not just scan/copy related", scan_cmd_jobcancel_cb},
    {"scan test", nullptr, nullptr, nullptr, scan_cmd_test_cb},
    {"scan cont", "continous scans, a test/debug tool", "scan cont [start|stop|status]", nullptr,
     scan_cmd_cont_cb},
    {"scan mem", "dump scan memory info", nullptr, nullptr, scan_cmd_mem_cb, cmd_harmless},
};

}  // namespace

// Puts a debug request in the scan task's queue and returns a command code, so a callback can
// return it directly. The id is filled in but not kept, so the request can't be followed from
// here.
int scan_post_request(scan_dbgmsg request, std::uint32_t param2)
{
    std::uint32_t id;
    SCANERR scerr =
        scantask_add_request({.msgType = SMSG_DEBUG, .param1 = request, .param2 = param2}, id);
    if (scerr == SCANERR_NONE)
        return CMD_OK;
    // This text is printed for any error; scerr tells which.
    cmd_printf("The scan task has too many requests; scerr=%d\n", scerr);
    return CMD_ERROR;
}

void scan_task_commands_init()
{
    cmd_register_all(commands);
    // Without this, these requests would be queued with no function to carry them out.
    for (auto [request, handle] : request_handlers)
        scandbg_register_user_debug(request, handle);
}
