// smjob_sif_absent.cpp: the network jobs' scan interface until there is a scanner. Every scan job
// is aborted.
#include "common/services/jobs/smjob_scan.h"
#include "common/services/jobs/smjob_types.h"

void smjob_sif_init() {}

int smjob_sif_start_scan(std::uint32_t job_id)
{
    smjob_scan_finish(job_id, smjob_scan_end::aborted);
    return SMJOB_FAIL;
}

void smjob_sif_cancel_scan(std::uint32_t job_id)
{
    smjob_scan_finish(job_id, smjob_scan_end::canceled);
}
