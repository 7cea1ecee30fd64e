// smjob_scan.h: between the job manager and the scan interface, which runs scan jobs.
#pragma once

#include <cstdint>

// --- the scan interface defines these. They are called without the module's lock.

void smjob_sif_init();
// Returns SMJOB_OK, or SMJOB_FAIL after it has ended the job.
int smjob_sif_start_scan(std::uint32_t job_id);
void smjob_sif_cancel_scan(std::uint32_t job_id);

// --- for the scan interface. Both return SMJOB_FAIL for a job that is unknown or has finished.

// Queues a buffer from mem_malloc() for smjob_retrieve_image(), or frees it. Null ends a page.
int smjob_scan_queue_data(std::uint32_t job_id, void *data, std::uint32_t length);

enum class smjob_scan_end : std::uint8_t { completed, canceled, aborted };
// Unless the job has completed, its queued data is discarded.
int smjob_scan_finish(std::uint32_t job_id, smjob_scan_end how);
