/*
 * Links the pages through `queued.next` and walks the list with two positions: sheets are taken at
 * `next_`, and pages are freed at `first_`. At the end of a pass `next_` goes back to `run_`, or
 * on to the following run after the last pass. Deliveries lag behind, so a page stays until its
 * own count of sheets is used up.
 */
#include "common/print/manager/page_queue.h"

#include <utility>

#include "common/base/debug/assert.h"

void job_page_queue::append(PAGE_DATA *page)
{
    page->queued.sheets_left = page->copies;
    if (last_)
        last_->queued.next = page;
    else
        first_ = page;
    last_ = page;
    if (!run_) {
        run_ = page;
        passes_left_ = page->copies;
    }
    if (!next_)
        next_ = page;
    // With one copy there is nothing to collate, and so no reason to keep the page.
    if (page->copies == 1)
        end_run();
}

void job_page_queue::end_run()
{
    if (!last_ || last_->queued.ends_run)
        return;
    last_->queued.ends_run = true;
    // The pass had already taken this page and was waiting for another, so take_sheet() can't
    // finish it any more.
    if (!next_)
        finish_pass(*last_);
}

PAGE_DATA *job_page_queue::take_sheet()
{
    PAGE_DATA *page = next_;
    if (page && page->queued.ends_run)
        finish_pass(*page);
    else if (page)
        next_ = page->queued.next;
    return page;
}

void job_page_queue::finish_pass(const PAGE_DATA &last_of_run)
{
    if (--passes_left_ == 0) {
        run_ = last_of_run.queued.next;
        passes_left_ = run_ ? run_->copies : 0;
    }
    next_ = run_;
}

void job_page_queue::sheet_delivered(PAGE_DATA *page)
{
    if (--page->queued.sheets_left > 0)
        return;
    DBG_ASSERT(page == first_);
    free_first();
}

bool job_page_queue::holds_only_an_open_run() const
{
    for (const PAGE_DATA *page = first_; page; page = page->queued.next) {
        if (page->queued.ends_run)
            return false;
    }
    return !is_empty();
}

void job_page_queue::clear()
{
    while (first_)
        free_first();
    // append() sets `passes_left_` together with `run_`.
    run_ = next_ = nullptr;
}

void job_page_queue::free_first()
{
    page_data_free(std::exchange(first_, first_->queued.next));
    if (!first_)
        last_ = nullptr;
}
