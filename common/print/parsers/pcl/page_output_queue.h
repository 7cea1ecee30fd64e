// page_output_queue.h: takes finished pages from the interpreter ("Jux", see jux_host.h) to the
// print path, band by band.
//
// One page is under way at a time. The interpreter goes on with the next when the print path has
// room for it. A report is one job, which ends with the last page that its builders counted, and at
// the latest when its data has ended.
#pragma once

#include <cstdint>

#include "common/base/big_buffer/big_buffer.h"

struct jux_page {
    std::int32_t bits_per_pixel;
    std::int32_t lines;            // without the margins above and below
    std::int32_t pixels_per_line;  // as wide as the whole paper, rounded up to 32-bit words
    std::int32_t media_type;       // a jux_media
    std::int32_t paper_size;       // a jux_paper
    std::int32_t density;          // 0 (lightest) to 4
    std::int32_t copies;           // 0 means 1; the receiver gets 1
};

constexpr int jux_dots_per_inch = 600;

// The print path. It is called in the interpreter's thread.
struct jux_page_receiver {
    void (*page_start)(const jux_page &page);
    // The next lines of the page. The band is the receiver's, and has the "print" limiter's memory.
    void (*page_data)(BigBuffer *band);
    void (*page_end)();
    void (*job_end)();
};
// Once, before the interpreter puts out a page.
void jux_set_page_receiver(const jux_page_receiver *receiver);
// The receiver says that it has finished with the page.
void jux_page_taken();

// To be called when the interpreter asks for data and there is none. If it has put out no page
// since the previous call, this ends the job and returns true.
bool jux_end_job_if_idle();

// --- for the interpreter. The functions that return a number give 0, and
// FinishPageOutputQueuePage() 10 when it gets no page.

struct PageOutputQueueSet;
struct PageOutputQueuePage;
// Called when a page is finished, and then with a null page if the set is complete. `status` is 0.
using jux_page_callback = void (*)(PageOutputQueueSet *set, PageOutputQueuePage *page,
                                   std::int32_t status);

// Begins the job, unless one is open. There is one set at a time.
PageOutputQueueSet *CreatePageOutputQueueSet(jux_page_callback callback);
// Null while the page before isn't finished, or without a set.
PageOutputQueuePage *AddPageToPageOutputQueueSet(PageOutputQueueSet *set, const jux_page &page);
// No further page follows in the set.
std::int32_t CompletePageOutputQueueSet(PageOutputQueueSet *set);
// The next lines. The plane is always 0, black.
std::int32_t AddBandToPageOutputQueuePage(PageOutputQueuePage *page, std::int32_t plane,
                                          const void *data, std::int32_t size);
std::int32_t FinishPageOutputQueuePage(PageOutputQueuePage *page);
// Waits until the receiver has finished with the page of the set, at most two hours.
void DestroyPageOutputQueueSet(PageOutputQueueSet *set);
