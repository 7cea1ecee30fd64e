// ui_sys_jobs.h: which job the panel shows: the oldest of those that run.
#pragma once

#include <cstdint>

// 0 without a job.
std::uint32_t ui_sys_current_job_id();
// 0 unless that job is a copy.
std::uint32_t ui_sys_current_copy_id();

// A job other than a copy has the printer or the scanner.
bool ui_sys_jobs_other_than_copy();

void ui_sys_jobs_init();
