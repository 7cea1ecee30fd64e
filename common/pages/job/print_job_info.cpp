#include "common/pages/job/print_job_info.h"

#include <utility>

#include "common/base/memory/memory.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/router/router.h"
#include "kits/kernel/guards.h"

namespace {

// Held while a listener runs, so that a port can't go away under it.
tx_mutex listener_lock{.name = "print_job_info", .inherit = true};

void count(PrintJobInfo_t &info, print_job_event event)
{
    switch (event) {
    case print_job_event::started:
        ++info.open_jobs;
        break;
    case print_job_event::interrupted:
        print_job_info_set_end_reason(&info, print_end_interrupted);
        [[fallthrough]];
    case print_job_event::completed:
    case print_job_event::aborted:
    case print_job_event::canceled:
        --info.open_jobs;
        break;
    case print_job_event::sheet_completed:
        ++info.sheets_completed;
        break;
    case print_job_event::paused:
    case print_job_event::resumed:
        break;
    }
}

}  // namespace

PrintJobInfo_t *print_job_info_create(IOReg *pipe)
{
    print_job_info_destroy(pipe);
    pipe->job_info = new (mem_system) PrintJobInfo_t;
    return pipe->job_info;
}

void print_job_info_destroy(IOReg *pipe)
{
    if (PrintJobInfo_t *info = std::exchange(pipe->job_info, nullptr)) {
        print_job_info_listen(info, nullptr, nullptr);
        print_job_info_release(info);
    }
}

void print_job_info_listen(PrintJobInfo_t *info, print_job_listener listener, void *context)
{
    mutex_guard guard{listener_lock};
    info->listener = listener;
    info->context = context;
}

void print_job_info_cancel(PrintJobInfo_t *info)
{
    info->cancel_requested = true;
    // The job manager looks at the flag after every message, so a full mailbox does no harm. The
    // message itself does nothing: only with SYS_START is it an order to cancel.
    MESSAGE wake_up{.msgType = MSG_CANCELJOB, .param1 = LOCAL_RESUME};
    router_try_send_msg(JOBMGRID, &wake_up);
}

PrintJobInfo_t *print_job_info_retain(PrintJobInfo_t *info)
{
    if (info)
        ++info->references;
    return info;
}

void print_job_info_release(PrintJobInfo_t *info)
{
    if (info && --info->references == 0)
        mem_delete(info);
}

void print_job_info_report(PrintJobInfo_t *info, print_job_event event)
{
    if (!info)
        return;
    mutex_guard guard{listener_lock};
    count(*info, event);
    if (info->listener)
        info->listener(event, info, info->context);
}

print_job_event print_job_info_outcome_of_cancel()
{
    return sys_job_mgr_is_shutting_down() ? print_job_event::interrupted
                                          : print_job_event::canceled;
}

void print_job_info_set_end_reason(PrintJobInfo_t *info, print_end_reason reason)
{
    if (info && info->end_reason == print_end_normal)
        info->end_reason = reason;
}
