/*
 * Builds the job attributes group of a response from one table that pairs each attribute name with
 * a function writing its values. ipp_read_job fetches a job's status and ticket,
 * ipp_job_attr_mark_requested turns the request into a set of table rows, and ipp_add_job_group
 * writes those rows. Bit i of the set stands for row i of the table, so reordering the table
 * changes the bits and the order of the response together. The set depends on the request alone,
 * so one set can serve several jobs.
 */
#include "common/services/ipp/attributes/ipp_job_attrs.h"

#include <cstring>

#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/ipp/attributes/ipp_printer_attrs.h"
#include "common/services/ipp/ipp_uri.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_names.h"

namespace {

using enum ipp_tag;
using request = const ipp_req_ctxt_t &;

void add_job_uri(request req, const ipp_job &job, ipp_attr_grps &out)
{
    ipp_add_job_uri(req, job.status.job_id, out);
}

void add_job_id(request, const ipp_job &job, ipp_attr_grps &out)
{
    out.add_number(INTEGER, job.status.job_id);
}

void add_printer_uri(request req, const ipp_job &, ipp_attr_grps &out)
{
    ipp_add_uri(req, ipp_get_protocol(req), ipp_printer_path(req), out);
}

// The printer's UUID, with the job's id for its last four digits.
void ipp_job_uuid_attr(request, const ipp_job &job, ipp_attr_grps &out)
{
    constexpr std::size_t id_digits = 4;
    char urn[ipp_uuid_urn_size];
    // Without a printer UUID no value is added, and the attribute drops out of the response.
    if (!ipp_get_printer_uuid(urn))
        return;
    // Overwrites the last four characters in place, so the length stays the same. The mask keeps
    // the id to four hex digits: 107187 is 0x1a2b3 and gives "a2b3", while 10 gives "000a".
    dbg_sprintf(urn + std::strlen(urn) - id_digits, "%04x", job.status.job_id & 0xFFFF);
    out.add_text(URI, urn);
}

void add_state(request, const ipp_job &job, ipp_attr_grps &out)
{
    out.add_number(ENUM, job.status.state);
}

void add_state_reasons(request, const ipp_job &job, ipp_attr_grps &out)
{
    for (smjob_reason_t reason : std::span{job.status.reasons, job.status.num_reasons})
        out.add_text(KEYWORD, smjob_get_reason_keyword(reason));
}

void add_name(request, const ipp_job &job, ipp_attr_grps &out)
{
    out.add_text(NAME_WITHOUT_LANGUAGE, job.ticket.job_name);
}

void add_user_name(request, const ipp_job &job, ipp_attr_grps &out)
{
    out.add_text(NAME_WITHOUT_LANGUAGE, job.ticket.originating_user_name);
}

// IPP requires these attributes, but the status of a job has no times.
void add_no_time(request, const ipp_job &, ipp_attr_grps &out)
{
    out.add_number(INTEGER, 0);
}

void add_sheets(request, const ipp_job &job, ipp_attr_grps &out)
{
    out.add_number(INTEGER, job.status.sheets_completed);
}

constexpr unsigned in_job_lists = 0x1;  // what Get-Jobs gives when the request names nothing
constexpr unsigned not_after_bad_request = 0x2;

struct job_attr {
    std::string_view name;
    void (*add_values)(request req, const ipp_job &job, ipp_attr_grps &out);
    unsigned flags = 0;
};
constexpr job_attr job_attr_req_tbl[] = {
    {"job-uri", add_job_uri, in_job_lists | not_after_bad_request},
    {"job-id", add_job_id, in_job_lists | not_after_bad_request},
    {"job-printer-uri", add_printer_uri},
    {"job-uuid", ipp_job_uuid_attr},
    {"job-state", add_state, not_after_bad_request},
    {"job-state-reasons", add_state_reasons, not_after_bad_request},
    {"job-name", add_name},
    {"job-originating-user-name", add_user_name},
    {"time-at-creation", add_no_time},
    {"time-at-processing", add_no_time},
    {"time-at-completed", add_no_time},
    {"job-printer-up-time", add_no_time},
    {"job-impressions", add_sheets},
    {"job-impressions-completed", add_sheets},
};
// A row past the width of the set would have no bit to mark it.
static_assert(std::size(job_attr_req_tbl) <= ipp_job_attr_set{}.size());

// Only the status CLI_BAD_REQUEST holds rows back, and it does so even when they are requested by
// name.
bool ipp_job_attr_allowed(const job_attr &row, ipp_status status)
{
    return status != ipp_status::CLI_BAD_REQUEST || !(row.flags & not_after_bad_request);
}

bool ipp_job_attr_is_requested(const job_attr &row, request req, const ipp_req_attrs &requested)
{
    // For Get-Jobs without names just job-uri and job-id pass, which is the set 0b11; another
    // operation without names gets every row that the status allows.
    if (requested.is_absent())
        return req.operation() != ipp_operation::GET_JOBS || row.flags & in_job_lists;
    return requested.has("all") || requested.has(row.name);
}

}  // namespace

bool ipp_read_job(std::uint32_t job_id, ipp_job *job)
{
    if (smjob_get_status(job_id, &job->status) != SMJOB_OK) {
        IPP_LOG(LOG_DEBUG, "IPP: _printer_job_attributes - ERROR smjob_get_status call failed!\n");
        return false;
    }
    if (smjob_get_ticket(job_id, &job->ticket) != SMJOB_OK) {
        IPP_LOG(LOG_DEBUG, "IPP: _printer_job_attributes - ERROR smjob_get_ticket call failed!\n");
        return false;
    }
    // The type is checked last, so status and ticket are already filled when a job of another kind
    // gives false; use *job only after true.
    return job->ticket.job_type == SMJOB_TYPE_PRINT;
}

ipp_job_attr_set ipp_job_attr_mark_requested(const ipp_req_ctxt_t &req)
{
    const ipp_req_attrs requested{req};
    ipp_job_attr_set wanted;
    for (std::size_t i = 0; i < std::size(job_attr_req_tbl); ++i) {
        const job_attr &row = job_attr_req_tbl[i];
        wanted[i] =
            ipp_job_attr_allowed(row, req.status) && ipp_job_attr_is_requested(row, req, requested);
    }
    return wanted;
}

void ipp_add_job_group(const ipp_req_ctxt_t &req, const ipp_job &job, ipp_job_attr_set wanted,
                       ipp_attr_grps &out)
{
    out.add_group(JOB_ATTRIBUTES);
    for (std::size_t i = 0; i < std::size(job_attr_req_tbl); ++i) {
        if (!wanted[i])
            continue;
        // The name goes first, since add_values adds to the last attribute of out.
        out.add_attr(job_attr_req_tbl[i].name);
        job_attr_req_tbl[i].add_values(req, job, out);
    }
}
