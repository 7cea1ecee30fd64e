// ui_sys_jobs.h: which job the panel shows: the oldest of those that run.
#pragma once

#include <cstdint>

// 0 without a job.
std::uint32_t ui_sys_current_job_id();

void ui_sys_jobs_init();
