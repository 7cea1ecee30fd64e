// smjob_cmd.h: the "smjob" debug commands.
#pragma once

#include "common/services/jobs/smjob_types.h"

void smjob_cmd_init();

// --- what they print, with cmd_printf()

void smjob_cmd_dump_ticket(const smjob_job_ticket &ticket);
void smjob_cmd_dump_doc_ticket(const smjob_doc_ticket &ticket);
void smjob_cmd_dump_print_list();
// Both print the history of print jobs, with those that still run. The first also says how
// far off each job's deadline is (smjob_table.h).
void smjob_cmd_dump_complete_list();
void smjob_cmd_dump_stack();
