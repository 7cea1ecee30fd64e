// ui_sys_copy.h: the panel's copies: how they are started, what the user answers, and which page is
// at work. The settings themselves are the copier's: see common/copy/settings/copy_conf.h.
#pragma once

#include <cstdint>

struct CopyConf;

// --- starting. Return false when the scanner isn't ready, any job runs, the settings can't be
// copied with, or memory is short.

bool ui_sys_copy_startjob(const CopyConf &settings);
// Copies an ID card.
bool ui_sys_copy_copyid_jobstart(const CopyConf &settings);

// --- the user's answers

// "ok" for the next original or side, "done" for no more, or "cancel". Returns 1 for these, also
// when there is nothing to answer, and 0 for another text.
int ui_sys_copy_response(const char *answer);
// Whether the copier waits for an answer.
bool ui_sys_copy_needs_user();

// The running or last copy was given up, by anybody.
bool ui_sys_copy_is_cancelled();

// --- progress

struct ui_sys_copy_progress {
    std::uint32_t page = 1, copy = 1;  // at work
    std::uint32_t copies = 1;
    std::uint32_t sheet = 1, sheets = 1;  // of the whole job, as far as it is known
};
ui_sys_copy_progress ui_sys_copy_get_progress();

// The page and the copy, both from 1, that follow `printed` sheets. Of copies that aren't collated,
// all of a page come first.
struct copy_position {
    std::uint32_t page, copy;
};
copy_position ui_sys_copy_position(std::uint32_t printed, std::uint32_t copies, std::uint32_t pages,
                                   bool collated);

// --- for service: copies and scans without end

void ui_sys_contcopy_start();
void ui_sys_contcopy_stop();
void ui_sys_contscan_start();
void ui_sys_contscan_stop();

// Tells the panel that a calibration graph has ended.
void send_cal_graph_end_ui_event();

// --- for ui_sys_jobs.cpp, which follows the jobs

// A copy has started while no other ran, or the one before it has ended.
void ui_sys_copy_job_begins();
// A copy is being cancelled.
void ui_sys_copy_job_cancels();
// No copy runs any more.
void ui_sys_copy_jobs_end();

void ui_sys_copy_init();
