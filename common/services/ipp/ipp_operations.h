// ipp_operations.h: the operations of the IPP server. Each returns the status of its response.
#pragma once

#include "common/services/ipp/ipp_request.h"

// Runs the request's operation. With a document, that takes until its job has finished.
ipp_status ipp_request(ipp_req_ctxt_t &req);

// --- the operations that submit a job

ipp_status ipp_validate_job(ipp_req_ctxt_t &req);
ipp_status ipp_print_job(ipp_req_ctxt_t &req);
ipp_status ipp_create_job(ipp_req_ctxt_t &req);
ipp_status ipp_send_document(ipp_req_ctxt_t &req);
// Waits until the client has asked for the state of its job, which has ended, some 10 s at most.
// Before that it drops the rest of the request's body. Returns at once when the client has asked
// already, or isn't CUPS.
void ipp_let_client_ask(ipp_req_ctxt_t &req, std::uint32_t job_id);

// --- Get-Jobs

struct ipp_job_filter {
    bool completed = false;
    bool my_jobs = false;
    std::string_view user = "anonymous";
    std::uint32_t limit = 0;  // 0: no limit
};
ipp_status ipp_read_job_filter(const ipp_attr_grps &reqattr, ipp_job_filter *filter);
