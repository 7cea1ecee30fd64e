// smjob_dump.cpp: prints tickets to the debug console.
#include "common/base/debug/dbg.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_names.h"

namespace {

void dump_media_col(const smjob_media_col_t &media)
{
    dbg_printf("\tStart media collection\n");
    dbg_printf("\t\tX dimension: %d\n", media.x_dimension);
    dbg_printf("\t\tY dimension: %d\n", media.y_dimension);
    dbg_printf("\t\tBottom margin: %d\n", media.bottom_margin);
    dbg_printf("\t\tLeft margin: %d\n", media.left_margin);
    dbg_printf("\t\tRight margin: %d\n", media.right_margin);
    dbg_printf("\t\tTop margin: %d\n", media.top_margin);
    dbg_printf("\t\tSource: %s\n", media.media_source);
    dbg_printf("\t\tType: %s\n", media.media_type);
    dbg_printf("\t\tOutput bin: %s\n", media.output_bin);
    dbg_printf("\tEnd media collection\n");
}

void dump_print_processing(const smjob_print_doc_processing &print)
{
    dbg_printf("\tCopies: %d\n", print.copies);
    dbg_printf("\tMedia size: %d\n", print.media_size);
    dbg_printf("\tMedia type: %d\n", print.media_type);
    dump_media_col(print.media_col);
    dbg_printf("\tCollate: %d\n", print.collate);
    dbg_printf("\tSides: %s\n", print.sides);
    dbg_printf("\tQuality: %s\n", smjob_name(print.quality));
    dbg_printf("\tColor mode: %s\n", print.color_mode);
}

void dump_processing(const smjob_doc_processing &processing, smjob_type_t type)
{
    dbg_printf("\tOrientation: %s\n", smjob_name(processing.orientation));
    dbg_printf("\tStart Resolution\n");
    dbg_printf("\t\tWidth: %d\n", processing.resolution.x);
    dbg_printf("\t\tHeight: %d\n", processing.resolution.y);
    dbg_printf("\t\tUints: %s\n", smjob_name(processing.resolution.units));
    dbg_printf("\tEnd Resolution\n");
    if (type == SMJOB_TYPE_PRINT)
        dump_print_processing(processing.print);
    else
        dbg_printf("Cannot display document processing for job type: %d\n", type);
    dbg_printf("\tMust honor mask\n");
    for (int i = 0; std::uint32_t mask : processing.must_honor)
        dbg_printf("\t\tMask[%d]: %#x\n", i++, mask);
    dbg_printf("End Document Processing\n");
}

}  // namespace

void smjob_dump_job_ticket(const smjob_job_ticket *ticket)
{
    dbg_printf("Job type: %s\n", smjob_name(ticket->job_type));
    dbg_printf("\nStart Job Description\n");
    dbg_printf("\tJob name: %s\n", ticket->job_name);
    dbg_printf("\tOriginating user name: %s\n", ticket->originating_user_name);
    dbg_printf("End Job Description\n");
    dbg_printf("\nStart Job Processing\n");
    dbg_printf("\tPriority: %d\n", ticket->priority);
    dbg_printf("End Job Processing\n");
    dbg_printf("\nStart Document Processing\n");
    dump_processing(ticket->processing, ticket->job_type);
}

void smjob_dump_doc_ticket(const smjob_doc_ticket *ticket, smjob_type_t type)
{
    dbg_printf("Document Description\n");
    dbg_printf("Name: %s\n", ticket->name);
    dbg_printf("Job Type: %s\n", smjob_name(type));
    if (type == SMJOB_TYPE_PRINT || type == SMJOB_TYPE_FAXOUT) {
        dbg_printf("Print description\n");
        dbg_printf("\tCompression: %s\n", ticket->compression);
        dbg_printf("\tFormat: %s\n", ticket->format);
    } else {
        dbg_printf("Cannot display document description for job type: %d\n", type);
    }
    dbg_printf("\nDocument Processing\n");
    dump_processing(ticket->processing, type);
}
