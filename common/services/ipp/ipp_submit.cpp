// The operations that submit a job. A document is never stored: it stays in the connection until it
// is its job's turn, and the response follows when the job has finished.
#include "common/network/http/timing.h"
#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/services/ipp/ipp_config_attr.h"
#include "common/services/ipp/ipp_operations.h"
#include "common/services/ipp/ipp_uri.h"
#include "common/services/ipp/message/ipp_validate_request.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/values/smjob_values.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/pipes/host_patience.h"
#include "kits/tcpip/address.h"

namespace {

using enum ipp_status;

constexpr std::uint32_t document_receive_buffer = 30720;  // bytes
// How often a waiting request checks that its client is still connected.
constexpr std::uint32_t client_check_ticks = 50;
// CUPS asks for the state of its job every 8 s.
constexpr std::uint32_t longest_wait_for_question_ticks = 10 * TX_TICKS_PER_SECOND;

// --- checks

bool is_listed(oid_t list, std::string_view value)
{
    char listed[SMJOB_MAX_NAME_LEN];
    for (std::uint32_t index = 0; oid_get_string(list, index, listed, sizeof listed) == 0;
         ++index) {
        if (value == listed)
            return true;
    }
    return false;
}

// An attribute passes if it is absent, or isn't a text.
bool is_supported(ipp_req_ctxt_t &req, std::string_view name, oid_t supported_values)
{
    std::string_view value;
    if (ipp_get_string_value(req.reqattr, name, &value) != IPP_OK ||
        is_listed(supported_values, value))
        return true;
    req.unsupported = ipp_find_attr(req.reqattr, name);
    return false;
}

ipp_status check_document(ipp_req_ctxt_t &req)
{
    oid_t formats = is_ipp_print(req) ? OID_SM_DOCUMENT_FORMAT_SUPPORTED
                                      : OID_SM_FAXOUT_DOCUMENT_FORMAT_SUPPORTED;
    if (!is_supported(req, "document-format", formats))
        return CLI_DOCUMENT_FORMAT_NOT_SUPPORTED;
    if (!is_supported(req, "compression", OID_SM_COMPRESSION_SUPPORTED))
        return CLI_COMPRESSION_NOT_SUPPORTED;
    return OK;
}

// --- the job

// Succeeds with OK, or with the status that says that a value was substituted.
ipp_status make_ticket(ipp_req_ctxt_t &req, smjob_job_ticket &ticket)
{
    smjob_get_default_ticket(SMJOB_TYPE_PRINT, &ticket);

    std::string_view name = "unknown";
    ipp_get_string_value(req.reqattr, "job-name", &name);
    smjob_set_text(ticket.job_name, name);
    if (!ipp_is_utf8(name)) {
        IPP_REQ_LOG(LOG_INFO, req, "non utf8 job-name! (%s)\n", ticket.job_name);
        return CLI_DOCUMENT_FORMAT_ERROR;
    }

    std::string_view user = "anonymous";
    int result = ipp_get_string_value(req.reqattr, "requesting-user-name", &user);
    if (result != IPP_OK && result != IPP_ATTR_NOT_FOUND)
        return CLI_BAD_REQUEST;
    smjob_set_text(ticket.originating_user_name, user);

    std::uint32_t fidelity = 0;
    if (ipp_get_int_value(req.reqattr, "ipp-attribute-fidelity", &fidelity) != IPP_OK)
        IPP_LOG(LOG_DEBUG, "IPP: %s - did not find ipp-attribute-fidelity, default to 0\n",
                __func__);
    ticket.ipp_attribute_fidelity = fidelity;

    req.unsupported = ipp_config_job_ticket(req.reqattr, &ticket);
    if (!req.unsupported)
        return OK;
    return fidelity ? CLI_ATTRIBUTES_OR_VALUES_NOT_SUPPORTED : OK_IGNORED_OR_SUBSTITUTED_ATTRIBUTES;
}

// The job's user data is the request that waits for it, if there is one.
void ipp_smjob_status_event(std::uint32_t job_id, std::uint32_t events, void *user)
{
    auto *req = static_cast<ipp_req_ctxt_t *>(user);
    smjob_job_status job;
    if (!req || smjob_get_status(job_id, &job) != SMJOB_OK)
        return;
    IPP_REQ_LOG(LOG_DEBUG, *req, "ipp_smjob_status_event (job_events=0x%x, smjob_state=%d)\n",
                events, job.state);
    IPP_REQ_LOG(LOG_DEBUG, *req, "change in job event state(smjob_state=%d)\n", job.state);
    if (events & SMJOB_EVENT_STATE_REASONS)
        IPP_REQ_LOG(LOG_DEBUG, *req, "change in job event state reason\n");
    if (smjob_is_finished(job.state))
        tx_semaphore_put(req->job_finished);
}

ipp_status create_job(ipp_req_ctxt_t &req)
{
    if (sys_job_mgr_is_shutting_down())
        return SRV_SERVICE_UNAVAILABLE;
    smjob_job_ticket ticket;
    ipp_status status = make_ticket(req, ticket);
    if (!ipp_is_success(status))
        return status;
    req.job_id = smjob_create(&ticket, ipp_smjob_status_event, SMJOB_EVENT_STATE, nullptr);
    if (req.job_id != 0)
        return status;
    IPP_REQ_LOG(LOG_DEBUG, req, "invalid job id!\n");
    if (smjob_job_slot_available()) {
        IPP_REQ_LOG(LOG_ERR, req, "failed to create job\n");
        return SRV_TEMPORARY_ERROR;
    }
    IPP_REQ_LOG(LOG_INFO, req, "not accepting jobs!\n");
    return SRV_NOT_ACCEPTING_JOBS;
}

// A job that is unknown, or was released meanwhile, counts as cancelled.
smjob_job_status status_of_job(const ipp_req_ctxt_t &req)
{
    smjob_job_status job{.state = SMJOB_STATE_CANCELED};
    smjob_get_status(req.job_id, &job);
    return job;
}

ipp_status ipp_status_from_job_reasons(const smjob_job_status &job)
{
    for (smjob_reason_t reason : job.reasons) {
        switch (reason) {
        case SMJOB_STATE_REASON_JOB_CANCELED_BY_USER:
        case SMJOB_STATE_REASON_JOB_CANCELED_BY_OPERATOR:
            return SRV_JOB_CANCELED;
        case SMJOB_STATE_REASON_UNSUPPORTED_DOC_FORMAT:
            return CLI_DOCUMENT_FORMAT_NOT_SUPPORTED;
        case SMJOB_STATE_REASON_DOC_FORMAT_ERROR:
            return CLI_DOCUMENT_FORMAT_ERROR;
        case SMJOB_STATE_REASON_DOC_TRANSFER_ERROR:
        case SMJOB_STATE_REASON_RESOURCES_ARE_NOT_READY:
            return SRV_SERVICE_UNAVAILABLE;  // CUPS sends the job again after no other status
        default:
            break;
        }
    }
    return OK;
}

// Returns when the job has finished or the client has gone. Nobody uses the request afterwards.
ipp_status wait_for_job(ipp_req_ctxt_t &req)
{
    smjob_set_job_user_data(req.job_id, &req);
    smjob_job_status job = status_of_job(req);
    auto is_over = [&] {
        return smjob_is_finished(job.state) || job.state == SMJOB_STATE_PENDING_HELD;
    };
    while (!is_over() && req.body != ipp_body::failed && !http_resource_is_broken(req.http)) {
        tx_semaphore_get(req.job_finished, client_check_ticks);
        job = status_of_job(req);
    }
    // Held again: the printer has given up waiting for the rest of the document, which the client
    // may send once more.
    if (job.state == SMJOB_STATE_PENDING_HELD)
        smjob_set_job_user_data(req.job_id, nullptr);
    else
        smjob_detach(req.job_id);
    if (is_over())
        IPP_REQ_LOG(LOG_DEBUG, req, "got job done (smjob_state=%d)\n", job.state);
    else
        req.body = ipp_body::failed;
    ipp_status status = ipp_status_from_job_reasons(job);
    IPP_REQ_LOG(LOG_DEBUG, req, "updating status=%d\n", status);
    // After Print-Job a client learns the job's id only now, so it can't ask about a document that
    // was refused. By Get-Jobs it may have found a job that was cancelled later.
    const bool can_ask = req.operation() == ipp_operation::SEND_DOCUMENT && ipp_is_cups(req);
    if (job.state == SMJOB_STATE_CANCELED)
        ipp_let_client_ask(req, req.job_id);
    else if (job.state == SMJOB_STATE_ABORTED && can_ask && status != SRV_SERVICE_UNAVAILABLE)
        smjob_set_failure_told(req.job_id, ipp_client_of(req));
    return status;
}

// Other requests may cancel the job, or give it a document, while this one waits for its data.
ipp_status print_document(ipp_req_ctxt_t &req)
{
    smjob_doc_ticket document;
    if (smjob_get_default_doc_ticket(req.job_id, &document) != SMJOB_OK) {
        IPP_REQ_LOG(LOG_INFO, req, "unable to get default document ticket!\n");
        return CLI_DOCUMENT_ACCESS_ERROR;
    }
    document.recv_func = ipp_smjob_reader;
    document.recv_user = &req;
    // While a client pauses, CUPS watches its job, and deletes its own when this one is aborted.
    document.may_come_again = req.operation() == ipp_operation::SEND_DOCUMENT;
    ipp_config_doc_ticket(req.reqattr, &document);

    constexpr bool is_last = true;       // a job has one document, whatever the request says
    wifi_uap_print_job guest{req.http};  // has Wi-Fi scans stay on a guest's channel
    req.host.emplace();
    http_resource_set_rcvbuf(req.http, document_receive_buffer);
    smjob_await_document(req.job_id, ipp_client_of(req));
    if (!ipp_read_ahead(req)) {
        if (sys_job_mgr_is_shutting_down())
            return SRV_SERVICE_UNAVAILABLE;
        req.body = ipp_body::failed;
    } else if (smjob_add_document(req.job_id, &document, is_last) != 0) {
        IPP_REQ_LOG(LOG_DEBUG, req, "created job %d\n", req.job_id);
        return wait_for_job(req);
    }

    IPP_REQ_LOG(LOG_INFO, req, "Failed to add document!\n");
    smjob_job_status job = status_of_job(req);
    if (job.num_documents > 0)
        return SRV_MULTIPLE_DOCUMENT_JOBS_NOT_SUPPORTED;
    if (job.state == SMJOB_STATE_CANCELED) {
        ipp_let_client_ask(req, req.job_id);
        return SRV_JOB_CANCELED;
    }
    smjob_cancel(req.job_id);
    return SRV_INTERNAL_ERROR;
}

// Whether the request only closes its job, as clients do after a document that wasn't marked as the
// last.
bool ipp_check_last_document(ipp_req_ctxt_t &req)
{
    bool is_last = false;
    ipp_get_bool_value(req.reqattr, "last-document", &is_last);
    return is_last && !ipp_find_attr(ipp_find_operation_group(req.reqattr), "document-name") &&
           !ipp_discard_body(req);
}

ipp_status check_print_job(ipp_req_ctxt_t &req)
{
    return ipp_validate_print_job(req.reqattr) ? check_document(req) : CLI_BAD_REQUEST;
}

}  // namespace

// Whatever a document's status says, CUPS takes a job that was refused, or that somebody else has
// cancelled, for completed, unless it has asked for the job's state before. Others believe the
// status, and needn't wait.
void ipp_let_client_ask(ipp_req_ctxt_t &req, std::uint32_t job_id)
{
    if (smjob_is_end_known(job_id) || !ipp_is_cups(req))
        return;
    ipp_discard_body(req);
    http_deadline deadline{longest_wait_for_question_ticks};
    do
        tx_thread_sleep(client_check_ticks);
    while (!smjob_is_end_known(job_id) && !deadline.has_passed() &&
           !http_resource_is_broken(req.http) && !sys_job_mgr_is_shutting_down());
    tx_thread_sleep(client_check_ticks);  // for the client to read what it was told
}

ipp_status ipp_validate_job(ipp_req_ctxt_t &req)
{
    smjob_job_ticket ticket;
    http_resource_set_stage(req.http, host_stage::before_job);
    ipp_status status = check_print_job(req);
    return status == OK ? make_ticket(req, ticket) : status;
}

ipp_status ipp_print_job(ipp_req_ctxt_t &req)
{
    if (!is_ipp_print(req))
        return CLI_BAD_REQUEST;
    if (ipp_status status = check_print_job(req); status != OK)
        return status;
    ipp_status created = create_job(req);
    if (!ipp_is_success(created))
        return created;
    ipp_status printed = print_document(req);
    return printed == OK ? created : printed;
}

ipp_status ipp_create_job(ipp_req_ctxt_t &req)
{
    if (!is_ipp_print(req))
        return CLI_NOT_FOUND;
    ipp_status status = create_job(req);
    if (ipp_is_success(status)) {
        IPP_REQ_LOG(LOG_DEBUG, req, "created job %d without a document\n", req.job_id);
        http_resource_set_stage(req.http, host_stage::before_job);
    }
    return status;
}

ipp_status ipp_send_document(ipp_req_ctxt_t &req)
{
    std::optional<std::uint32_t> job_id = ipp_get_job_id(req.reqattr);
    if (!job_id)
        return CLI_NOT_POSSIBLE;
    req.job_id = *job_id;
    if (!ipp_validate_send_document(req.reqattr))
        return CLI_BAD_REQUEST;
    if (ipp_status status = check_document(req); status != OK)
        return status;

    // There are no fax-out jobs.
    smjob_job_status job = status_of_job(req);
    if (job.state == SMJOB_STATE_CANCELED || !is_ipp_print(req))
        return CLI_NOT_POSSIBLE;
    if (job.num_documents > 0)
        return ipp_check_last_document(req) ? OK : SRV_MULTIPLE_DOCUMENT_JOBS_NOT_SUPPORTED;
    return job.state == SMJOB_STATE_PENDING_HELD ? print_document(req) : CLI_NOT_POSSIBLE;
}
