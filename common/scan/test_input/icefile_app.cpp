#include "common/scan/test_input/icefile_app.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/test_input/icefile_input.h"
#include "common/scan/test_input/icefile_stream.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/router/message_queue.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t MSG_ICEFILE_INTERNAL_PAGE = 601;  // for a test pattern; no parameters
constexpr std::uint32_t queue_depth = 100;

struct {
    message_queue<queue_depth> mailbox;
    tx_thread thread;
} app;

// Gives the running scan a test pattern.
SCANERR run_internal_page()
{
    icefile_input input;
    if (SCANERR scerr = input.open(); scerr != SCANERR_NONE)
        return scerr;
    const std::uint32_t lines_per_row = input.lines_per_row();
    const scan_cmode cmode = lines_per_row == 1 ? SCAN_CMODE_MONO : SCAN_CMODE_COLOR;
    const std::uint32_t most_rows = icefile_input::lines_per_buffer / lines_per_row;
    const std::uint32_t pixels = input.image().pixels_per_row;
    std::uint32_t rows_left = input.image().total_rows;
    while (rows_left > 0) {
        const std::uint32_t rows = std::min(rows_left, most_rows);
        const std::uint32_t lines = rows * lines_per_row;
        icetest_test_buffer_init(
            cmode, {reinterpret_cast<std::uint32_t *>(input.free_room().data()), lines * pixels},
            pixels, lines);
        if (SCANERR scerr = input.add(lines * input.bytes_per_line()); scerr != SCANERR_NONE)
            return scerr;
        if (SCANERR scerr = input.flush(); scerr != SCANERR_NONE)
            return scerr;
        rows_left -= rows;
    }
    return SCANERR_NONE;
}

void serve_host(IOReg *pipe)
{
    const SCANERR scerr = icefile_run_stream(pipe);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("icefileapp_run icefile fail scerr=%d\n", scerr);
        if (icefile_is_awaited())
            scantask_send_cancel();
        connmgr_pass_over(pipe);
    }
    connmgr_end_parse(pipe, 0);
}

void icefileapp_task(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = app.mailbox.receive();
        if (message.msgType == MSG_START_PARSE) {
            serve_host(static_cast<IOReg *>(message.param3));
        } else if (message.msgType == MSG_ICEFILE_INTERNAL_PAGE) {
            if (SCANERR scerr = run_internal_page(); scerr != SCANERR_NONE)
                scanlog_print1("icefile internal page failed to run scerr=%d\n", scerr);
        }
    }
}

}  // namespace

void icefile_run_internal_page_request()
{
    MESSAGE message{.msgType = MSG_ICEFILE_INTERNAL_PAGE};
    router_send_msg(ICEFILEAPPID, &message);
}

void scan_icefile_commands_init()
{
    cmd_register("scan icefile", nullptr, nullptr, nullptr, nullptr);
    cmd_register("scan icefile start", "start the icefile app", nullptr, nullptr,
                 [](int argc, char **) -> int {
                     if (argc > 1)
                         return CMD_USAGE_ERROR;
                     icefile_run_internal_page_request();
                     return CMD_OK;
                 });
}

void icefileapp_onetime_init()
{
    // Hosts send their pictures as they send print jobs.
    constexpr connmgr_parser_reg_t parser{.ParserModuleID = ICEFILEAPPID,
                                          .CompareString = icefile_magic.data(),
                                          .CmpStringSize = icefile_magic.size(),
                                          .ParseString = "icefile",
                                          .PipeType = e_Print};
    const int retcode = connmgr_register_parser(&parser);
    DBG_ASSERT(retcode == 0);
    app.mailbox.create("icefile");
    router_register_queue(ICEFILEAPPID, &app.mailbox.queue);
    threads_start(app.thread, "icefile", icefileapp_task, {.stack_size = 4096});
}
