/*
 * Gives the rest of the program its access to jobs and their documents, by id. The calls look the
 * job up under smjob_lock, usually through a locked_job, and leave the work to the job manager,
 * the print interface or the scan interface. smjob_create() enters a job in the table and starts
 * it if it is a scan; a print job gets its documents from smjob_add_document(). An id of 0 means
 * failure, or the end of a list. Some functions call others with the lock held, which works
 * because a ThreadX mutex can be taken again by its owner.
 */
#include "common/services/jobs/smjob.h"

#include <algorithm>
#include <utility>

#include "common/network/http/listener.h"
#include "common/services/jobs/smjob_cmd.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_mgr.h"
#include "common/services/jobs/smjob_pif.h"
#include "common/services/jobs/smjob_scan.h"
#include "common/services/jobs/smjob_table.h"
#include "common/services/jobs/values/smjob_oids.h"
#include "common/services/jobs/values/smjob_values.h"

namespace {

// Holds the module's lock and, if the id is known, the job.
class locked_job {
public:
    // The default argument is evaluated at the call, so the log names the function that looked for
    // the job.
    explicit locked_job(std::uint32_t job_id, const char *caller = __builtin_FUNCTION())
        : job_{smjob_mgr_get_sm_job(job_id)}
    {
        if (!job_)
            SMJOB_LOG(LOG_INFO, "SMJOB: %s: Failure getting sm_job for job_id = %ld \n", caller,
                      job_id);
    }

    explicit operator bool() const { return job_; }
    smjob_job_entry &operator*() const { return *job_; }
    smjob_job_entry *operator->() const { return job_; }

private:
    // Has to be declared before job_: members are initialised in this order, so the lock is held
    // before the lookup and for as long as the pointer is in use.
    mutex_guard guard_{smjob_lock};
    smjob_job_entry *job_;
};

// Null when memory is short.
mem_owner<smjob_job_entry> new_job(const smjob_job_ticket &ticket, smjob_status_func_t status_func,
                                   std::uint32_t event_mask, void *user)
{
    mem_owner<smjob_job_entry> job{new (mem_system)
                                       smjob_job_entry{ticket, status_func, event_mask, user}};
    // Only a scan job gets the scan part. Other functions here test job->scan to tell the two
    // kinds apart.
    if (!job || ticket.job_type == SMJOB_TYPE_PRINT)
        return job;
    job->scan = mem_owner<smjob_scan_job>{new (mem_system) smjob_scan_job};
    if (!job->scan) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s: Failed to allocate job context\n", __func__);
        return nullptr;
    }
    return job;
}

std::uint32_t add_job(mem_owner<smjob_job_entry> job)
{
    // The lock is released on return, so smjob_create() starts the scan without holding it.
    mutex_guard guard{smjob_lock};
    return smjob_mgr_add_job(std::move(job), smjob_multiple_operation_timeout_s);
}

int smjob_mgr_cancel_job(smjob_job_entry &job, smjob_reason_t reason)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s: enter ...\n", __func__);
    // The job being printed can only be asked to stop, so its state isn't changed here and the
    // caller learns that the cancel is pending. Any other job is cancelled and done at once.
    if (job.id() == smjob_pif_get_cur_job_id())
        return smjob_pif_cancel_job() == SMJOB_OK ? SMJOB_CANCEL_PENDING : SMJOB_FAIL;
    smjob_mgr_set_status(job, SMJOB_STATE_CANCELED, {reason});
    smjob_mgr_job_done(job);
    return SMJOB_OK;
}

template <typename Condition>
const smjob_doc_handle *document_after(const smjob_job_entry &job, Condition is_wanted)
{
    // Finds the first document that fits and returns the one behind it. Null means that none fits
    // or that the match is the last one.
    const smjob_doc_handle *document = job.sm_doc.get();
    while (document && !is_wanted(*document))
        document = document->next.get();
    return document ? document->next.get() : nullptr;
}

const smjob_doc_handle *find_document(std::uint32_t doc_id, const char *caller)
{
    // The caller has to hold smjob_lock for as long as it uses the result, which belongs to the
    // table.
    const smjob_doc_handle *document = smjob_mgr_get_doc_handle(doc_id);
    if (!document)
        SMJOB_LOG(LOG_INFO, "SMJOB: %s: Failure getting doc_handle for doc_id = %ld \n", caller,
                  doc_id);
    return document;
}

}  // namespace

void smjob_init()
{
    smjob_table_init();
    smjob_oids_init();
    smjob_cmd_init();
    smjob_pif_init("smjob_pif");
    smjob_sif_init();
    smjob_mgr_init("smjob_mgr");
}

// --- a job's life

bool smjob_job_slot_available()
{
    mutex_guard guard{smjob_lock};
    return smjob_mgr_make_room();
}

std::uint32_t smjob_create(const smjob_job_ticket *ticket, smjob_status_func_t job_status_func,
                           std::uint32_t event_mask, void *user)
{
    // Types such as SMJOB_TYPE_FAXOUT are refused here, so what isn't a print job further down is
    // a scan.
    if (ticket->job_type != SMJOB_TYPE_PRINT && ticket->job_type != SMJOB_TYPE_SCAN) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s: Unsupported job type %d\n", __func__, ticket->job_type);
        return 0;
    }
    mem_owner<smjob_job_entry> job = new_job(*ticket, job_status_func, event_mask, user);
    if (!job) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s:  Failure to allocate memory for smjob or its components \n",
                  __func__);
        return 0;
    }
    std::uint32_t job_id = add_job(std::move(job));
    // A scan that couldn't start still keeps its id. smjob_sif_start_scan() has finished the job
    // by then, and the creator finds the reason in its status.
    if (job_id == 0)
        SMJOB_LOG(LOG_INFO,
                  ticket->job_type == SMJOB_TYPE_SCAN ? "SMJOB: %s:  Failure to add scan job\n"
                                                      : "SMJOB: %s:  Failure to add job\n",
                  __func__);
    else if (ticket->job_type == SMJOB_TYPE_SCAN && smjob_sif_start_scan(job_id) != SMJOB_OK)
        SMJOB_LOG(LOG_ERR, "SMJOB: %s: start_scan operation failed\n", __func__);
    return job_id;
}

int smjob_await_document(std::uint32_t job_id, const tm_sockaddr &host)
{
    locked_job job{job_id};
    if (!job)
        return SMJOB_FAIL;
    job->host = host;
    // The job may have been given to another client, so the loss of an earlier one no longer
    // counts.
    job->has_lost_host = false;
    std::erase(job->watchers, host);  // it can't ask until it is answered
    smjob_mgr_await_document(*job);
    return SMJOB_OK;
}

std::uint32_t smjob_add_document(std::uint32_t job_id, const smjob_doc_ticket *ticket,
                                 bool last_document)
{
    // Made with id 0, as the manager gives the real one. If the job is refused below, the document
    // is freed on return.
    mem_owner<smjob_doc_handle> document{new (mem_system) smjob_doc_handle{0, *ticket}};
    if (!document) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s:  Failure to allocate memory for doc_handle \n", __func__);
        return 0;
    }
    locked_job job{job_id};
    // Documents are taken only while the job is held.
    if (!job || job->job_status.state != SMJOB_STATE_PENDING_HELD) {
        SMJOB_LOG(LOG_INFO, "SMJOB: %s: Invalid sm_job pointer provided \n", __func__);
        return 0;
    }
    std::uint32_t doc_id = smjob_mgr_add_document(*job, std::move(document), last_document);
    // The manager is told of the job when its last document is in, not for each one.
    if (last_document)
        smjob_mgr_notify_new_job();
    return doc_id;
}

int smjob_notify_recv_data_ready(std::uint32_t job_id)
{
    locked_job job{job_id};
    if (!job)
        return SMJOB_FAIL;
    // A scan job gets no data from its creator.
    if (job->scan) {
        SMJOB_LOG(LOG_ERR, "SMJOB: %s: invalid job type for job_id = %ld \n", __func__, job_id);
        return SMJOB_FAIL;
    }
    return smjob_pif_notify_recv_data_ready(job_id);
}

int smjob_cancel(std::uint32_t job_id)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOB: %s - Job ID = %d\n", __func__, job_id);
    {
        // The lock has to be released before smjob_sif_cancel_scan(). That takes the scan's own
        // lock, and network_scan::begin() takes the two in the opposite order when it asks for the
        // user data, so holding both here could deadlock.
        locked_job job{job_id};
        if (!job || job->is_finished())
            return SMJOB_FAIL;
        if (!job->scan)
            return smjob_mgr_cancel_job(*job, SMJOB_STATE_REASON_JOB_CANCELED_BY_USER);
    }
    smjob_sif_cancel_scan(job_id);
    // A scan's cancel is reported as done, while a print job's may still be pending.
    return SMJOB_OK;
}

void smjob_detach(std::uint32_t job_id)
{
    {
        locked_job job{job_id};
        if (!job)
            return;
        // The creator's function and data are removed before any status changes below, so neither
        // is used for those.
        job->job_status_func = nullptr;
        job->user = nullptr;
        // A scan goes on without its creator.
        if (job->scan)
            return;
        // No more data will come, so an incomplete document is marked as finished with an error.
        if (!job->data_done) {
            job->data_done = true;
            job->receive_error = true;
        }
        if (!http_listener_has_client(job->host))
            job->has_lost_host = true;
        // A job that isn't being printed has nobody else to end it, so that is done here. One that
        // has already finished keeps its state.
        if (job_id != smjob_pif_get_cur_job_id()) {
            if (!job->is_finished()) {
                smjob_mgr_set_status(
                    *job, SMJOB_STATE_ABORTED,
                    {SMJOB_STATE_REASON_ABORTED_BY_SYSTEM, SMJOB_STATE_REASON_DOC_TRANSFER_ERROR});
                smjob_mgr_job_done(*job);
            }
            return;
        }
        // The print interface may be waiting for the creator's answer.
        smjob_pif_notify_recv_data_ready(job_id);
    }
    // Reached only for the job being printed, and after this function has released the lock. A
    // caller that holds the lock itself must not get here, as it would keep it during the wait;
    // smjob_abort_if_host_lost() depends on that.
    smjob_pif_wait_for_receive();
}

// --- queries

int smjob_get_status(std::uint32_t job_id, smjob_job_status *status)
{
    SMJOB_LOG(LOG_DEBUG_H, "SMJOB: ==>%s (job %d)\n", __func__, job_id);
    locked_job job{job_id};
    if (!job)
        return SMJOB_FAIL;
    *status = job->job_status;
    SMJOB_LOG(LOG_DEBUG_H, "SMJOB: %s: job %d: state=%d num_reasons=%d\n", __func__, job_id,
              status->state, status->num_reasons);
    for (std::uint32_t i = 0; i < status->num_reasons; ++i)
        SMJOB_LOG(LOG_DEBUG_H, "SMJOB: %s:    reason[%d]=%d\n", __func__, i, status->reasons[i]);
    return SMJOB_OK;
}

int smjob_get_ticket(std::uint32_t job_id, smjob_job_ticket *ticket)
{
    // If the job is unknown, the caller's ticket stays untouched.
    locked_job job{job_id};
    if (job)
        *ticket = job->job_ticket;
    return job ? SMJOB_OK : SMJOB_FAIL;
}

void smjob_set_host_lost(std::uint32_t job_id, const tm_sockaddr &host)
{
    // Another client may have taken over the job through smjob_await_document(), and then the loss
    // of the former one doesn't matter.
    if (locked_job job{job_id}; job && job->host == host)
        job->has_lost_host = true;
}

void smjob_abort_if_host_lost(std::uint32_t job_id)
{
    locked_job job{job_id};
    // The print interface doesn't have a job that waits for its document, so this returns at once.
    if (job && job->has_lost_host && job->job_status.state == SMJOB_STATE_PENDING_HELD)
        smjob_detach(job_id);
}

void smjob_add_watcher(std::uint32_t job_id, const tm_sockaddr &client)
{
    locked_job job{job_id};
    if (!job)
        return;
    // Removes the client itself, so it is listed once, and those whose connection is gone, so the
    // list doesn't grow with them.
    std::erase_if(job->watchers, [&](const tm_sockaddr &each) {
        return each == client || !http_listener_has_client(each);
    });
    job->watchers.push_back(client);
}

void smjob_set_end_known(std::uint32_t job_id, const tm_sockaddr &client)
{
    locked_job job{job_id};
    if (!job)
        return;
    job->is_end_known = true;
    std::erase(job->watchers, client);
}

bool smjob_is_end_known(std::uint32_t job_id)
{
    locked_job job{job_id};
    // An unknown job counts as known to have ended. Otherwise somebody must have been told and no
    // connected watcher may be left: with A told and B still connected it is false, and once B
    // disconnects it is true.
    return !job ||
           (job->is_end_known && std::ranges::none_of(job->watchers, http_listener_has_client));
}

void smjob_set_failure_told(std::uint32_t job_id, const tm_sockaddr &client)
{
    if (locked_job job{job_id})
        job->told_of_failure = client;
}

bool smjob_tell_lost_host(std::uint32_t job_id, const tm_sockaddr &client)
{
    locked_job job{job_id};
    // True just once for each loss, since the mark is cleared below. A completed job has no
    // failure to tell.
    if (!job || job->job_status.state == SMJOB_STATE_COMPLETED || !job->has_lost_host)
        return false;
    job->has_lost_host = false;
    std::erase(job->watchers, client);
    // Kept for smjob_take_failure_told(), which finds the job by this client.
    job->told_of_failure = client;
    return true;
}

std::uint32_t smjob_take_failure_told(const tm_sockaddr &client)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry *job = smjob_mgr_next_job(smjob_list::history, nullptr);
    // A job that nobody was told about holds no address and so equals no client.
    while (job && job->told_of_failure != client)
        job = smjob_mgr_next_job(smjob_list::history, job);
    if (!job)
        return 0;
    // Cleared so that the same failure isn't taken twice. If several jobs match, the next call
    // finds the next one.
    job->told_of_failure.reset();
    return job->id();
}

int smjob_set_job_user_data(std::uint32_t job_id, void *user)
{
    locked_job job{job_id};
    if (job)
        job->user = user;
    return job ? SMJOB_OK : SMJOB_FAIL;
}

void *smjob_get_job_user_data(std::uint32_t job_id)
{
    locked_job job{job_id};
    // Gives the creator's own pointer, not a copy, so what it points to has to outlive its use.
    // network_scan::begin() reads the scan settings this way.
    return job ? job->user : nullptr;
}

std::uint32_t smjob_get_next(std::uint32_t job_id)
{
    SMJOB_LOG(LOG_DEBUG_H, "SMJOB: %s: start = %d\n", __func__, job_id);
    mutex_guard guard{smjob_lock};
    // 0 starts at the head of the list. An unknown id or that of a scan job gives 0, which looks
    // like the end of the list.
    const smjob_job_entry *job = job_id != 0 ? smjob_mgr_get_sm_job(job_id) : nullptr;
    if (job_id != 0 && (!job || job->scan))
        return 0;
    const smjob_job_entry *next = smjob_mgr_next_job(smjob_list::history, job);
    std::uint32_t next_id = next ? next->id() : 0;
    SMJOB_LOG(LOG_DEBUG_H, "SMJOB: %s: exit - %d\n", __func__, next_id);
    return next_id;
}

std::uint32_t smjob_get_next_of_type(std::uint32_t job_id, smjob_type_t type)
{
    // Held over the whole search, so the job that smjob_get_next() has found is still there when
    // its type is read without a null check.
    mutex_guard guard{smjob_lock};
    do
        job_id = smjob_get_next(job_id);
    while (job_id != 0 && smjob_mgr_get_sm_job(job_id)->job_ticket.job_type != type);
    return job_id;
}

std::uint32_t smjob_get_next_print_job(std::uint32_t job_id)
{
    return smjob_get_next_of_type(job_id, SMJOB_TYPE_PRINT);
}

std::uint32_t smjob_get_next_faxout_job(std::uint32_t job_id)
{
    return smjob_get_next_of_type(job_id, SMJOB_TYPE_FAXOUT);
}

std::uint32_t smjob_get_active_job_count(smjob_type_t type)
{
    mutex_guard guard{smjob_lock};
    return smjob_mgr_count_unfinished(type);
}

// --- documents

std::uint32_t smjob_get_num_documents(std::uint32_t job_id)
{
    locked_job job{job_id};
    return job ? job->job_status.num_documents : 0;
}

std::uint32_t smjob_get_next_document(std::uint32_t job_id, std::uint32_t doc_id)
{
    locked_job job{job_id};
    if (!job)
        return 0;
    // With documents 5 and 6, 5 gives 6, while 6 and an unknown 9 both give 0; the log line below
    // covers both.
    if (auto *next = document_after(*job, [=](auto &document) { return document.id == doc_id; }))
        return next->id;
    SMJOB_LOG(LOG_INFO,
              job->sm_doc ? "SMJOB: %s: Either no matching doc_id found, or it was found at end of "
                            "list = %ld \n"
                          : "SMJOB: %s: No docs added to the job yet = %ld \n",
              __func__, job_id);
    return 0;
}

int smjob_get_document_status(std::uint32_t doc_id, std::uint32_t *status)
{
    mutex_guard guard{smjob_lock};
    const smjob_doc_handle *document = find_document(doc_id, __func__);
    if (document)
        *status = document->id;
    return document ? SMJOB_OK : SMJOB_FAIL;
}

int smjob_get_document_ticket(std::uint32_t doc_id, smjob_doc_ticket *ticket)
{
    mutex_guard guard{smjob_lock};
    const smjob_doc_handle *document = find_document(doc_id, __func__);
    if (document)
        *ticket = document->doc_ticket;
    return document ? SMJOB_OK : SMJOB_FAIL;
}

const smjob_doc_ticket *smjob_get_first_doc_ticket(std::uint32_t job_id)
{
    locked_job job{job_id};
    // Points into the job's document, so it is valid only as long as the job keeps that document.
    return job && job->sm_doc ? &job->sm_doc->doc_ticket : nullptr;
}

const smjob_doc_ticket *smjob_get_next_doc_ticket(std::uint32_t job_id,
                                                  const smjob_doc_ticket *ticket)
{
    locked_job job{job_id};
    // Compares addresses, not contents. The ticket has to be a pointer from this function or
    // smjob_get_first_doc_ticket(); a copy from smjob_get_document_ticket() matches nothing and
    // gives null.
    auto has_ticket = [=](auto &document) { return &document.doc_ticket == ticket; };
    const smjob_doc_handle *next = job ? document_after(*job, has_ticket) : nullptr;
    return next ? &next->doc_ticket : nullptr;
}
