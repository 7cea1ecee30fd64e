// The data queue of scan jobs.
#include "common/services/jobs/smjob_scan.h"

#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_table.h"

namespace {

constexpr std::uint32_t queue_changed = 0x1;

smjob_job_entry *find_scan_job(std::uint32_t job_id)
{
    smjob_job_entry *job = smjob_mgr_get_sm_job(job_id);
    return job && job->scan ? job : nullptr;
}

mem_owner<smjob_buf_node_t> take_node(smjob_scan_job &scan)
{
    return mem_owner<smjob_buf_node_t>{
        static_cast<smjob_buf_node_t *>(ATRemoveHeadList(&scan.data_queue))};
}

// With SMJOB_WOULD_BLOCK it stores the flags to wait for. They are null at the first call.
int take_data(std::uint32_t job_id, void **data, std::int32_t *length, tx_event_flags **changed)
{
    const bool has_waited = *changed;
    constexpr const char *operation = "smjob_retrieve_image";
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job) {
        SMJOB_LOG(LOG_INFO, "SMJOB: %s: Failure getting sm_job for job_id = %ld \n", operation,
                  job_id);
        return SMJOB_FAIL;
    }
    if (mem_owner<smjob_buf_node_t> node = take_node(*job->scan)) {
        if (!node->data)
            SMJOB_LOG(LOG_DEBUG, "SMJOB: %s: got EOF (end of page)\n", operation);
        *data = node->data.release();
        *length = static_cast<std::int32_t>(node->len);
        return SMJOB_OK;
    }
    if (!job->data_done) {
        *changed = &job->scan->changed;
        tx_event_flags_set(**changed, ~queue_changed, TX_AND);
        return SMJOB_WOULD_BLOCK;
    }
    if (job->job_status.state != SMJOB_STATE_COMPLETED) {
        SMJOB_LOG(LOG_DEBUG,
                  has_waited ? "SMJOB: %s: got ABORT (while blocked on read)\n"
                             : "SMJOB: %s: got ABORT\n",
                  operation);
        return SMJOB_ABORTED;
    }
    SMJOB_LOG(LOG_DEBUG,
              has_waited ? "SMJOB: %s: got EOF (while blocked on read)\n"
                         : "SMJOB: %s: got EOF (final)\n",
              operation);
    *length = 0;
    return SMJOB_OK;
}

}  // namespace

smjob_scan_job::smjob_scan_job()
{
    ATInitList(&data_queue);
    tx_event_flags_create(changed, "sm_scan_job");
}

smjob_scan_job::~smjob_scan_job()
{
    discard_data();
    tx_event_flags_delete(changed);
}

void smjob_scan_job::discard_data()
{
    while (take_node(*this)) {
    }
}

int smjob_scan_queue_data(std::uint32_t job_id, void *data, std::uint32_t length)
{
    mem_owner<void> buffer{data};
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job || job->data_done)
        return SMJOB_FAIL;
    auto *node = new (mem_system) smjob_buf_node_t{{}, nullptr, data ? length : 0};
    if (!node)
        return SMJOB_FAIL;
    node->data = std::move(buffer);
    ATInsertTailList(&job->scan->data_queue, node);
    tx_event_flags_set(job->scan->changed, queue_changed, TX_OR);
    smjob_mgr_report(*job, SMJOB_EVENT_SCAN_DATA_READY);
    return SMJOB_OK;
}

int smjob_scan_finish(std::uint32_t job_id, smjob_scan_end how)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = find_scan_job(job_id);
    if (!job || job->data_done)
        return SMJOB_FAIL;
    job->data_done = true;
    if (how != smjob_scan_end::completed)
        job->scan->discard_data();
    tx_event_flags_set(job->scan->changed, queue_changed, TX_OR);

    if (how == smjob_scan_end::completed)
        smjob_mgr_set_status(*job, SMJOB_STATE_COMPLETED, {});
    else if (how == smjob_scan_end::canceled)
        smjob_mgr_set_status(*job, SMJOB_STATE_CANCELED, {SMJOB_STATE_REASON_JOB_CANCELED_BY_USER});
    else
        smjob_mgr_set_status(*job, SMJOB_STATE_ABORTED, {SMJOB_STATE_REASON_ABORTED_BY_SYSTEM});
    return SMJOB_OK;
}

int smjob_retrieve_image(std::uint32_t job_id, void **data, std::int32_t *length,
                         std::int32_t timeout_ms)
{
    *data = nullptr;
    *length = -1;
    tx_event_flags *changed = nullptr;
    int result = take_data(job_id, data, length, &changed);
    if (result != SMJOB_WOULD_BLOCK || timeout_ms == 0)
        return result;
    // The job may be released during the wait, which ends it. So it is looked up again.
    std::uint32_t actual;
    tx_event_flags_get(*changed, queue_changed, TX_OR, &actual,
                       timeout_ms < 0 ? TX_WAIT_FOREVER : timeout_ms / TX_MSEC_PER_TICK);
    return take_data(job_id, data, length, &changed);
}
