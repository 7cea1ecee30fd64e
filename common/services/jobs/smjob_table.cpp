/*
 * Keeps the records of all jobs and moves them through their lives. smjob_mgr_add_job() gives a
 * job its id and slot; a print job then waits for its documents, joins the print queue with the
 * last one, and leaves slot and queue in smjob_mgr_job_done(), after which only the history holds
 * it until a purge deletes it. Deadlines have no timer: they are checked when other calls pass by,
 * such as those that add or count jobs. Status changes are compared with the old values, and the
 * creator hears of the differences.
 */
#include "common/services/jobs/smjob_table.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_scan.h"
#include "common/system/pipes/host_patience.h"
#include "kits/board/entropy.h"

// Priority inheritance keeps threads of middling priority from holding up a low one that has the
// lock while a high one waits for it.
tx_mutex smjob_lock{.name = "smjob", .inherit = true};

namespace {

// The job table.
struct {
    smjob_job_entry *job_entry_list[smjob_slots] = {};
    ATLISTENTRY history;
    ATLISTENTRY print_queue;
    std::uint32_t first_job_id;
    std::uint32_t next_job_id;
    std::uint32_t next_doc_id = INITIAL_DOC_ID_VALUE;
} g_smjob_active_stack;

// Works for both lists, because each entry has a link of its own for either, and both links lead
// back to it.
smjob_job_entry *job_of(ATLISTENTRY *link)
{
    return link ? static_cast<smjob_link *>(link)->job : nullptr;
}

// Ids that are 256 apart share a slot: 5 and 261 both use slot 5. The occupant may thus be another
// job than the one asked for.
smjob_job_entry *&slot_of(std::uint32_t job_id)
{
    return g_smjob_active_stack.job_entry_list[job_id % smjob_slots];
}

// A finished scan job keeps its slot only until another job needs it.
bool is_free(const smjob_job_entry *occupant)
{
    return !occupant || (occupant->scan && occupant->is_finished());
}

std::uint32_t take_document_id()
{
    std::uint32_t id = g_smjob_active_stack.next_doc_id;
    g_smjob_active_stack.next_doc_id = id < MAX_DOC_ID_VALUE ? id + 1 : INITIAL_DOC_ID_VALUE;
    return id;
}

// Returns the next id whose slot is free. There must be a free slot.
std::uint32_t smjob_mgr_get_next_free_index()
{
    // Ids with taken slots are skipped for good: if only slot 7 is taken, 6 is followed by 8. A
    // table without a free slot would keep this loop running for ever, so smjob_mgr_make_room()
    // has to succeed first.
    for (;;) {
        if (std::uint32_t id = g_smjob_active_stack.next_job_id++; is_free(slot_of(id)))
            return id;
    }
}

// Searches the history from the newest job on.
smjob_job_entry *smjob_mgr_get_job_entry(std::uint32_t job_id)
{
    ATLISTENTRY *link = ATListTail(&g_smjob_active_stack.history);
    while (link && job_of(link)->id() != job_id)
        link = ATListPrev(&g_smjob_active_stack.history, link);
    return job_of(link);
}

void set_deadline(smjob_job_entry &job, std::uint32_t ticks)
{
    job.deadline = tx_time_get() + ticks;
}

// The signed difference stays right when the tick counter wraps: a deadline of 5 with the counter
// at 0xFFFFFFFB leaves 10. It holds for deadlines less than half the counter's range away.
std::int32_t ticks_left(const smjob_job_entry &job)
{
    return static_cast<std::int32_t>(job.deadline - tx_time_get());
}

// Releases finished jobs from the oldest on: those whose time is over, and what is too many.
void smjob_mgr_purge_history()
{
    int kept = ATListCount(&g_smjob_active_stack.history);
    smjob_job_entry *job = smjob_mgr_next_job(smjob_list::history, nullptr);
    // Looks only at what is older than the newest 61: of 70 entries at the 9 oldest, of 61 or
    // fewer at none.
    for (int older = kept - smjob_history_always_kept; older > 0; --older) {
        // Fetched first, since the link goes away with the job.
        smjob_job_entry *next = smjob_mgr_next_job(smjob_list::history, job);
        // A job that has finished may still be in use, until smjob_mgr_job_done() empties its slot.
        bool is_done = slot_of(job->id()) != job;
        // Above 512 entries age doesn't matter. As `kept` falls with each release, the loop
        // returns to the time limit once 512 are left.
        if (is_done && (kept > smjob_history_most || ticks_left(*job) < 0)) {
            ATRemoveEntryList(&job->history_link);
            mem_delete(job);
            --kept;
        }
        job = next;
    }
}

void stop_waiting_for_document(smjob_job_entry &job)
{
    // The status must be final before smjob_mgr_job_done(), which asserts it.
    smjob_mgr_set_status(job, SMJOB_STATE_CANCELED, {SMJOB_STATE_REASON_JOB_CANCELED_AT_DEVICE});
    smjob_mgr_job_done(job);
}

// Cancels the jobs whose documents haven't come in time.
void smjob_mgr_scan_stack()
{
    // Jobs that have some documents but not the last are still held, and are cancelled here too.
    // Slots are emptied during the walk, but the purge deletes only jobs that have left theirs, so
    // no pointer further on goes stale.
    for (smjob_job_entry *job : g_smjob_active_stack.job_entry_list) {
        if (job && job->job_status.state == SMJOB_STATE_PENDING_HELD && ticks_left(*job) <= 0)
            stop_waiting_for_document(*job);
    }
}

// Gives 0 for an empty slot, for a job that has a document and for one that isn't held, so that
// the search for the longest wait passes them over.
std::uint32_t ticks_without_document(const smjob_job_entry *job)
{
    bool is_empty = job && job->job_status.state == SMJOB_STATE_PENDING_HELD && !job->sm_doc;
    return is_empty ? tx_time_get() - job->created : 0;
}

// For when the table is full. Returns false when no job has waited for long enough.
bool free_oldest_empty_job()
{
    smjob_job_entry *oldest =
        *std::ranges::max_element(g_smjob_active_stack.job_entry_list, {}, ticks_without_document);
    // When no job is empty the search yields one with 0 ticks, which this test has to turn down;
    // it relies on a wanted wait above 0.
    if (ticks_without_document(oldest) < host_patience_in(host_stage::before_document).wanted)
        return false;
    stop_waiting_for_document(*oldest);
    return true;
}

}  // namespace

// Must run before anything else here: until then the list heads aren't set up, and the next id
// would be 0, which is no valid one.
void smjob_table_init()
{
    ATInitList(&g_smjob_active_stack.history);
    ATInitList(&g_smjob_active_stack.print_queue);
    // From the lower half, so that the ids never reach their end.
    g_smjob_active_stack.first_job_id = 1 + board_random_word() % (smjob_most_job_id / 2);
    g_smjob_active_stack.next_job_id = g_smjob_active_stack.first_job_id;
}

std::uint32_t smjob_first_job_id()
{
    return g_smjob_active_stack.first_job_id;
}

bool smjob_mgr_make_room()
{
    smjob_mgr_scan_stack();
    // A job that is still within its time is given up only if cancelling the late ones has left
    // the table full.
    return std::ranges::any_of(g_smjob_active_stack.job_entry_list, is_free) ||
           free_oldest_empty_job();
}

std::uint32_t smjob_mgr_add_job(mem_owner<smjob_job_entry> added, std::uint32_t document_wait_s)
{
    if (!smjob_mgr_make_room()) {
        SMJOB_LOG(LOG_INFO, "SMJOBMGR: %s: g_smjob_stack is full; can't accept more jobs \n",
                  __func__);
        return 0;
    }
    std::uint32_t id = smjob_mgr_get_next_free_index();
    smjob_job_entry &job = *added.release();
    job.created = tx_time_get();
    // Null unless a finished scan job still has the slot. Its reader and the scanner share the
    // smjob_scan_job, so the entry itself can go.
    smjob_job_entry *finished_scan = slot_of(id);
    slot_of(id) = &job;
    mem_delete(finished_scan);
    // Scan jobs get no deadline and no place in the history; their slot is the only way to find
    // them.
    if (job.scan) {
        job.job_status = {.job_id = id, .state = SMJOB_STATE_PENDING};
        return id;
    }
    job.job_status = {.job_id = id,
                      .state = SMJOB_STATE_PENDING_HELD,
                      .num_reasons = 1,
                      .reasons = {SMJOB_STATE_REASON_JOB_DATA_INSUFFICIENT}};
    set_deadline(job, document_wait_s * TX_TICKS_PER_SECOND);
    // The new job has its slot already, so the purge counts it but doesn't release it.
    ATInsertTailList(&g_smjob_active_stack.history, &job.history_link);
    smjob_mgr_purge_history();
    return id;
}

void smjob_mgr_await_document(smjob_job_entry &job)
{
    set_deadline(job, host_patience_in(host_stage::before_document).alone);
}

void smjob_mgr_drop_document(smjob_job_entry &job)
{
    // Each document owns the next, so this drops the whole chain.
    job.sm_doc.reset();
    job.job_status.num_documents = 0;
    job.data_done = false;
    job.receive_error = false;
    smjob_mgr_await_document(job);
    smjob_mgr_set_status(
        job, SMJOB_STATE_PENDING_HELD,
        {SMJOB_STATE_REASON_JOB_DATA_INSUFFICIENT, SMJOB_STATE_REASON_DOC_TRANSFER_ERROR});
}

std::uint32_t smjob_mgr_add_document(smjob_job_entry &job, mem_owner<smjob_doc_handle> document,
                                     bool last_doc)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBMGR: %s: last_doc = %s\n", __func__, last_doc ? "TRUE" : "FALSE");
    std::uint32_t id = document->id = take_document_id();
    // Walks along the owners instead of the documents, so that an empty chain needs no case of its
    // own: the walk ends at the null owner that takes the new document.
    mem_owner<smjob_doc_handle> *end = &job.sm_doc;
    while (*end)
        end = &(*end)->next;
    *end = std::move(document);
    ++job.job_status.num_documents;
    smjob_mgr_await_document(job);
    if (last_doc) {
        // Jobs line up in the order in which their documents are complete, not in that of their
        // ids.
        ATInsertTailList(&g_smjob_active_stack.print_queue, &job.queue_link);
        smjob_mgr_set_status(job, SMJOB_STATE_PENDING, {SMJOB_STATE_REASON_JOB_QUEUED});
    }
    return id;
}

// The purge at the end may release this very job when the history is too long, so callers must not
// use it afterwards. Jobs cancelled while they wait for documents come here without having been in
// the print queue.
void smjob_mgr_job_done(smjob_job_entry &job)
{
    DBG_ASSERT(job.is_finished() && slot_of(job.id()) == &job);
    ATRemoveEntryList(&job.queue_link);
    slot_of(job.id()) = nullptr;
    set_deadline(job, smjob_history_s * TX_TICKS_PER_SECOND);
    smjob_mgr_purge_history();
}

void smjob_mgr_set_status(smjob_job_entry &job, smjob_state_t state, smjob_reasons reasons)
{
    DBG_ASSERT(reasons.size() <= SMJOB_MAX_STATE_REASONS);
    smjob_job_status &status = job.job_status;
    const smjob_job_status before = status;
    status.state = state;
    status.num_reasons = reasons.size();
    // Clears the whole array, so that going from two reasons to one leaves no old reason behind
    // and counts as a change. The order of the reasons counts too.
    std::ranges::fill(status.reasons, SMJOB_STATE_REASON_UNKNOWN);
    std::ranges::copy(reasons, status.reasons);

    std::uint32_t events = 0;
    if (state != before.state)
        events |= SMJOB_EVENT_STATE;
    if (!std::ranges::equal(status.reasons, before.reasons))
        events |= SMJOB_EVENT_STATE_REASONS;
    smjob_mgr_report(job, events);
}

void smjob_mgr_set_counters(smjob_job_entry &job, std::uint32_t koctets, std::uint32_t sheets)
{
    smjob_job_status &status = job.job_status;
    std::uint32_t events = 0;
    if (koctets != status.koctets_processed)
        events |= SMJOB_EVENT_KOCTETS_PROCESSED;
    if (sheets != status.sheets_completed)
        events |= SMJOB_EVENT_SHEETS_COMPLETED;
    status.koctets_processed = koctets;
    status.sheets_completed = sheets;
    smjob_mgr_report(job, events);
}

void smjob_mgr_report(const smjob_job_entry &job, std::uint32_t events)
{
    // Without events this is 0 for any mask, so callers needn't check whether something has
    // changed.
    if (!job.job_status_func || !(events & job.event_mask))
        return;
    SMJOB_LOG(LOG_DEBUG,
              "SMJOBPIF: %s: job %d: calling job_status_func callback (smjob_event=%08x)\n",
              __func__, job.id(), events);
    // Runs in the thread that changed the job, with the lock held, so it must not wait for a
    // thread that needs the lock.
    job.job_status_func(job.id(), events, job.user);
}

smjob_job_entry *smjob_mgr_get_sm_job(std::uint32_t job_id)
{
    if (job_id == 0 || job_id > smjob_most_job_id) {
        SMJOB_LOG(LOG_INFO, "SMJOBMGR: %s: Invalid job_id provided, out of range \n", __func__);
        return nullptr;
    }
    // A finished print job has left its slot, perhaps to a job 256 ids later, so a miss here goes
    // on to the history.
    if (smjob_job_entry *job = slot_of(job_id); job && job->id() == job_id)
        return job;
    return smjob_mgr_get_job_entry(job_id);
}

// Searches only jobs that have a slot; the documents of finished print jobs aren't found.
smjob_doc_handle *smjob_mgr_get_doc_handle(std::uint32_t doc_id)
{
    for (smjob_job_entry *job : g_smjob_active_stack.job_entry_list) {
        for (auto *doc = job ? job->sm_doc.get() : nullptr; doc; doc = doc->next.get()) {
            if (doc->id == doc_id)
                return doc;
        }
    }
    return nullptr;
}

std::uint32_t smjob_mgr_count_unfinished(smjob_type_t type)
{
    // Cancels late jobs first, so that they don't count.
    smjob_mgr_scan_stack();
    return std::ranges::count_if(
        g_smjob_active_stack.job_entry_list, [=](const smjob_job_entry *job) {
            return job && !job->scan && !job->is_finished() && job->job_ticket.job_type == type;
        });
}

// Takes the lock itself, unlike its neighbours. It doesn't stop at the first unfinished job,
// because each one has to be given its chance to end.
bool smjob_scan_drop_unread_pages()
{
    mutex_guard guard{smjob_lock};
    bool has_more = false;
    for (smjob_job_entry *job : g_smjob_active_stack.job_entry_list) {
        if (job && job->scan && !smjob_scan_end_when_fetched(*job))
            has_more = true;
    }
    return has_more;
}

// `job` must be in the list that is asked for, since its link there leads to the next one.
smjob_job_entry *smjob_mgr_next_job(smjob_list list, const smjob_job_entry *job)
{
    bool in_history = list == smjob_list::history;
    const ATLISTENTRY *head =
        in_history ? &g_smjob_active_stack.history : &g_smjob_active_stack.print_queue;
    if (!job)
        return job_of(ATListHead(head));
    return job_of(ATListNext(head, in_history ? &job->history_link : &job->queue_link));
}

std::uint32_t smjob_mgr_seconds_left(const smjob_job_entry &job)
{
    return std::max(ticks_left(job), 0) / TX_TICKS_PER_SECOND;
}
