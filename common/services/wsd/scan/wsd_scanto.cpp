// wsd_scanto.cpp: scans that a user starts at the printer, for a computer.
#include <cstdio>
#include <utility>

#include "common/services/wsd/scan/wsd_scan.h"
#include "common/services/wsd/scan/wsd_scan_events.h"
#include "common/services/wsd/scan/wsd_scanapp.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t longest_wait_ticks = 10 * TX_TICKS_PER_SECOND;

// A start waits for its job, and then the job runs until its end.
struct {
    // Guards the fields below. Nobody may hold it while waiting for `answered`, because
    // wsd_scanto_take_job() needs it before it can signal.
    tx_mutex lock{.name = "wsd_scanto"};
    tx_semaphore answered{.name = "wsd_scanto_sem"};
    // Set by begin(). It is cleared when the wait ends without a job, or else when the job has
    // ended.
    bool wsd_scan_scanner_busy = false;
    // Stays after the wait is over, so wsd_scanto_is_current() still recognises a late answer.
    std::string wsd_dev_scan_id;  // of the newest event
    std::uint32_t next_scan_id = 0;
    std::uint32_t job_id = 0;  // 0: no computer has answered yet
    wsd_scanto_callback done = nullptr;
} scanto;

void wsd_scanto_log_done(std::uint32_t job_id, wsd_scanto_status status)
{
    WSD_LOG(LOG_INFO, "WSD-SCANTO: \n\nScan from host has been %s, scan_id=%d status=%d\n\n",
            wsd_scanto_status_text(status), job_id, status);
}

std::string wsd_scan_new_dev_scan_id()
{
    char text[32];
    // The number is padded to ten digits, so 7 gives "DevScanID: 0000000007": 21 characters, which
    // fit.
    std::snprintf(text, sizeof text, "DevScanID: %010u", scanto.next_scan_id++);
    return text;
}

bool begin(wsd_scanto_callback done)
{
    mutex_guard guard{scanto.lock};
    if (scanto.wsd_scan_scanner_busy)
        return false;
    scanto.wsd_scan_scanner_busy = true;
    scanto.job_id = 0;
    scanto.done = done;
    scanto.wsd_dev_scan_id = wsd_scan_new_dev_scan_id();
    // Left over when a computer answered between the timeout and end_waiting(): its job was taken,
    // but the signal wasn't. If it stayed, the next wait would end at once without a job.
    while (tx_semaphore_get(scanto.answered, TX_NO_WAIT) == TX_SUCCESS) {
        // An answer that came too late.
    }
    return true;
}

// The job's id, or 0 when no computer has answered. One that still does gets its scan, but nobody
// here waits for it any more.
std::uint32_t end_waiting()
{
    // Goes by job_id and not by the result of the wait, so an answer just after the timeout still
    // counts. Clearing the flag under the same lock makes wsd_scanto_take_job() ignore later ones.
    mutex_guard guard{scanto.lock};
    if (scanto.job_id == 0)
        scanto.wsd_scan_scanner_busy = false;
    return scanto.job_id;
}

}  // namespace

const char *wsd_scanto_status_text(wsd_scanto_status status)
{
    // In the order of wsd_scanto_status, whose values are the indexes: timed_out is 2.
    constexpr const char *texts[] = {"completed", "cancelled", "timed out", "aborted"};
    return texts[static_cast<std::size_t>(status)];
}

std::uint32_t wsd_scanto_start_scan(wsd_handle service, wsd_scanto_callback done)
{
    std::optional<wsd_scan_dest_t> destination = wsd_scanto_find_destination(service);
    if (!destination) {
        WSD_LOG(LOG_INFO,
                "WSD-SCANTO: %s: service_handle is invalid, Scan from the CP has failed\n",
                __func__);
        return 0;
    }
    // Must come before the event is posted, or a quick answer would find the old identifier and be
    // ignored.
    if (!begin(done)) {
        WSD_LOG(LOG_INFO,
                "WSD-SCANTO: %s: wsd_scan_scanner_busy=true, Scan from the CP has failed\n",
                __func__);
        return 0;
    }
    wsd_scan_post_scan_available(destination->address, destination->client_context,
                                 scanto.wsd_dev_scan_id);
    WSD_LOG(LOG_INFO, "WSD-SCANTO: %s: Tick=%d Waiting for wsd_scanto_semaphore\n", __func__,
            tx_time_get());
    tx_status result = tx_semaphore_get(scanto.answered, longest_wait_ticks);
    std::uint32_t job_id = end_waiting();
    WSD_LOG(LOG_INFO,
            job_id == 0 ? "WSD-SCANTO: %s: Tick=%d Could not get wsd_scanto_semaphore retval=%u\n"
                        : "WSD-SCANTO: %s: Tick=%d Got wsd_scanto_semaphore retCode=%u\n",
            __func__, tx_time_get(), result);
    if (job_id == 0)
        WSD_LOG(LOG_INFO, "WSD-SCANTO: %s: Scan from the CP has failed\n", __func__);
    return job_id;
}

int wsd_scanto_cancel_job(std::uint32_t job_id)
{
    return wsd_scan_cancel_job(job_id);
}

int wsd_scanto_cancel_current()
{
    // This is the job started last by any client, not only one started at the printer.
    return wsd_scan_cancel_job(wsd_scan_get_current_job_id());
}

// --- for the scan service

bool wsd_scanto_is_current(std::string_view scan_identifier)
{
    mutex_guard guard{scanto.lock};
    return scan_identifier == scanto.wsd_dev_scan_id;
}

void wsd_scanto_take_job(std::string_view scan_identifier, std::uint32_t job_id)
{
    mutex_guard guard{scanto.lock};
    // Only the first answer to the newest event counts, and only while a start is under way.
    if (!scanto.wsd_scan_scanner_busy || scanto.job_id != 0 ||
        scan_identifier != scanto.wsd_dev_scan_id)
        return;
    scanto.job_id = job_id;
    tx_semaphore_put(scanto.answered);
}

void wsd_scanto_scan_done(wsd_scanto_status status, std::uint32_t job_id)
{
    // Jobs that weren't started at the printer end here too, and are just logged.
    wsd_scanto_callback done = wsd_scanto_log_done;
    {
        mutex_guard guard{scanto.lock};
        if (scanto.wsd_scan_scanner_busy && scanto.job_id == job_id) {
            done = scanto.done;
            scanto.wsd_scan_scanner_busy = false;
        }
    }
    // Called without the lock, so that a slow callback doesn't hold up other threads that need it.
    done(job_id, status);
}
