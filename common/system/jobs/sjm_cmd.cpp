/*
 * Adds the shell command "sjm", which prints the jobs straight from job_table() and passes a
 * cancel on to the job manager's thread.
 */
#include "common/system/jobs/sjm_cmd.h"

#include "common/base/shell/cmd.h"
#include "common/system/jobs/job_table.h"

namespace {

int sjm_list_cmd(int, char **)
{
    // Indexed by job_stage. The empty name belongs to no_job, which the loop skips.
    static constexpr const char *stages[] = {"", "waiting", "running", "cancelling", "cancelled"};
    cmd_printf("%d active\n", sjm_get_active_job_count());
    for (job_entry &job : job_table()) {
        if (job.stage == job_stage::no_job)
            continue;
        cmd_printf("%5d  %-10s  %s:", job.job_id, stages[static_cast<int>(job.stage)],
                   sjm_job_type_name(job.job_type));
        const char *separator = " ";
        // Modules that have returned their grants stand in brackets.
        for (const job_grant &part : job.recipe()) {
            // A waiting job hasn't been given its grants yet, so its modules must not count as
            // having returned them.
            bool has_returned = job.has_started() && !part.out;
            cmd_printf(has_returned ? "%s(%s)" : "%s%s", separator,
                       router_module_name(part.module));
            separator = ", ";
        }
        cmd_printf("\n");
    }
    return CMD_OK;
}

int sjm_cancel_cmd(int, char **)
{
    // Only sends a request, so CMD_OK doesn't mean that a job was cancelled.
    sjm_cancel_current_job();
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"sjm", "System job manager", nullptr, nullptr, nullptr},
    {"sjm cancel", "Cancel the current active job", "", nullptr, sjm_cancel_cmd},
    {"sjm list", "List the jobs and the modules that work on them", "", nullptr, sjm_list_cmd,
     cmd_harmless},
};

}  // namespace

void sjm_cmd_init()
{
    cmd_register_all(commands);
}
