// The states and the data of scan jobs.
#include "common/services/jobs/smjob_scan.h"

#include "common/base/debug/assert.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_table.h"

namespace {

// An id of a print job gives null, just like an unknown one, so callers may use job->scan
// untested. The pointer is good only while the lock is held.
smjob_job_entry *find_scan_job(std::uint32_t job_id)
{
    smjob_job_entry *job = smjob_mgr_get_sm_job(job_id);
    return job && job->scan ? job : nullptr;
}

// Rounds down, so a timeout shorter than a tick doesn't wait at all.
std::uint32_t to_ticks(std::int32_t timeout_ms)
{
    return timeout_ms < 0 ? TX_WAIT_FOREVER
                          : static_cast<std::uint32_t>(timeout_ms) / TX_MSEC_PER_TICK;
}

// Looks the job up by its id once more, because the reader has waited without the lock and the
// entry may be gone.
void end_job_when_fetched(std::uint32_t job_id)
{
    mutex_guard guard{smjob_lock};
    if (smjob_job_entry *job = find_scan_job(job_id))
        smjob_scan_end_when_fetched(*job);
}

}  // namespace

std::shared_ptr<page_queue> smjob_scan_pages(std::uint32_t job_id)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    DBG_ASSERT_VALUE(job, job_id);
    // Points to the queue but shares ownership of the whole smjob_scan_job, so the queue outlives
    // the job's entry.
    return {job->scan, &job->scan->pages};
}

void smjob_scan_report_data(std::uint32_t job_id)
{
    mutex_guard guard{smjob_lock};
    if (const smjob_job_entry *job = find_scan_job(job_id); job && job->scan->pages.size() > 0)
        smjob_mgr_report(*job, SMJOB_EVENT_SCAN_DATA_READY);
}

// --- states

void smjob_scan_begins(std::uint32_t job_id)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job || job->is_finished())
        return;
    smjob_mgr_set_status(*job, SMJOB_STATE_PROCESSING, {});
}

void smjob_scan_page_done(std::uint32_t job_id)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job || job->is_finished())
        return;
    // The counter goes first, so that a creator told of the state reads the new number. For a
    // second page in a row the state is the same, and only the counter gives an event.
    smjob_mgr_set_counters(*job, 0, job->job_status.sheets_completed + 1);
    smjob_mgr_set_status(*job, SMJOB_STATE_PAGE_DONE, {});
}

int smjob_scan_finish(std::uint32_t job_id, scan_end how, smjob_reason_t reason)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job || job->is_finished())
        return SMJOB_FAIL;
    if (how == scan_end::completed) {
        job->scan->pages.end(how);
        smjob_mgr_set_status(*job, SMJOB_STATE_PROCESSING, {SMJOB_STATE_REASON_JOB_OUTGOING});
        // The client may have fetched everything before the scan was declared complete; no later
        // page end would finish the job then.
        smjob_scan_end_when_fetched(*job);
        return SMJOB_OK;
    }
    job->scan->pages.abandon(how);
    smjob_mgr_set_status(
        *job, how == scan_end::cancelled ? SMJOB_STATE_CANCELED : SMJOB_STATE_ABORTED, {reason});
    return SMJOB_OK;
}

bool smjob_scan_end_when_fetched(smjob_job_entry &job)
{
    if (job.is_finished())
        return true;
    page_queue &pages = job.scan->pages;
    if (!pages.has_ended())
        return false;
    // Comes before the test for a used-up queue, so that pages that have waited too long end the
    // job in this same call.
    pages.give_up_if_unread();
    if (!pages.is_used_up())
        return false;
    page_piece job_end = pages.take(TX_NO_WAIT);
    if (job_end.how == scan_end::completed)
        smjob_mgr_set_status(job, SMJOB_STATE_COMPLETED, {});
    else
        smjob_mgr_set_status(job, SMJOB_STATE_ABORTED, {SMJOB_STATE_REASON_DOC_TIMEOUT_ERROR});
    return true;
}

// --- the reader

int smjob_retrieve_image(std::uint32_t job_id, void **data, std::int32_t *length,
                         std::int32_t timeout_ms)
{
    *data = nullptr;
    *length = -1;
    // Keeps the queue alive during the wait below, when another job may take the slot and delete
    // this entry.
    std::shared_ptr<smjob_scan_job> scan;
    {
        mutex_guard guard{smjob_lock};
        smjob_job_entry *job = find_scan_job(job_id);
        if (!job) {
            SMJOB_LOG(LOG_INFO, "SMJOB: %s: Failure getting sm_job for job_id = %ld \n", __func__,
                      job_id);
            return SMJOB_FAIL;
        }
        scan = job->scan;
    }
    // Waits without the lock, which smjob_scan_report_data() and smjob_scan_finish() need
    // meanwhile.
    page_piece piece = scan->pages.take(to_ticks(timeout_ms));
    if (piece.kind == page_piece::nothing)
        return SMJOB_WOULD_BLOCK;
    // This may have been the last page, so the job can finish now, without another call from the
    // client.
    if (piece.kind == page_piece::page_end) {
        end_job_when_fetched(job_id);
        SMJOB_LOG(LOG_DEBUG, "SMJOB: %s: got EOF (end of page)\n", __func__);
    }
    // The caller owns the buffer from here on, and frees it with mem_free(). A page's end comes
    // this way too, with length 0.
    if (piece.kind != page_piece::job_end) {
        *data = piece.bytes.release();
        *length = static_cast<std::int32_t>(piece.length);
        return SMJOB_OK;
    }
    if (piece.how != scan_end::completed) {
        SMJOB_LOG(LOG_DEBUG, "SMJOB: %s: got ABORT\n", __func__);
        return SMJOB_ABORTED;
    }
    SMJOB_LOG(LOG_DEBUG, "SMJOB: %s: got EOF (final)\n", __func__);
    *length = 0;
    return SMJOB_OK;
}
