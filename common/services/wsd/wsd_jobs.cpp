#include "common/services/wsd/wsd_jobs.h"

#include <algorithm>
#include <iterator>

#include "common/services/jobs/smjob.h"
#include "common/services/wsd/wsd_log.h"
#include "kits/kernel/guards.h"
#include "kits/posix/posix.h"

namespace {

constexpr const char *state_names[] = {"Aborted", "Canceled",     "Completed",  "Creating",
                                       "Pending", "Pending-Held", "Processing", "ProcessingStopped",
                                       "Started", "Terminating"};
static_assert(std::size(state_names) == static_cast<int>(wsd_state::terminating) + 1);

constexpr const char *reason_names[] = {"CompressionError",
                                        "DocumentAccessError",
                                        "DocumentFormatError",
                                        "DocumentTimeoutError",
                                        "DocumentTransferError",
                                        "JobCanceledAtDevice",
                                        "JobCanceledByUser",
                                        "JobCompletedSuccessfully",
                                        "JobCompletedWithErrors",
                                        "JobCompletedWithWarnings",
                                        "JobIncoming",
                                        "JobPasswordWait",
                                        "JobPrinting",
                                        "None",
                                        "PrinterStopped",
                                        "UnsupportedCompression",
                                        "UnsupportedDocumentFormat",
                                        "InvalidScanTicket",
                                        "ImageTransferError",
                                        "JobScanning",
                                        "JobScanningAndTransferring",
                                        "JobTimedOut",
                                        "JobTransferring",
                                        "ScannerStopped"};
static_assert(std::size(reason_names) == static_cast<int>(wsd_reason::scanner_stopped) + 1);

struct {
    tx_mutex lock{.name = "wsd_job_history_lock", .inherit = true};
    std::vector<wsd_job> jobs;  // in the order of their creation, or of their end
    std::uint32_t created = 0;  // since power-on
} history;

}  // namespace

const char *wsd_job_state_name(wsd_state state)
{
    return state_names[static_cast<int>(state)];
}

const char *wsd_job_reason_name(wsd_reason reason)
{
    return reason_names[static_cast<int>(reason)];
}

std::time_t wsd_get_time()
{
    return px_clock().seconds;
}

std::string wsd_time_text(std::time_t time)
{
    char text[32];
    std::tm parts;
    gmtime_r(&time, &parts);
    std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts);
    return text;
}

std::uint32_t wsd_new_job(wsd_protocol protocol, const std::string &name,
                          const std::string &user_name, std::shared_ptr<void> details)
{
    mutex_guard guard{history.lock};
    bool is_scanning = std::ranges::any_of(history.jobs, [](const wsd_job &job) {
        return job.active && job.protocol == wsd_protocol::scan;
    });
    if ((protocol == wsd_protocol::scan && is_scanning) || history.jobs.size() >= wsd_most_jobs)
        return 0;
    history.jobs.push_back({.id = smjob_first_job_id() + history.created++,
                            .protocol = protocol,
                            .name = name,
                            .user_name = user_name,
                            .created_time = wsd_get_time(),
                            .details = std::move(details)});
    return history.jobs.back().id;
}

std::optional<wsd_job> wsd_find_job(wsd_protocol protocol, std::uint32_t id)
{
    mutex_guard guard{history.lock};
    auto job = std::ranges::find(history.jobs, id, &wsd_job::id);
    if (job == history.jobs.end() || job->protocol != protocol)
        return std::nullopt;
    return *job;
}

std::optional<wsd_job> wsd_change_job(std::uint32_t id, const wsd_job_change &change)
{
    mutex_guard guard{history.lock};
    auto job = std::ranges::find(history.jobs, id, &wsd_job::id);
    if (job == history.jobs.end())
        return std::nullopt;
    change(*job);
    return *job;
}

std::optional<wsd_job> wsd_end_job(std::uint32_t id, wsd_state state, wsd_reason reason)
{
    mutex_guard guard{history.lock};
    auto job = std::ranges::find(history.jobs, id, &wsd_job::id);
    if (job == history.jobs.end() || !job->active)
        return std::nullopt;
    job->active = false;
    job->state = state;
    job->reason = reason;
    job->completed_time = wsd_get_time();
    std::rotate(job, job + 1, history.jobs.end());
    wsd_job ended = history.jobs.back();
    if (std::ranges::count(history.jobs, false, &wsd_job::active) > wsd_most_ended_jobs)
        history.jobs.erase(std::ranges::find(history.jobs, false, &wsd_job::active));
    return ended;
}

std::vector<wsd_job> wsd_list_jobs(wsd_protocol protocol)
{
    std::vector<wsd_job> found;
    mutex_guard guard{history.lock};
    std::ranges::copy_if(history.jobs, std::back_inserter(found),
                         [=](const wsd_job &job) { return job.protocol == protocol; });
    return found;
}

void wsd_job_dump(const char *title, const wsd_job &job)
{
    WSD_LOG(LOG_DEBUG, "WSD: %s:\n\n", title);
    WSD_LOG(LOG_DEBUG, "WSD: job->active            = %d\n", job.active);
    WSD_LOG(LOG_DEBUG, "WSD: job->protocol          = %d\n", job.protocol);
    WSD_LOG(LOG_DEBUG, "WSD: job->id                = %d\n", job.id);
    WSD_LOG(LOG_DEBUG, "WSD: job->state             = %s\n", wsd_job_state_name(job.state));
    WSD_LOG(LOG_DEBUG, "WSD: job->reasons           = %s\n", wsd_job_reason_name(job.reason));
    WSD_LOG(LOG_DEBUG, "WSD: job->name              = %s\n", job.name.c_str());
    WSD_LOG(LOG_DEBUG, "WSD: job->user_name         = %s\n", job.user_name.c_str());
    WSD_LOG(LOG_DEBUG, "WSD: job->koctets_processed = %d\n", job.koctets_processed);
    WSD_LOG(LOG_DEBUG, "WSD: job->sheets_completed  = %d\n", job.sheets_completed);
    WSD_LOG(LOG_DEBUG, "WSD: job->num_documents     = %d\n", job.num_documents);
    WSD_LOG(LOG_DEBUG, "WSD: job->doc_name          = %s\n", job.doc_name.c_str());
    WSD_LOG(LOG_DEBUG, "WSD: job->job_created_time       = %d\n",
            static_cast<int>(job.created_time));
    WSD_LOG(LOG_DEBUG, "WSD: job->job_completed_time     = %d\n\n",
            static_cast<int>(job.completed_time));
}

void wsd_job_dump_all()
{
    for (wsd_protocol protocol : {wsd_protocol::print, wsd_protocol::scan}) {
        for (const wsd_job &job : wsd_list_jobs(protocol))
            wsd_job_dump("", job);
    }
}
