/*
 * Keeps a list of the running print, copy and scan jobs, and has the panel show the oldest of
 * them. The observer sorts the job manager's events into starts, ends and cancellations. Starts
 * and ends change the list in replace() under the lock; the panel and the copy, print and scan
 * parts are told after it is released. Copies may queue behind each other, so their page count
 * restarts only when a copy starts alone or the one before it has ended.
 */
#include "common/panel/system_interface/ui_sys_jobs.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/pages/status/print_status.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/panel/system_interface/ui_sys_scan.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t observer_key = 0x55494A42;  // "UIJB"
constexpr std::uint32_t no_job = 0;                 // ids count from 1

struct running_job {
    std::uint32_t id = no_job;
    JOB_TYPES type = ejob_NULL;
};

struct {
    tx_mutex lock;
    // A place with the id no_job is free.
    std::array<running_job, 20> running;
    // Set only in replace(), together with the list.
    running_job current;  // the one that the panel shows
    Observer_t observer;
} jobs;

bool is_shown(JOB_TYPES type)
{
    return panel_is_print_job(type) || panel_is_copy_job(type) || panel_is_scan_job(type);
}

// Call it with the lock held. The lowest id is the oldest job: of 7 and 9 it takes 7, and 9 once 7
// has ended. Without jobs the result has the id no_job.
running_job find_oldest()
{
    running_job oldest;
    for (const running_job &job : jobs.running)
        if (job.id != no_job && (oldest.id == no_job || job.id < oldest.id))
            oldest = job;
    return oldest;
}

// Puts `by` into the place of the job `id`, or with no_job into a free place. Returns the job that
// the panel showed before, and the one that it shows now.
std::pair<running_job, running_job> replace(std::uint32_t id, running_job by)
{
    mutex_guard guard{jobs.lock};
    // One search does for both uses, as a free place is found by the id no_job. If nothing is
    // found, because all 20 places are taken or the job isn't listed, the list stays as it is.
    if (auto place = std::ranges::find(jobs.running, id, &running_job::id);
        place != jobs.running.end())
        *place = by;
    // Done under the same lock as the change, so that the two jobs returned show the effect of
    // this change alone.
    running_job before = std::exchange(jobs.current, find_oldest());
    return {before, jobs.current};
}

std::ptrdiff_t count_running(bool (*is_meant)(JOB_TYPES type))
{
    mutex_guard guard{jobs.lock};
    return std::ranges::count_if(jobs.running, [is_meant](const running_job &job) {
        // Free places are left out first, because a test such as "not a copy" could hold for their
        // empty type.
        return job.id != no_job && is_meant(job.type);
    });
}

std::ptrdiff_t count_copies()
{
    return count_running(panel_is_copy_job);
}

void show(running_job before, running_job now)
{
    // A job that starts behind the one shown doesn't change the type, but the status is evaluated
    // again in either case.
    if (now.id != before.id)
        ui_app_status_jobtype_set(now.type);
    ui_status_event_set(ui_status_reevaluate);
}

// A job that was cancelled before it printed or scanned leaves no other status behind.
void post_idle_after(JOB_TYPES type)
{
    std::uint32_t word = pec_get_current_printstatus();
    // With any other status word the printer still has something to report, which idle would cover
    // up.
    if (panel_is_print_job(type) && (word == status_ready || word == status_sleeping))
        ui_sys_print_post_idle();
    if (panel_is_scan_job(type) && !ui_sys_scan_is_busy())
        ui_sys_scan_post_idle();
}

void take_start(running_job job)
{
    auto [before, now] = replace(no_job, job);
    LOG_LINE(panel_log_id, LOG_NOTICE, "sjm_event_cb:JOB START new,type:%d,id:%d,sts:%d, T:%d\n",
             job.type, job.id, sjm_job_started, tx_time_get());
    show(before, now);
    // The new job is already in the list, so 1 means that it is the only copy. Beginning again for
    // a second one would reset the counts of the copy at work.
    if (panel_is_copy_job(job.type) && count_copies() == 1)
        ui_sys_copy_job_begins();
}

void take_end(running_job job)
{
    auto [before, now] = replace(job.id, {});
    LOG_LINE(panel_log_id, LOG_NOTICE, "\nsjm_event_cb:JOB DONE,jobT:%d,id:%d,sts:%d, T:%d\n",
             job.type, job.id, sjm_job_done, tx_time_get());
    show(before, now);
    if (panel_is_copy_job(job.type)) {
        // The ended copy has left the list by now, so what is counted are the others.
        if (count_copies() > 0)
            ui_sys_copy_job_begins();  // another, which waited for this one
        else
            ui_sys_copy_jobs_end();
    }
    // While another job is shown, the status is that job's concern.
    if (now.id == no_job)
        post_idle_after(job.type);
}

// The job's paper-out or feed jam stays until the engine has given the job up. Until then the user
// needn't see it.
void take_cancel(running_job job)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "sjm_event_cb:job cancelling, T:%d\n", tx_time_get());
    if (panel_is_copy_job(job.type))
        ui_sys_copy_job_cancels();
    if (!panel_is_scan_job(job.type) && comb_sts_paper_out())
        ui_sys_print_err_ignore_set(true);
}

void sjm_event_cb(Observer_t *, Subject_t *subject)
{
    running_job job{sjm_get_job_status_job_id(subject), sjm_get_job_status_job_type(subject)};
    // An id of no_job must not get further: replace() would take it for a free place.
    if (job.id == no_job || !is_shown(job.type))
        return;
    switch (sjm_get_job_status_state(subject)) {
    case sjm_job_started:
        take_start(job);
        break;
    case sjm_job_done:
        take_end(job);
        break;
    case sjm_job_cancelling:
    case sjm_job_cancelling_next:
        take_cancel(job);
        break;
    default:
        break;
    }
}

}  // namespace

std::uint32_t ui_sys_current_job_id()
{
    return jobs.current.id;
}

std::uint32_t ui_sys_current_copy_id()
{
    // Gives no_job also when a copy waits behind a print or scan that is shown.
    return panel_is_copy_job(jobs.current.type) ? jobs.current.id : no_job;
}

bool ui_sys_jobs_other_than_copy()
{
    // The list holds only prints, scans and copies, so this asks for prints and scans.
    return count_running([](JOB_TYPES type) { return !panel_is_copy_job(type); }) > 0;
}

void ui_sys_jobs_init()
{
    // The lock must exist before the observer is attached, as the callback takes it.
    tx_mutex_create(jobs.lock, "sjmjob_start_semaphore", true);
    jobs.observer = {.update = sjm_event_cb, .subject_observer_oid_key = observer_key};
    sjm_attach_observer(&jobs.observer);
}
