// ui_sys_copy.h: the panel's copies: how they are started, what the user answers, and which page is
// at work. The settings themselves are the copier's: see common/copy/settings/copy_conf.h.
#pragma once

#include <cstdint>

struct CopyConf;

// --- starting. Return false when the scanner isn't ready, or another job holds the printer.

bool ui_sys_copy_startjob(const CopyConf &settings);
bool ui_sys_copy_copyid_jobstart(const CopyConf &settings);

// --- what counts for the pages. The first also stores the number.

void ui_sys_copy_set_copies(std::uint32_t copies);
void ui_sys_copy_collation_mark_set(bool collated);
void ui_sys_copy_duplex_mark_set(bool duplex);
// A copy_poster_t.
void ui_sys_copy_poster_code_set(std::uint8_t poster);
// The panel's own number for the layout.
void ui_sys_copy_layout_mode_set(std::uint8_t mode);
std::uint8_t ui_sys_copy_layout_mode_get();

// --- answers: "ok" for the next page, "done" for no more, or "cancel". Return 1 for these, else 0.

int ui_sys_copy_response(const char *answer);
int ui_sys_idcopy_response(const char *answer);

// --- progress

bool ui_sys_copy_needs_user();
struct ui_sys_copy_progress {
    std::uint32_t page, copy, copies;
    std::uint32_t printed, total;  // sheets of the whole job
};
ui_sys_copy_progress ui_sys_copy_get_progress();

// --- for service: copies and scans without end

void ui_sys_contcopy_start();
void ui_sys_contcopy_stop();
void ui_sys_contscan_start();
void ui_sys_contscan_stop();

// --- for the jobs and the scanner

void ui_sys_copy_job_started(std::uint32_t id);
void ui_sys_copy_job_done();
void ui_sys_copy_job_cancelling();
void ui_sys_copy_other_job(bool runs);

void send_paper_present_ui_event(bool present);
void send_cal_graph_end_ui_event();

void ui_sys_copy_init();
