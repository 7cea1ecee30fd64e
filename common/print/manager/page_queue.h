// page_queue.h: the whole pages of one job, and the order in which their sheets are printed.
//
// Pages form runs. A run is printed from its first page to its last, as often as its pages have
// copies. So a collated job is one run, and each page of an uncollated job is a run of its own. The
// first pass over a run begins while pages are still being added to it. A page is freed when its
// last sheet has been delivered.
#pragma once

#include "common/pages/job/print_records.h"

class job_page_queue {
public:
    // Takes the page over. All pages of a run must have the same number of copies.
    void append(PAGE_DATA *page);
    // The next page begins a new run.
    void end_run();

    // The page of the next sheet, or null when all sheets so far have been taken.
    PAGE_DATA *take_sheet();
    // Sheets are delivered in the order in which they were taken.
    void sheet_delivered(PAGE_DATA *page);

    bool is_empty() const { return first_ == nullptr; }
    // No page will be freed before the run is ended.
    bool holds_only_an_open_run() const;
    // Frees all pages.
    void clear();

private:
    void finish_pass(const PAGE_DATA &last_of_run);
    void free_first();

    PAGE_DATA *first_ = nullptr;
    PAGE_DATA *last_ = nullptr;
    PAGE_DATA *run_ = nullptr;       // the first page of the run whose sheets are being taken
    PAGE_DATA *next_ = nullptr;      // null: waiting for another page, or for the run's end
    std::uint32_t passes_left_ = 0;  // over that run, the current one included
};
