// smjob_scan.h: between the job manager and the scan interface, which runs scan jobs.
#pragma once

#include <cstdint>
#include <memory>

#include "common/scan/client/scan_end.h"
#include "common/services/jobs/smjob_types.h"

class page_queue;

// --- the scan interface defines these. They are called without the module's lock.

void smjob_sif_init();
// The job's user data may be an ippscan_settings_t. Returns SMJOB_OK, or SMJOB_FAIL after it has
// ended the job, because another one is being scanned or memory is short.
int smjob_sif_start_scan(std::uint32_t job_id);
// The job ends at once, and the scanner a little later. A job that is ending for another reason
// goes on doing so.
void smjob_sif_cancel_scan(std::uint32_t job_id);
// Whether the job is being scanned, or waits for the scanner.
bool smjob_sif_has_scanner(std::uint32_t job_id);

// --- for the scan interface, and the job that it scans

// What smjob_retrieve_image() reads. Never null. It may outlive the job.
std::shared_ptr<page_queue> smjob_scan_pages(std::uint32_t job_id);
// Tells the job's creator if there is data to retrieve.
void smjob_scan_report_data(std::uint32_t job_id);

void smjob_scan_begins(std::uint32_t job_id);
// Counts it among the sheets completed.
void smjob_scan_page_done(std::uint32_t job_id);
// No more pages come. A job whose scan is complete finishes when they have been fetched, and has
// the reason SMJOB_STATE_REASON_JOB_OUTGOING until then. Another one finishes at once, without
// them, for `reason`. Returns SMJOB_FAIL for a job that has finished.
int smjob_scan_finish(std::uint32_t job_id, scan_end how, smjob_reason_t reason);

// Ends the jobs whose pages no client fetches in time. Returns whether there are unfinished ones.
bool smjob_scan_drop_unread_pages();
