// smjob_cmd_dump.cpp: what the "smjob" commands print of tickets and jobs.
#include "common/base/shell/cmd.h"
#include "common/services/jobs/smjob_cmd.h"
#include "common/services/jobs/smjob_names.h"
#include "common/services/jobs/smjob_table.h"

namespace {

struct job_copy {
    smjob_job_ticket ticket;
    smjob_job_status status;
    std::uint32_t event_mask;
    std::uint32_t seconds_left;
};

// A command's output may be slow, so it prints copies and doesn't hold the lock meanwhile.
bool copy_job(smjob_list list, unsigned position, job_copy *copy)
{
    mutex_guard guard{smjob_lock};
    const smjob_job_entry *job = smjob_mgr_next_job(list, nullptr);
    for (; job && position > 0; --position)
        job = smjob_mgr_next_job(list, job);
    if (job)
        *copy = {job->job_ticket, job->job_status, job->event_mask, smjob_mgr_seconds_left(*job)};
    return job;
}

enum class expiry : bool { left_out, printed };

void dump_job(const job_copy &job, expiry time_left)
{
    const smjob_job_status &status = job.status;
    cmd_printf("Job Entry: \n");
    cmd_printf("\tjob_event_mask:        %ld\n", job.event_mask);
    cmd_printf("\tdocument:              %s\n",
               status.num_documents > 0 ? "document present" : "no document");
    if (time_left == expiry::printed)
        cmd_printf("\texpires in:            %ld seconds\n", job.seconds_left);
    cmd_printf("Job Status:\n");
    cmd_printf("\tjob ID:                %ld\n", status.job_id);
    cmd_printf("\tnum docs:              %ld\n", status.num_documents);
    cmd_printf("\tjob state:             %s\n", smjob_name(status.state));
    cmd_printf("\tjob state num reasons: %ld\n", status.num_reasons);
    for (std::uint32_t i = 0; i < status.num_reasons; ++i)
        cmd_printf("\tjob state reason:      %s\n", smjob_name(status.reasons[i]));
    cmd_printf("\tkoctets processed:     %ld\n", status.koctets_processed);
    cmd_printf("\tsheets completed:      %ld\n", status.sheets_completed);
    smjob_cmd_dump_ticket(job.ticket);
    cmd_printf("----------------------------------------------------- \n");
}

void dump_list(const char *title, smjob_list list, expiry time_left)
{
    cmd_printf("------------Start of %s------------ \n", title);
    job_copy job;
    for (unsigned position = 0; copy_job(list, position, &job); ++position)
        dump_job(job, time_left);
    cmd_printf("------------End of %s------------ \n", title);
}

}  // namespace

void smjob_cmd_dump_ticket(const smjob_job_ticket &ticket)
{
    const smjob_doc_processing &processing = ticket.processing;
    const smjob_print_doc_processing &print = processing.print;
    cmd_printf("SM Job Ticket: %p\n", &ticket);
    cmd_printf("\t  job type: %s\n", smjob_name(ticket.job_type));
    cmd_printf("\t  job name: %s\n", ticket.job_name);
    cmd_printf("\t  originating user name: %s\n", ticket.originating_user_name);
    cmd_printf("\t  orientation: %s\n", smjob_name(processing.orientation));
    cmd_printf("\t  resolution width: %ld\n", processing.resolution.x);
    cmd_printf("\t  resolution height: %ld\n", processing.resolution.y);
    cmd_printf("\t  resolution units: %s\n", smjob_name(processing.resolution.units));
    if (ticket.job_type == SMJOB_TYPE_PRINT || ticket.job_type == SMJOB_TYPE_FAXOUT) {
        cmd_printf("\t  print processing copies: %ld\n", print.copies);
        cmd_printf("\t  print processing media size: %d\n", print.media_size);
        cmd_printf("\t  print processing media type: %d\n", print.media_type);
        cmd_printf("\t  print processing sheet collate: %s\n", print.collate ? "TRUE" : "FALSE");
        cmd_printf("\t  print processing sides: %s\n", print.sides);
        cmd_printf("\t  print processing quality: %s\n", smjob_name(print.quality));
    } else {
        cmd_printf("\t  scan processing input source: %s\n",
                   smjob_name(processing.scan.input_source));
        cmd_printf("\t  scan processing compression: %s\n", processing.scan.compression);
        cmd_printf("\t  scan processing format: %s\n", processing.scan.format);
    }
}

void smjob_cmd_dump_doc_ticket(const smjob_doc_ticket &ticket)
{
    const smjob_doc_processing &processing = ticket.processing;
    const smjob_print_doc_processing &print = processing.print;
    cmd_printf("\nSM Document Ticket: %p\n", &ticket);
    cmd_printf("\n  Document Description: \n");
    cmd_printf("\tDoc Name: %s\n", ticket.name);
    cmd_printf("\tType:\n");
    cmd_printf("\t\tPrint Compression: %s\n", ticket.compression);
    cmd_printf("\t\tPrint Format: %s\n", ticket.format);
    cmd_printf("\n  Document Processing: \n");
    cmd_printf("\tOrientation: %s\n", smjob_name(processing.orientation));
    cmd_printf("\tResolution: \n");
    cmd_printf("\t\tWidth: %ld\n", processing.resolution.x);
    cmd_printf("\t\tHeight: %ld\n", processing.resolution.y);
    cmd_printf("\t\tUnits: %s\n", smjob_name(processing.resolution.units));
    cmd_printf("\tType:\n");
    cmd_printf("\t\tPrint Copies: %ld\n", print.copies);
    cmd_printf("\t\tPrint Media Size: %d\n", print.media_size);
    cmd_printf("\t\tPrint Media Type: %d\n", print.media_type);
    cmd_printf("\t\tPrint Sheets Collate: %d\n", print.collate);
    cmd_printf("\t\tPrint Sides: %s\n", print.sides);
    cmd_printf("\t\tPrint Quality: %s\n", smjob_name(print.quality));
    for (int i = 0; std::uint32_t mask : processing.must_honor)
        cmd_printf("  Attributes Must Honor[%d]: %ld \n", i++, mask);
}

void smjob_cmd_dump_print_list()
{
    dump_list("JOBS_PRINT_LIST", smjob_list::print_queue, expiry::printed);
}

void smjob_cmd_dump_complete_list()
{
    dump_list("COMPLETE_JOBS_LIST", smjob_list::history, expiry::printed);
}

void smjob_cmd_dump_stack()
{
    dump_list("Job History Stack List", smjob_list::history, expiry::left_out);
}
