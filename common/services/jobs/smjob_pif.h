// smjob_pif.h: the print interface. It feeds one job at a time into a network print channel, and
// turns the channel's events into the job's status.
#pragma once

#include <cstdint>

struct Observer_t;
struct smjob_job_entry;

// `name` is that of its thread and its queue.
void smjob_pif_init(const char *name);
// Observers are told, in the interface's thread, when it is free for the next job.
void smjob_pif_attach_done_observer(Observer_t *observer);

// The job that the interface has, or 0.
std::uint32_t smjob_pif_get_cur_job_id();
// Whether that job is still on its way to the paper.
bool smjob_pif_is_busy();

// --- for holders of the module's lock

// The interface must have no job.
void smjob_pif_start_job(smjob_job_entry &job);
// Returns SMJOB_OK, or SMJOB_FAIL when there is no job, or it has ended.
int smjob_pif_cancel_job();
// The job's document can be read now. Returns SMJOB_OK, or SMJOB_FAIL when the interface doesn't
// have the job.
int smjob_pif_notify_recv_data_ready(std::uint32_t job_id);

// --- without the lock

// Returns when a call of the document's receive function that is under way has ended.
void smjob_pif_wait_for_receive();
