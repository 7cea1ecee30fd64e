/*
 * Turns the interpreter's sets, pages and bands into calls of one receiver. The handles point into
 * one static record, so a new set or page overwrites the one before. An event flag says that the
 * receiver is done with its last page: adding a page clears it, jux_page_taken() sets it, and
 * destroying the set waits for it, which holds the interpreter back. A job ends when its counted
 * pages are finished or when the interpreter is idle.
 */
#include "common/print/parsers/pcl/page_output_queue.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/pages/job/print_job_api.h"
#include "common/print/print_log.h"
#include "common/print/reports/collector.h"
#include "kits/kernel/kernel.h"

struct PageOutputQueueSet {
    jux_page_callback callback;
    bool complete;
};

struct PageOutputQueuePage {
    jux_page description;
    int number;
    std::uint32_t bytes_left;  // of the lines that were announced
};

namespace {

constexpr std::int32_t nothing_to_finish = 10;
constexpr std::uint32_t print_wait_ticks = 10;
constexpr int most_print_waits = 72000;  // two hours
// 36 waits of 10 ticks are 3.6 seconds.
constexpr int waits_per_message = 36;
constexpr std::uint32_t receiver_is_done = 1;  // with the last page that it was given

struct {
    const jux_page_receiver *receiver = nullptr;
    PageOutputQueueSet set{};
    PageOutputQueuePage page{};
    int sets = 0;
    bool page_in_use = false;
    tx_event_flags events;
    bool job_is_open = false;
    bool was_active = false;           // since the interpreter last found no data
    // With 0 no count is running, and the job ends through jux_end_job_if_idle().
    std::uint32_t job_pages_left = 0;  // of the internal report that is being printed
} output;

std::uint32_t page_bytes(const jux_page &page)
{
    auto bits_per_line = std::uint64_t(page.pixels_per_line) * std::uint64_t(page.bits_per_pixel);
    // A line is padded to whole bytes: 33 pixels of 1 bit take 5. The product is formed in 64
    // bits.
    return static_cast<std::uint32_t>((bits_per_line + 7) / 8 * std::uint64_t(page.lines));
}

void end_job()
{
    output.job_pages_left = 0;
    // The page count and the idle check can both get here for one job; the exchange lets just the
    // first reach the receiver.
    if (std::exchange(output.job_is_open, false))
        output.receiver->job_end();
}

void wait_for_receiver()
{
    for (int waits = 1; waits <= most_print_waits; ++waits) {
        std::uint32_t actual;
        // TX_OR leaves the flag set, so another wait without a new page returns at once.
        if (tx_event_flags_get(output.events, receiver_is_done, TX_OR, &actual, print_wait_ticks) ==
            TX_SUCCESS)
            return;
        if (waits % waits_per_message == 0)
            LOG_LINE(print_log_id, LOG_NOTICE, "Jux waiting for page to print out\n");
    }
    LOG_LINE(print_log_id, LOG_ERR, "Jux page failed to printout\n");
}

}  // namespace

void jux_set_page_receiver(const jux_page_receiver *receiver)
{
    output.receiver = receiver;
    tx_event_flags_create(output.events, "JuxOutput");
    // Nothing is printing yet. Without this, destroying a set that got no page would wait for two
    // hours.
    jux_page_taken();
}

void jux_page_taken()
{
    tx_event_flags_set(output.events, receiver_is_done, TX_OR);
}

bool jux_end_job_if_idle()
{
    // The mark is cleared even when this returns false, so a finished page puts off the end of the
    // job by one call.
    if (std::exchange(output.was_active, false) || output.page_in_use)
        return false;
    end_job();
    return true;
}

PageOutputQueueSet *CreatePageOutputQueueSet(jux_page_callback callback)
{
    if (!std::exchange(output.job_is_open, true)) {
        output.job_pages_left = ipage_page_count;
        LOG_LINE(print_log_id, LOG_NOTICE, "Jux IF:get internal page counter = %d\n",
                 ipage_page_count);
        ipage_taken_up();
    }
    output.set = {.callback = callback, .complete = false};
    output.sets += 1;
    LOG_LINE(print_log_id, LOG_NOTICE, "Jux created queue set %d\n", output.sets);
    return &output.set;
}

PageOutputQueuePage *AddPageToPageOutputQueueSet(PageOutputQueueSet *set, const jux_page &page)
{
    if (!set) {
        LOG_LINE(print_log_id, LOG_NOTICE, "No set for page\n");
        return nullptr;
    }
    if (output.page_in_use) {
        LOG_LINE(print_log_id, LOG_NOTICE, "Page already in use\n");
        return nullptr;
    }
    output.page_in_use = true;
    output.page = {
        .description = page, .number = output.page.number + 1, .bytes_left = page_bytes(page)};
    output.page.description.copies = std::max(page.copies, 1);
    LOG_LINE(print_log_id, LOG_NOTICE, "Jux adds page %d to queue set %d\n", output.page.number,
             output.sets);
    // Clears the flag, and must do so before page_start(): later it could wipe out the receiver's
    // answer to this page, and destroying the set would wait in vain.
    tx_event_flags_set(output.events, ~receiver_is_done, TX_AND);
    output.receiver->page_start(output.page.description);
    return &output.page;
}

std::int32_t CompletePageOutputQueueSet(PageOutputQueueSet *set)
{
    LOG_LINE(print_log_id, LOG_NOTICE, "Jux says no more pages for set, marking complete\n");
    // The callback with a null page comes from FinishPageOutputQueuePage(), so the set must be
    // marked before its last page is finished, or at the latest in that page's callback.
    set->complete = true;
    return 0;
}

std::int32_t AddBandToPageOutputQueuePage(PageOutputQueuePage *page, std::int32_t, const void *data,
                                          std::int32_t size)
{
    // A band may reach below the page's last line.
    std::uint32_t taken = std::min(static_cast<std::uint32_t>(size), page->bytes_left);
    // With 1000 bytes left, a band of 4096 gives 1000, and later bands give none.
    page->bytes_left -= taken;
    if (taken == 0)
        return 0;
    BigBuffer *band = print_page_buffer(taken);
    DBG_ASSERT(band);  // the limiter's strategy waits for memory
    std::memcpy(band->data, data, taken);
    output.receiver->page_data(band);
    return 0;
}

std::int32_t FinishPageOutputQueuePage(PageOutputQueuePage *page)
{
    if (!page) {
        LOG_LINE(print_log_id, LOG_NOTICE, "No page to finish\n");
        return nothing_to_finish;
    }
    LOG_LINE(print_log_id, LOG_NOTICE, "Jux finished bands for page %d [%d]\n", page->number,
             output.sets);
    // Cleared before the callback runs, so that it can add the next page.
    output.page_in_use = false;
    output.was_active = true;
    output.receiver->page_end();
    // A report counted as two pages goes from 2 to 1 to 0 and ends its job here, after page_end(),
    // without waiting for an empty read.
    if (output.job_pages_left > 0 && --output.job_pages_left == 0)
        end_job();
    output.set.callback(&output.set, page, 0);
    if (output.set.complete)
        output.set.callback(&output.set, nullptr, 0);
    return 0;
}

void DestroyPageOutputQueueSet(PageOutputQueueSet *set)
{
    if (!set)
        return;
    LOG_LINE(print_log_id, LOG_NOTICE, "Jux destroying queue set %d\n", output.sets);
    wait_for_receiver();
    output.sets -= 1;
}
