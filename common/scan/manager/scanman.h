// scanman.h: the scan manager: lets one job at a time have the scanner, starts its scans, and
// passes their pages on. scan_messages.h tells what its clients get, scanman_obs.h what everybody
// may know.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_msg.h"

enum smstate : std::uint8_t {
    SMSTATE_NONE,  // the scanner hasn't started, or was out of service from the start
    SMSTATE_IDLE,
    SMSTATE_RESOURCED,  // a job has the scanner
    SMSTATE_SCANNING,
    SMSTATE_CANCELING,     // somebody has cancelled the job; the scan task stops
    SMSTATE_FAILED,        // the scan has failed, and its job is being cancelled
    SMSTATE_DONE,          // the client has its settings back; the scan task isn't ready yet
    SMSTATE_ENDING,        // the job ends when the scan task is ready
    SMSTATE_FAILED_READY,  // as SMSTATE_FAILED, and the scan task is ready
    SMSTATE_DONE_READY,    // the client may start the next scan
    SMSTATE_NEXT_QUEUED,   // it has done so before the scan task was ready
};
smstate scanman_get_state();

// Whether a new job may ask for the scanner: it is idle, or its last job has all pages and only has
// to end, so that the new one waits for a moment. A job that pauses, such as a copy that asks for
// the next document, keeps the scanner. Services that report the scanner's state ask this.
bool scanman_takes_jobs();

// The same, for a caller that wants the scanner now: a refusal is noted for scanman_is_wanted().
bool scanman_ask_for_job();
// Whether a job waits for the scanner, or somebody was refused in the last minute and may come
// again. A host that has the scanner and only asks questions makes way then.
bool scanman_is_wanted();

// For a client that has cancelled its job. Waits for up to 200 s until the scanner is idle.
void scanman_wait_for_idle();

// The job whose scan failed last, as distinct from one that somebody cancelled. 0: none has.
std::uint32_t scanman_get_failed_job();
// Why it did. SCANERR_NONE: the scan task didn't report it.
SCANERR scanman_get_failure();

// Counts messages, not pages: how often the current job's client was told of a scan's size or of a
// page's start. 0: the job has scanned nothing yet.
std::uint32_t scanman_get_page_count();

// Scan to host sets it after it has lost its host. Of the manager's states, only idle is then
// published.
void scanman_set_comm_error(bool lost);

// --- for the scanner's parts

// Sends a message of the scan task to the manager. Rows wait while 20 buffers of them are on their
// way to the client. Returns SCANERR_NONE.
SCANERR scanman_msg_send(const scan_msg_t &message);
// Publish that the calibration found too many bad pixels, and that the current of the feeder's or
// the flatbed's motor is wrong.
void scanman_report_shading_error();
void scanman_report_motor_current_abnormal(bool feeder);

// --- start-up

void scanman_init();
