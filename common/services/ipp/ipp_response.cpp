/*
 * Builds the bytes of an IPP response from a request whose operation has already run. The
 * attributes are first gathered in groups: the operation group, then an unsupported attribute if
 * there is one, then jobs or printer attributes depending on the operation. Only when the groups
 * are complete is their encoded length known, so the buffer is allocated after that and filled in
 * one pass, header first. Running out of memory at either stage gives an empty response.
 */
#include "common/services/ipp/ipp_response.h"

#include <algorithm>
#include <vector>

#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/ipp/attributes/ipp_job_attrs.h"
#include "common/services/ipp/ipp_operations.h"
#include "common/services/jobs/smjob.h"
#include "common/settings/oid/oid_names.h"

namespace {

// IPP wants the charset and the natural language as the first two attributes of a message, in this
// order.
void ipp_build_operation_group(ipp_attr_grps &out)
{
    out.add_group(ipp_tag::OPERATION_ATTRIBUTES);
    out.add_attr("attributes-charset");
    ipp_add_oid_value(OID_SM_CHARSET_CONFIGURED, 0, ipp_tag::CHARSET, out);
    out.add_attr("attributes-natural-language");
    ipp_add_oid_value(OID_SM_NATURAL_LANGUAGE_CONFIGURED, 0, ipp_tag::NATURAL_LANGUAGE, out);
}

void add_unsupported_group(const ipp_attr &attribute, ipp_attr_grps &out)
{
    out.add_group(ipp_tag::UNSUPPORTED_ATTRIBUTES);
    out.add_attr(attribute.name);
    for (const ipp_attr_value &value : attribute.val)
        out.add_value(value.tag, value.data);
}

void list_jobs(const ipp_req_ctxt_t &req, ipp_attr_grps &out)
{
    ipp_job_filter filter;
    ipp_read_job_filter(req.reqattr, &filter);
    const ipp_job_attr_set wanted = ipp_job_attr_mark_requested(req);
    std::vector<std::uint32_t> job_ids;
    // Job id 0 both starts the walk and marks its end, so no real job can have it.
    for (std::uint32_t job_id = smjob_get_next_print_job(0); job_id != 0;
         job_id = smjob_get_next_print_job(job_id))
        job_ids.push_back(job_id);
    if (filter.completed)  // the newest first
        std::ranges::reverse(job_ids);

    std::uint32_t listed = 0;
    for (std::uint32_t job_id : job_ids) {
        ipp_job job;
        // The ids were collected beforehand, so a job may be gone by now; it is then skipped like
        // one that doesn't match the filter.
        if (!ipp_read_job(job_id, &job) ||
            smjob_is_finished(job.status.state) != filter.completed ||
            (filter.my_jobs && job.ticket.originating_user_name != filter.user))
            continue;
        ipp_add_job_group(req, job, wanted, out);
        // Only jobs that were added count towards the limit: with a limit of 2 and a first job of
        // another user, the second and third are listed. A limit of 0 doesn't stop the list, as
        // the count is already 1 at the first comparison.
        if (++listed == filter.limit)
            return;
    }
}

void ipp_build_response_groups(const ipp_req_ctxt_t &req, ipp_attr_grps &out)
{
    ipp_build_operation_group(out);
    if (req.unsupported)
        add_unsupported_group(*req.unsupported, out);

    using enum ipp_operation;
    ipp_job job;
    switch (req.operation()) {
    case PRINT_JOB:
    case CREATE_JOB:
    case SEND_DOCUMENT:
    case GET_JOB_ATTR:
        // The status isn't looked at here: a print job that failed still gets its job group, as
        // long as an id was assigned and the job can be read.
        if (req.job_id != 0 && ipp_read_job(req.job_id, &job))
            ipp_add_job_group(req, job, ipp_job_attr_mark_requested(req), out);
        break;
    case GET_PRINTER_ATTR:
    case CUPS_GET_PRINTERS:
        if (req.status == ipp_status::OK)
            ipp_printer_attrs_group(req, out);
        break;
    case GET_JOBS:
        if (req.status == ipp_status::OK && is_ipp_print(req))
            list_jobs(req, out);
        break;
    default:
        break;
    }
}

}  // namespace

ipp_response ipp_build_response(const ipp_req_ctxt_t &req)
{
    ipp_attr_grps groups;
    ipp_build_response_groups(req, groups);
    // The calls that add attributes report nothing themselves; a failure in one of them shows up
    // here.
    if (groups.failed())
        return {};
    ipp_response response{.length = ipp_header_size + ipp_encoded_len(groups)};
    response.data.reset(static_cast<std::uint8_t *>(mem_malloc(response.length)));
    if (!response.data)
        return {};
    byte_writer out{{response.data.get(), response.length}};
    // The request id goes back unchanged, since it is what the client matches the response by.
    ipp_encode_header(
        {req.header.version, static_cast<std::uint16_t>(req.status), req.header.request_id}, out);
    ipp_encode_grps(groups, out);
    return response;
}
