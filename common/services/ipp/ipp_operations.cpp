#include "common/services/ipp/ipp_operations.h"

#include <algorithm>

#include "common/services/ipp/identify.h"
#include "common/services/ipp/ipp_uri.h"
#include "common/services/ipp/message/ipp_validate_request.h"
#include "common/services/jobs/smjob.h"
#include "common/system/pipes/host_patience.h"
#include "kits/tcpip/address.h"

namespace {

using enum ipp_status;

ipp_status find_job(ipp_req_ctxt_t &req, smjob_job_ticket &ticket)
{
    std::optional<std::uint32_t> job_id = ipp_get_job_id(req.reqattr);
    if (!job_id)
        return CLI_BAD_REQUEST;
    // The ids of scan jobs come from the same counter, but those jobs aren't IPP's.
    if (smjob_get_ticket(*job_id, &ticket) != SMJOB_OK || ticket.job_type != SMJOB_TYPE_PRINT)
        return CLI_NOT_FOUND;
    req.job_id = *job_id;
    return OK;
}

bool has_owners_name(const ipp_req_ctxt_t &req, const smjob_job_ticket &ticket)
{
    std::string_view user = "anonymous";
    ipp_get_string_value(req.reqattr, "requesting-user-name", &user);
    return user == ticket.originating_user_name;
}

// Whether its host was given up in the document, and may send it again.
bool is_interrupted(std::uint32_t job_id)
{
    smjob_job_status job;
    return smjob_get_status(job_id, &job) == SMJOB_OK && job.state == SMJOB_STATE_PENDING_HELD &&
           std::ranges::count(job.reasons, SMJOB_STATE_REASON_DOC_TRANSFER_ERROR) > 0;
}

// The response describes the job. smjob.h says why the printer notes who has seen how a job ended.
// CUPS keeps the connection over which it asks, so it counts as watching its jobs.
ipp_status _get_job_attributes(ipp_req_ctxt_t &req)
{
    smjob_job_ticket ticket;
    smjob_job_status job;
    ipp_status status = find_job(req, ticket);
    if (status != OK)
        return status;
    const bool is_watcher = ipp_is_cups(req) && has_owners_name(req, ticket);
    if (is_watcher && is_interrupted(req.job_id)) {
        tx_thread_sleep(host_pause_ticks);  // its connection may have broken just now
        smjob_abort_if_host_lost(req.job_id);
    }
    if (smjob_get_status(req.job_id, &job) != SMJOB_OK)
        return OK;
    const tm_sockaddr client = ipp_client_of(req);
    if (!smjob_is_finished(job.state)) {
        if (is_watcher)
            smjob_add_watcher(req.job_id, client);
    } else if (!is_watcher || !smjob_tell_lost_host(req.job_id, client)) {
        smjob_set_end_known(req.job_id, client);
    }
    return OK;
}

ipp_status _cancel_job(ipp_req_ctxt_t &req)
{
    smjob_job_ticket ticket;
    if (ipp_status status = find_job(req, ticket); status != OK)
        return status;
    if (has_owners_name(req, ticket))
        smjob_set_end_known(req.job_id, ipp_client_of(req));
    return smjob_cancel(req.job_id) == SMJOB_FAIL ? CLI_NOT_POSSIBLE : OK;
}

ipp_status _get_jobs(ipp_req_ctxt_t &req)
{
    ipp_job_filter filter;
    return ipp_read_job_filter(req.reqattr, &filter);
}

ipp_status check_printer_query(const ipp_req_ctxt_t &req, bool is_well_formed)
{
    if (!is_well_formed || req.header.request_id == 0)
        return CLI_BAD_REQUEST;
    return req.header.version == 0 ? SRV_VERSION_NOT_SUPPORTED : OK;
}

// When the answer to its document says that the job has failed, CUPS asks this next. It then takes
// the job for completed, unless its other connection, which watches the job, has told it of the
// failure: so this answer waits for that. The answer to the document can't: CUPS makes a driver's
// job again, as raster, only if it hears of the failure there first.
ipp_status _get_printer_attributes(ipp_req_ctxt_t &req)
{
    if (const std::uint32_t failed = smjob_take_failure_told(ipp_client_of(req)); failed != 0)
        ipp_let_client_ask(req, failed);
    return check_printer_query(req, ipp_validate_get_printer_attributes(req.reqattr));
}

ipp_status _cups_get_printers(ipp_req_ctxt_t &req)
{
    return check_printer_query(req, ipp_validate_cups_get_printers(req.reqattr));
}

ipp_status _identify_printer(ipp_req_ctxt_t &)
{
    airprn_identify();
    return OK;
}

struct operation {
    ipp_operation id;
    const char *name;
    ipp_status (*run)(ipp_req_ctxt_t &req);
};
constexpr operation operations[] = {
    {ipp_operation::PRINT_JOB, "Print Job", ipp_print_job},
    {ipp_operation::VALIDATE_JOB, "Validate Job", ipp_validate_job},
    {ipp_operation::CREATE_JOB, "Create Job", ipp_create_job},
    {ipp_operation::SEND_DOCUMENT, "Send Document", ipp_send_document},
    {ipp_operation::CANCEL_JOB, "Cancel Job", _cancel_job},
    {ipp_operation::GET_JOB_ATTR, "Get Job Attributes", _get_job_attributes},
    {ipp_operation::GET_JOBS, "Get Jobs", _get_jobs},
    {ipp_operation::GET_PRINTER_ATTR, "Get Printer Attributes", _get_printer_attributes},
    {ipp_operation::IDENTIFY_PRINTER, "Identify Printer", _identify_printer},
    {ipp_operation::CUPS_GET_PRINTERS, "CUPS Get Printers", _cups_get_printers},
};

// For an attribute that may be absent.
ipp_status status_of_getter(int result)
{
    if (result == IPP_OK || result == IPP_ATTR_NOT_FOUND)
        return OK;
    return result == IPP_VALUE_TOO_LONG ? CLI_REQUEST_VALUE_TOO_LONG : CLI_BAD_REQUEST;
}

}  // namespace

ipp_status ipp_request(ipp_req_ctxt_t &req)
{
    if (req.target == ipp_target::none) {
        IPP_LOG(LOG_INFO, "IPP: %s: bad request --- printer-uri = %s type=%dreqop =0x%x\n",
                __func__, "invalid", req.target, req.header.code);
        return CLI_BAD_REQUEST;
    }
    for (const operation &served : operations) {
        if (served.id != req.operation())
            continue;
        IPP_LOG(LOG_DEBUG, "IPP: %s - %s\n", __func__, served.name);
        IPP_LOG(LOG_DEBUG_H, "IPP: %s - entered....\n", served.name);
        ipp_status status = served.run(req);
        IPP_LOG(LOG_DEBUG_H, "IPP: %s - leave....\n", served.name);
        return status;
    }
    IPP_LOG(LOG_INFO, "IPP: %s - Unsupported request: %x\n", __func__, req.header.code);
    IPP_REQ_LOG(LOG_DEBUG, req, "unrecognized reqop %d\n", req.header.code);
    return SRV_OPERATION_NOT_SUPPORTED;
}

ipp_status ipp_read_job_filter(const ipp_attr_grps &reqattr, ipp_job_filter *filter)
{
    std::string_view which = "not-completed";
    const int results[] = {
        ipp_get_string_value(reqattr, "which-jobs", &which),
        ipp_get_bool_value(reqattr, "my-jobs", &filter->my_jobs),
        ipp_get_string_value(reqattr, "requesting-user-name", &filter->user),
        ipp_get_int_value(reqattr, "limit", &filter->limit),
    };
    for (int result : results) {
        if (ipp_status status = status_of_getter(result); status != OK)
            return status;
    }
    filter->completed = which == "completed";
    return filter->completed || which == "not-completed" ? OK
                                                         : CLI_ATTRIBUTES_OR_VALUES_NOT_SUPPORTED;
}
