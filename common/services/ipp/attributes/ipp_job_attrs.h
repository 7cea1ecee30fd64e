// ipp_job_attrs.h: the attributes that responses give of a job.
#pragma once

#include <bitset>

#include "common/services/ipp/ipp_request.h"
#include "common/services/jobs/smjob_types.h"

struct ipp_job {
    smjob_job_status status;
    smjob_job_ticket ticket;
};
// False when there is no such print job.
bool ipp_read_job(std::uint32_t job_id, ipp_job *job);

// Which of the attributes the response is to have.
using ipp_job_attr_set = std::bitset<32>;
ipp_job_attr_set ipp_job_attr_mark_requested(const ipp_req_ctxt_t &req);

void ipp_add_job_group(const ipp_req_ctxt_t &req, const ipp_job &job, ipp_job_attr_set wanted,
                       ipp_attr_grps &out);
