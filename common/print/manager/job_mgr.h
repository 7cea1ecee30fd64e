// job_mgr.h: the job manager, where the messages of every print job end (see print_records.h).
//
// It puts pages together, keeps them until their last copy is delivered, and hands them to the
// print manager sheet by sheet. It owns the resource e_Printer and has one job at a time; the job
// is over, and its port is told, when the last sheet lies in the bin.
#pragma once

#include <cstdint>

#include "common/base/observer/observer.h"
#include "common/pages/job/print_records.h"

constexpr std::uint32_t JOBMGR_PAGE_END_ID = 0x4A504745;  // "JPGE"

// The observer is called in the job manager's thread after each delivered sheet.
void job_mgr_attach_page_end_observer(Observer_t *observer);
// For the observer: the job, with the sheet's page in `page`.
const JOB_DATA *job_mgr_page_end_get_job(const Subject_t *subject);

// Whether whole pages wait to be printed, so that memory will come back.
bool job_mgr_holds_pages();

void job_mgr_init();
