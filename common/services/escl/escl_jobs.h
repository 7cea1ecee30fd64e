// escl_jobs.h: the scan jobs of eSCL clients. The job manager runs them and knows their states;
// here is what only this protocol needs, of the newest five.
//
// Any thread may call.
#pragma once

#include <string_view>
#include <vector>

#include "common/network/http/http_resource.h"
#include "common/services/escl/escl_terms.h"

// Clients post their jobs here, and find each job below it, by its id.
constexpr std::string_view escl_jobs_path = "/eSCL/ScanJobs";

struct escl_job_info {
    std::uint32_t job_id;
    escl_job_state state;
    escl_reason reason;
    bool from_feeder;
    std::uint32_t images_completed;
    std::uint32_t images_transferred;

    bool is_active() const
    {
        return state == escl_job_state::pending || state == escl_job_state::processing;
    }
    // Whether it is being scanned, or its client fetches its pages. One that waits for its first
    // page to be fetched may have lost its client.
    bool is_at_work() const
    {
        return is_active() && (reason != escl_reason::transferring || images_transferred > 0);
    }
};

// Oldest first.
std::vector<escl_job_info> escl_list_jobs();

// Returns http_created and stores the job's id, or the status that tells the client why not:
// http_service_unavailable while the scanner is taken, http_conflict when the feeder can't feed.
http_status_t eSCL_ScanJob_Create(ippscan_settings_t settings, std::uint32_t &job_id);

// Ends the job, and waits until it has let go of the scanner, 22 s at most. False: there is no such
// job, or it has ended already.
bool eSCL_ScanJobs_Cancel(std::uint32_t job_id);

// Answers the request with the job's next page, or tells that there is none.
void eSCL_NextDocument(http_request_t request, std::uint32_t job_id);

// The answer has no body, since some clients would take it for the page.
void escl_reply_status(http_request_t request, http_status_t status);

// The feeder's state, from the sensors and what the scan manager has noticed.
escl_adf_state escl_get_adf_state();
