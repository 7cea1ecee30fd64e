// wsd_scanapp.h: scans the pages of one job at a time, and looks after them until the client has
// fetched them.
//
// Any thread may call.
#pragma once

#include <memory>

#include "common/scan/client/page_queue.h"
#include "common/services/wsd/scan/wsd_scan_image.h"
#include "common/services/wsd/scan/wsd_scan_settings.h"

struct wsd_job;

// What the scan service keeps with a job, in wsd_job::details.
struct wsd_scan_details {
    wsd_scan_ticket requested, valid;
    wsd_image_params image{};  // of every page; without lines until the scanner has told its size
    page_queue pages;
    bool is_being_sent = false;  // a request has the next page
    bool has_delivered = false;  // a page has begun its way to the client
};

// The job must be one of the scan service.
std::shared_ptr<wsd_scan_details> wsd_scan_details_of(const wsd_job &job);

// Returns whether a new job may begin: the scanner takes one, and the last job's pages have been
// fetched. When no client has begun to fetch them 2 s after the scan, the call gives them up, and a
// later one returns true.
bool wsd_scanapp_make_room();

// False: the last job isn't over yet, or memory is short.
bool wsd_scanapp_start_job(std::uint32_t job_id, std::shared_ptr<wsd_scan_details> details,
                           scanvar_owner settings);

// Ends that job's scan, and drops its pages. Subscribers learn of the job's end a little later.
// Does nothing when it isn't the current job.
void wsd_scanapp_cancel_job(std::uint32_t job_id);

// The job that was started last, or 0.
std::uint32_t wsd_scan_get_current_job_id();

void wsd_scanapp_init();
