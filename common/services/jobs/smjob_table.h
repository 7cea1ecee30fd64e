// smjob_table.h: the records of all jobs, for the job manager's own sources and for tests.
//
// An unfinished job has a slot: the low byte of its id. A scan job keeps it until another job needs
// it. A print job is also in the history from its creation until it is released, and in the print
// queue while it waits its turn.
//
// One lock guards all of it, and every function here expects its caller to hold it. The channels'
// callbacks take it too, so its holder must not call a channel (net_io.h).
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <vector>

#include "common/base/lists/list.h"
#include "common/base/memory/memory.h"
#include "common/scan/client/page_queue.h"
#include "common/services/jobs/smjob_types.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/address.h"

extern tx_mutex smjob_lock;

constexpr std::uint32_t smjob_slots = 256;
// Finished print jobs stay in the history for a while, the newest ones for ever, and never too
// many.
constexpr std::uint32_t smjob_history_s = 300;
constexpr int smjob_history_always_kept = 61;
constexpr int smjob_history_most = 512;

struct smjob_doc_handle {
    std::uint32_t id;
    smjob_doc_ticket doc_ticket;
    mem_owner<smjob_doc_handle> next;
};

struct smjob_job_entry;

struct smjob_link : ATLISTENTRY {
    smjob_job_entry *job;
};

struct smjob_scan_job {
    page_queue pages;
};

struct smjob_job_entry {
    smjob_job_ticket job_ticket;
    smjob_status_func_t job_status_func;
    std::uint32_t event_mask;
    void *user;
    smjob_job_status job_status{};

    // Print jobs
    bool data_done = false;              // no more is read from the document
    mem_owner<smjob_doc_handle> sm_doc;  // the first one
    smjob_link history_link{{}, this};
    smjob_link queue_link{{}, this};
    bool receive_error = false;  // the document came only in part
    bool cancel_requested = false;
    std::uint32_t created = 0;   // in ticks
    std::uint32_t deadline = 0;  // in ticks: for the next document, or for leaving the history
    // Who knows how the job has ended; see smjob.h.
    bool is_end_known = false;                   // to a client
    std::vector<tm_sockaddr> watchers;           // clients that follow the job, and don't know yet
    tm_sockaddr host;                            // the client that sends the document
    bool has_lost_host = false;                  // its connection broke before it was answered
    std::optional<tm_sockaddr> told_of_failure;  // the host, until its next question

    // Scan jobs. Shared with the scanner and the client, which may notice the end when another job
    // has the slot.
    std::shared_ptr<smjob_scan_job> scan;

    std::uint32_t id() const { return job_status.job_id; }
    bool is_finished() const { return smjob_is_finished(job_status.state); }
};

void smjob_table_init();

// --- adding and removing

// Cancels the jobs whose documents are late and, if the table is full, the one that has waited
// longest, if it has waited long enough. Returns whether there is a free slot now.
bool smjob_mgr_make_room();
// Gives the job its id, and returns it; 0 when the table is full. A print job without a document is
// cancelled after `document_wait_s`.
std::uint32_t smjob_mgr_add_job(mem_owner<smjob_job_entry> job, std::uint32_t document_wait_s);
// The job waits as long for its next document as a host may pause.
void smjob_mgr_await_document(smjob_job_entry &job);
// The document was interrupted, and the job waits for it again.
void smjob_mgr_drop_document(smjob_job_entry &job);
// Returns the document's id. The last one puts the job into the print queue.
std::uint32_t smjob_mgr_add_document(smjob_job_entry &job, mem_owner<smjob_doc_handle> document,
                                     bool last_doc);
// A print job that has finished leaves its slot and the print queue. It may be released from now
// on.
void smjob_mgr_job_done(smjob_job_entry &job);

// --- status

using smjob_reasons = std::initializer_list<smjob_reason_t>;
// Both tell the job's creator what has changed.
void smjob_mgr_set_status(smjob_job_entry &job, smjob_state_t state, smjob_reasons reasons);
void smjob_mgr_set_counters(smjob_job_entry &job, std::uint32_t koctets, std::uint32_t sheets);
// Calls the creator's status function, if it wants any of the events.
void smjob_mgr_report(const smjob_job_entry &job, std::uint32_t events);
// Ends a scanned job whose pages have all been fetched, or have waited too long for that. Returns
// whether the job has finished.
bool smjob_scan_end_when_fetched(smjob_job_entry &job);

// --- finding. Null when there is none.

smjob_job_entry *smjob_mgr_get_sm_job(std::uint32_t job_id);
smjob_doc_handle *smjob_mgr_get_doc_handle(std::uint32_t doc_id);
// Scan jobs aren't counted.
std::uint32_t smjob_mgr_count_unfinished(smjob_type_t type);

enum class smjob_list : std::uint8_t { print_queue, history };
// The job behind `job` in that list, or the first one for null.
smjob_job_entry *smjob_mgr_next_job(smjob_list list, const smjob_job_entry *job);

// Seconds until the job's deadline; 0 once it has passed.
std::uint32_t smjob_mgr_seconds_left(const smjob_job_entry &job);
