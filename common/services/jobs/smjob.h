// smjob.h: the network job manager: one model of print and scan jobs for all protocols.
//
// A protocol creates a job from a ticket. A print job then gets its documents, and waits in a
// queue; when it is its turn, the first document's receive function is called for the data. No
// other document prints. A scan job starts at once, and finishes when the protocol has fetched all
// its data.
//
// A finished print job stays readable for five minutes, unless hundreds of others follow, and the
// newest ones for longer. A finished scan job stays until its place is needed.
//
// Any thread may call. Unless said otherwise, calls return SMJOB_OK, or SMJOB_FAIL for an unknown
// id.
#pragma once

#include "common/services/jobs/smjob_types.h"

struct tm_sockaddr;

// Starts the job manager's threads, and registers its commands and the OIDs of the job values.
void smjob_init();

// --- a job's life

// The id of the first job since power-on; the others follow in their order. It is a random one: a
// host that asks for its job from before gets no other, and no web page can guess a job's address.
std::uint32_t smjob_first_job_id();

// Whether there is room for one more. Without any, the job that has waited longest for its document
// is cancelled, if it has waited long enough.
bool smjob_job_slot_available();
// Returns the job's id, or 0 without room or memory, or for a type that can't be created. A scan
// job that can't begin has an id, too, but has been aborted. The status function may be null; it is
// called for the events (SMJOB_EVENT_...) of the mask, and given `user`. Of a scan job, `user` is
// null or an ippscan_settings_t.
std::uint32_t smjob_create(const smjob_job_ticket *ticket, smjob_status_func_t job_status_func,
                           std::uint32_t event_mask, void *user);
// The host has announced the job's next document, and may pause before the first byte.
int smjob_await_document(std::uint32_t job_id, const tm_sockaddr &host);
// The host's connection broke before it was answered. If the printer had given up waiting for the
// rest of its document, the host may send that again. When it asks about the job instead, the
// second function aborts the job.
void smjob_set_host_lost(std::uint32_t job_id, const tm_sockaddr &host);
void smjob_abort_if_host_lost(std::uint32_t job_id);
// The last document queues the job. Returns the document's id, or 0 when memory is short or the job
// doesn't wait for documents any more.
std::uint32_t smjob_add_document(std::uint32_t job_id, const smjob_doc_ticket *ticket,
                                 bool last_document);
// The answer to SMJOB_EVENT_RECV_DATA_REQUEST. SMJOB_FAIL: it isn't the job's turn.
int smjob_notify_recv_data_ready(std::uint32_t job_id);

// Returns SMJOB_CANCEL_PENDING for the job that is printing, which ends a little later, and
// SMJOB_FAIL for one that has finished.
int smjob_cancel(std::uint32_t job_id);

// The creator goes away: neither the status function nor a receive function is called once this has
// returned. A print job whose data hasn't all been read ends as cut short; a scan job goes on.
void smjob_detach(std::uint32_t job_id);

// The next piece of a scan job's data, which the caller frees with mem_free(). Length 0 ends a
// page, and comes again for every call after the last page. A time-out of -1 waits without limit.
// Also returns SMJOB_WOULD_BLOCK and SMJOB_ABORTED. After a failure the length is -1.
int smjob_retrieve_image(std::uint32_t job_id, void **data, std::int32_t *length,
                         std::int32_t timeout_ms);

// --- queries

int smjob_get_status(std::uint32_t job_id, smjob_job_status *status);
int smjob_get_ticket(std::uint32_t job_id, smjob_job_ticket *ticket);
int smjob_set_job_user_data(std::uint32_t job_id, void *user);
void *smjob_get_job_user_data(std::uint32_t job_id);

// Walk the jobs in the order of their creation: 0 gives the first one, and the last one or an
// unknown one gives 0. Scan jobs aren't among them.
std::uint32_t smjob_get_next(std::uint32_t job_id);
std::uint32_t smjob_get_next_of_type(std::uint32_t job_id, smjob_type_t type);
std::uint32_t smjob_get_next_print_job(std::uint32_t job_id);
std::uint32_t smjob_get_next_faxout_job(std::uint32_t job_id);
// How many of that type haven't finished. Scan jobs aren't counted.
std::uint32_t smjob_get_active_job_count(smjob_type_t type);

// 0 for an unknown job.
std::uint32_t smjob_get_num_documents(std::uint32_t job_id);
// The id of the document behind that one, or 0.
std::uint32_t smjob_get_next_document(std::uint32_t job_id, std::uint32_t doc_id);
// These two know the documents of unfinished jobs. A document's status is its id.
int smjob_get_document_status(std::uint32_t doc_id, std::uint32_t *status);
int smjob_get_document_ticket(std::uint32_t doc_id, smjob_doc_ticket *ticket);
// The job's own copies, valid until it is released or waits for its document again. Null after the
// last one.
const smjob_doc_ticket *smjob_get_first_doc_ticket(std::uint32_t job_id);
const smjob_doc_ticket *smjob_get_next_doc_ticket(std::uint32_t job_id,
                                                  const smjob_doc_ticket *ticket);

// --- who knows how a job has ended
//
// Whatever the answer to its document says, CUPS takes a job that has failed for completed, unless
// it has seen the job's state before. It asks for that over another connection, every few seconds.
// So the protocol lets it ask first, and these functions tell whether it has.

// The client has asked about an unfinished job, and will ask again. It may be the job's host.
void smjob_add_watcher(std::uint32_t job_id, const tm_sockaddr &client);
// The client has seen the state of the finished job, or has cancelled the job itself.
void smjob_set_end_known(std::uint32_t job_id, const tm_sockaddr &client);
// Whether the host must have seen it: somebody has, and so have all watchers that are still
// connected. An unknown job counts as seen.
bool smjob_is_end_known(std::uint32_t job_id);
// The host learns from the answer to its document that the job has failed, and asks about the
// printer next. Before that is answered, smjob_take_failure_told() gives the job's id, once, so
// that the answer can wait until the host has seen the job's state. For other clients it gives 0.
void smjob_set_failure_told(std::uint32_t job_id, const tm_sockaddr &client);
std::uint32_t smjob_take_failure_told(const tm_sockaddr &client);
// The same for a host whose connection broke before the answer: the first client that asks about
// the failed job is taken for it. False: the job has no such host, or somebody has asked already.
bool smjob_tell_lost_host(std::uint32_t job_id, const tm_sockaddr &client);

// --- printed to the debug console

void smjob_dump_job_ticket(const smjob_job_ticket *ticket);
void smjob_dump_doc_ticket(const smjob_doc_ticket *ticket, smjob_type_t type);
