// smjob_print_ticket.h: a job ticket in the terms of the print path.
#pragma once

#include "common/pages/job/print_job_info.h"
#include "common/services/jobs/smjob_types.h"

// Values that the printer doesn't have are left to the document and the print settings. So are one
// copy and plain paper, which every ticket has unless its creator asks for something else.
print_ticket smjob_to_print_ticket(const smjob_job_ticket &ticket);
