#include "common/services/jobs/smjob_mgr.h"

#include "common/base/observer/observer.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/threads/net_thread.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_pif.h"
#include "common/services/jobs/smjob_table.h"
#include "common/system/pipes/host_patience.h"

namespace {

constexpr std::uint32_t observer_key = 0x736D6D6A;  // "smmj"
constexpr std::uint32_t job_done = 0x1;
constexpr std::uint32_t new_job = 0x2;

struct {
    tx_thread thread;
    tx_event_flags events{.name = "g_smjob_mgr_event_flags"};
    bool is_print_disabled = false;
} mgr;

void wait_for(std::uint32_t event)
{
    std::uint32_t actual;
    tx_status tx_retcode =
        tx_event_flags_get(mgr.events, event, TX_OR_CLEAR, &actual, TX_WAIT_FOREVER);
    DBG_ASSERT_VALUE(tx_retcode == TX_SUCCESS, tx_retcode);
}

void smjob_mgr_job_done_cb(Observer_t *, Subject_t *)
{
    tx_event_flags_set(mgr.events, job_done, TX_OR);
}

// Returns the job's id, or 0 when there is nothing to start. The lock is held throughout, so that a
// cancel finds the job either in the queue or in the print interface.
std::uint32_t start_next_job()
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = smjob_mgr_next_job(smjob_list::print_queue, nullptr);
    if (!job || mgr.is_print_disabled)
        return 0;
    SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s - starting a new print job %d.\n", __func__, job->id());
    ATRemoveEntryList(&job->queue_link);
    smjob_pif_start_job(*job);
    return job->id();
}

void smjob_mgr_loop(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        std::uint32_t job_id = start_next_job();
        if (job_id == 0) {
            SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s - waiting for a new print job to show up.\n\n",
                      __func__);
            wait_for(new_job);
            continue;
        }
        SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s - printer now has job: %d.\n", __func__, job_id);
        wait_for(job_done);
        SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s - got the print job done event for job: %d\n", __func__,
                  job_id);
    }
}

}  // namespace

void smjob_mgr_init(const char *name)
{
    Observer_t *smjob_pif_job_done_observer = observer_create(observer_key, smjob_mgr_job_done_cb);
    DBG_ASSERT(smjob_pif_job_done_observer);
    smjob_pif_attach_done_observer(smjob_pif_job_done_observer);
    // Asked without the lock: host_patience.h says why that is safe.
    host_places::printer.watch(
        [] { return smjob_mgr_next_job(smjob_list::print_queue, nullptr) != nullptr; });
    net_check_created("SMJOBMGR", name, threads_start(mgr.thread, name, smjob_mgr_loop));
}

void smjob_mgr_notify_new_job()
{
    tx_event_flags_set(mgr.events, new_job, TX_OR);
}

void smjob_mgr_disable_print()
{
    mgr.is_print_disabled = true;
}

void smjob_mgr_enable_print()
{
    mgr.is_print_disabled = false;
    smjob_mgr_notify_new_job();
}

bool smjob_mgr_is_print_disabled()
{
    return mgr.is_print_disabled;
}
