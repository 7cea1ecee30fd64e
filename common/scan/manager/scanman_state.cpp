// scanman_state.cpp: the scan manager's state, what observers hear of it, and the job that has the
// scanner.
#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scan_task_queue.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

scan_manager scanman;

namespace {

// Held back after a reported cancel, so that a late move to scanning can't replace the cancel that
// observers were told of.
void publish_running()
{
    if (!scanman.cancel_reported && !scanman.comm_error)
        scanman_obs_set_status(SCANMAN_SCAN_RUNNING);
}

void enter_idle()
{
    // Without this, the next job would never be shown as running.
    scanman.cancel_reported = false;
    scanman_publish_idle();
    // Debug commands scan without a job, and need the clock.
    scan_task_queue_when_idle([] { scif_clock_close(); });
}

}  // namespace

bool scan_manager::is_in(std::initializer_list<smstate> states) const
{
    return std::ranges::find(states, g_curr_state) != states.end();
}

void scanman_state_transition(smstate state, int line)
{
    scanlog_print2("scanman state from %d to %d at %d\n", scanman.g_curr_state, state, line);
    // The state is stored before any early return, so it stays right when a communication error
    // keeps the statuses back. Idle is handled ahead of that error, so its clean-up is never
    // skipped.
    scanman.g_curr_state = state;
    if (state == SMSTATE_IDLE)
        return enter_idle();
    if (scanman.comm_error) {
        scanlog_print1("%s", "[test] scanman state_transition not implement,communication error\n");
        return;
    }
    switch (state) {
    case SMSTATE_RESOURCED:
        scanman_obs_set_status(SCANMAN_SCAN_START);
        break;
    case SMSTATE_SCANNING:
        publish_running();
        break;
    case SMSTATE_CANCELING:
    case SMSTATE_FAILED:
        // Set even when the feeder has an error. Its status then stands instead of the cancel, and
        // must not be replaced by a running one either.
        scanman.cancel_reported = true;
        if (!scanman_feeder_has_error())
            scanman_obs_set_status(SCANMAN_SCAN_CANCEL);
        break;
    case SMSTATE_DONE:
        scanman_obs_set_status(SCANMAN_SCAN_COMPLETE);
        break;
    default:
        break;
    }
}

// --- the job

void scanman_cancel_job(SCANERR failure)
{
    // The job's id comes from the grant, so without one no failed job is noted, though the cancel
    // still goes out.
    if (scanman.grant) {
        scanman.failed_job = scanman.grant->JobResources->job_id;
        scanman.failure = failure;
    }
    sjm_cancel_job(resource_scanner, SCANMANID);
}

void scanman_return_grant()
{
    if (scanman.grant)
        sjm_return_grant(std::exchange(scanman.grant, nullptr));
}

void scanman_release_resources()
{
    DBG_ASSERT_TEXT("job_resources != NULL", scanman.grant);
    scan_set_keep_cal(false);
    scanman_return_grant();
}

// Needs a grant. The state changes before the scan is queued, because the scan task is another
// thread and may report at once.
void scanman_start_scan(scanvar *sv)
{
    scanman.sv = sv;
    sv->job_type = scanman.grant->JobResources->job_type;
    sv->scan_callback_fn = scanman_msg_send;
    scanman_state_transition(SMSTATE_SCANNING);
    if (scantask_scan_start(sv, scanman.task_id) == SCANERR_NONE)
        return;
    // The scan task won't report a scan that it never got.
    scanman_state_transition(SMSTATE_FAILED);
    scanman_state_transition(SMSTATE_FAILED_READY);
    scanman_cancel_job();
}
