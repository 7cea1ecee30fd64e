#include "common/scan/manager/scanlib.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/manager/fakescan.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr std::int32_t cancel_patience_usec = 1'000'000;

struct {
    bool is_running;
    scan_callback scan_callback_fn;  // the running scan's client
} scanlib;

// Marks a run of the library, and installs the client of the current scan.
void begin_run(scan_callback client)
{
    DBG_ASSERT_TEXT("scanlib_get_callback()==NULL",
                    !scanlib.is_running && !scanlib.scan_callback_fn);
    scanlib = {true, client};
}

void end_run()
{
    scanlib = {};
}

// Takes the finished scan's settings off the stack and gives them back to the client. Without one
// they stay with the caller.
void scanlib_return_scanvar(scanvar *&sv)
{
    scanvar *tmp_sv = scanvar_pop();
    DBG_ASSERT(tmp_sv == sv);
    scantask_send_scan_end(sv);
}

// In place of a client, for a scan that a debug command started.
SCANERR discard(const scan_msg_t &message)
{
    if (message.msgType == SMSG_PLANE_DATA)
        mem_free(message.param3);
    return SCANERR_NONE;
}

SCANERR scanlib_run_test_source(scanvar *&sv)
{
    begin_run(sv->scan_callback_fn ? sv->scan_callback_fn : discard);
    SCANERR scerr = fakescan_run();
    if (scerr == SCANERR_NONE)
        scanlib_return_scanvar(sv);
    end_run();
    return scerr;
}

SCANERR run(scanvar *&sv)
{
    if (scan_get_debug_flags() & SCAN_CONFIG_FAKESCAN)
        return scanlib_run_test_source(sv);
    return SCANERR_NOT_IMPLEMENTED;
}

}  // namespace

SCANERR scanlib2_setup_and_run(scanvar *&caller_sv)
{
    scanlog_print2("%s\n", "scanlib2_setup_and_run");
    if (!scanvar_is_fit(caller_sv))
        return SCANERR_INVALID_PARAM;
    scanvar_push(caller_sv);
    SCANERR scerr = run(caller_sv);
    if (scanvar_peek()) {
        scanvar *tmp_sv = scanvar_pop();
        DBG_ASSERT_TEXT("tmp_sv==sv", tmp_sv == caller_sv);
    }
    DBG_ASSERT_TEXT("scanvar_peek()==NULL", !scanvar_peek());
    return scerr;
}

bool scanlib_is_scanning()
{
    return scanlib.is_running;
}

void scanlib_cancel_self()
{
    DBG_ASSERT_TEXT("pthread_equal( pthread_self(), scantask_get_id())", scantask_is_self());
    SCANERR scerr = scantask_msg_send({.msgType = SMSG_CANCEL}, cancel_patience_usec);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

SCANERR scanlib_send_client_msg(const scan_msg_t &message)
{
    DBG_ASSERT_TEXT("scan_callback_fn!=NULL", scanlib.scan_callback_fn);
    return scanlib.scan_callback_fn(message);
}
