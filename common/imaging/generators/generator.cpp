/*
 * Takes a job's messages from a queue, one at a time in a thread of its own, and turns them into
 * calls of the virtual methods and messages to the next module. MSG_RESOURCES has to come first,
 * as it names that module; until then a job's messages are dropped. Each page goes through
 * open_page(), take_band() and end_part(). A failure sets has_failed_, after which the rest is
 * dropped until end_job() resets the state for the next job.
 */
#include "common/imaging/generators/generator.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/job/copier_state.h"
#include "common/pages/job/print_job_api.h"

void generator::start()
{
    DBG_ASSERT(identity_.queue_depth <= longest_queue);
    // The queue must exist before the router can deliver to it and before the thread waits on it.
    tx_status status = tx_queue_create(queue_, identity_.queue_name, message_words, messages_,
                                       identity_.queue_depth * sizeof(MESSAGE));
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
    router_register_queue(identity_.module, &queue_);
    rm_register_resource(identity_.resource, identity_.module);
    // The thread keeps `this`, so the generator must outlive it.
    threads_start(thread_, identity_.thread_name, run,
                  {.stack_size = identity_.stack_size,
                   .priority = identity_.priority,
                   .argument = reinterpret_cast<std::uintptr_t>(this)});
}

void generator::run(std::uintptr_t address)
{
    auto &self = *reinterpret_cast<generator *>(address);
    GEN_TRACE("%s STARTED\n", self.task_name());
    SysWaitForInit();
    for (;;) {
        MESSAGE message;
        tx_status txret = tx_queue_receive(self.queue_, &message, TX_WAIT_FOREVER);
        DBG_ASSERT_TEXT_VALUE("txret==TX_SUCCESS", txret == TX_SUCCESS, txret);
        self.trace_arrival(message);
        mlimiter_start(print_mlimiter());
        self.serve(message);
        mlimiter_stop(print_mlimiter());
        self.trace_completion(message);
    }
}

void generator::serve(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_RESOURCES:
        our_resource = static_cast<job_resources *>(message.param3);
        GEN_TRACE("%s: our_resource.destination = %d\n", task_name(), our_resource->destination);
        GEN_TRACE("JOB type: %s\n", sjm_job_type_name(our_resource->JobResources->job_type));
        break;
    case MSG_ACKRECIPE:
        break;
    case MSG_CANCELJOB:
        GEN_TRACE("MSG_CANCELJOB\n");
        // Unlike at a job's end, finish_job() isn't called: what is still held back is given up by
        // end_job(), not sent.
        close_page();
        sjm_answer_cancel(identity_.module, message);
        end_job();
        break;
    case MSG_JOBEND:
    case MSG_JOBABORT:
        close_page();
        // This runs for an abort too. If it fails, fail() sets has_failed_, and the next module
        // gets MSG_JOBABORT instead of the end. end_job() comes last because forward() needs
        // our_resource.
        if (our_resource && !has_failed_ && !finish_job())
            fail();
        if (our_resource)
            forward(has_failed_ ? MESSAGE{.msgType = MSG_JOBABORT} : message);
        end_job();
        break;
    case MSG_JOBSTART:
    case MSG_JOBSHEETSTART:
    case MSG_JOBPAGESTART:
    case MSG_JOBPLANESTART:
    case MSG_JOBPLANEDATA:
    case MSG_JOBPLANEEND:
    case MSG_JOBPAGEEND:
    case MSG_CONTPRINT:
        if (our_resource && !has_failed_)
            serve_running_job(message);
        else
            drop(message);
        break;
    default:
        GEN_ERROR("%s: Unknown message %d\n", identity_.log_prefix, message.msgType);
        DBG_ASSERT(0);
    }
}

void generator::serve_running_job(const MESSAGE &message)
{
    switch (message.msgType) {
    // Only the page that follows tells whether this sheet is passed on or replaced by the
    // generator's own.
    case MSG_JOBSHEETSTART:
        return held_sheet_.reset(static_cast<SHEET_DATA *>(message.param3));
    case MSG_JOBPAGESTART:
        return open_page(message);
    case MSG_JOBPLANEDATA:
        return take_band(message);
    case MSG_JOBPLANEEND:
    case MSG_JOBPAGEEND:
        return end_part(message);
    case MSG_JOBPLANESTART:
        // begin_sheet() sends a plane's start of its own for such pages.
        if (taken_page_)
            return;
        break;
    }
    forward(message);
}

// A generator upstream writes to a page's record until it passes on the page's end, so a dropped
// page is kept until the next one begins or the job ends.
void generator::drop(const MESSAGE &message)
{
    if (our_resource && message.msgType == MSG_JOBPAGESTART)
        dropped_page_.reset(static_cast<PAGE_DATA *>(message.param3));
    else
        job_message_discard(message);
}

void generator::open_page(const MESSAGE &message)
{
    auto *page = static_cast<PAGE_DATA *>(message.param3);
    DBG_ASSERT(page != NULL);
    DBG_ASSERT(IS_PAGE_DATA(page));
    GEN_TRACE("%s Document type: %s\n", task_name(), doc_type_name(page->DocType));
    // Releases a page whose end never came, before its pointer is overwritten.
    close_page();
    cur_page = page;
    is_copy_ = page->DocType == e_COPYPAGE;
    taken_page_.reset(takes_over(*page) ? page : nullptr);
    begin_page();
    if (taken_page_)
        return held_sheet_.reset();
    // The sheet's start must go out ahead of its first page. Later pages of the sheet find nothing
    // held.
    if (held_sheet_)
        forward({.msgType = MSG_JOBSHEETSTART, .param3 = held_sheet_.release()});
    forward(message);
}

void generator::take_band(const MESSAGE &message)
{
    // Owned from here on, so the band is freed on the paths that don't hand it to transform().
    band_owner band{static_cast<plane_node *>(message.param3)};
    const PLANED *plane = band ? band->Data : nullptr;
    DBG_ASSERT(IS_PLANED(plane));
    if (!cur_page)
        GEN_ERROR("%s: BAD SEQUENCE: a band outside a page\n", identity_.log_prefix);
    else if (!transform(std::move(band)))
        fail();
}

void generator::end_part(const MESSAGE &message)
{
    if (cur_page && !end_plane())
        return fail();
    // Noted now, because finish_page() below takes the record and leaves taken_page_ null.
    bool is_passed_on = !taken_page_;
    if (message.msgType == MSG_JOBPAGEEND) {
        if (taken_page_ && !finish_page(std::move(taken_page_)))
            return fail();
        // Before the page's end is passed on, since afterwards the record is no longer this
        // generator's to use.
        close_page();
    }
    if (is_passed_on)
        forward(message);
}

void generator::fail()
{
    GEN_ERROR("%s: a page has failed, the job is aborted\n", identity_.log_prefix);
    // is_copy_ outlasts the page, so this also works when finish_job() fails after the page was
    // closed.
    if (is_copy_)
        copyapp_notify_memory_low();
    close_page();
    release_job();
    has_failed_ = true;
}

void generator::close_page()
{
    // cur_page is cleared below, so release_page() runs once for each page, however often this is
    // called.
    if (cur_page)
        release_page();
    cur_page = nullptr;
}

void generator::end_job()
{
    // After a failure this is the second call, as fail() has made one already, so release_job()
    // must bear being repeated.
    release_job();
    has_failed_ = false;
    dropped_page_.reset();
    taken_page_.reset();
    held_sheet_.reset();
    // With the pointer cleared, messages are dropped until the next MSG_RESOURCES.
    if (our_resource)
        sjm_return_grant(std::exchange(our_resource, nullptr));
}

bool generator::send(band_owner band)
{
    if (!band)
        return false;
    plane_color_t color = band->plane.sysPlaneColor;
    GEN_TRACE("%s updating color %d plane_type %d, last data %d, output bpp %d\n", task_name(),
              color, band->plane.BlockDataType, band->plane.LastData,
              band->plane.geometry.bits_per_pixel);
    // Zero stands for no resolution. Bands sent from finish_job() must bring their own, as no page
    // is open then.
    if (band->plane.RESOLUTION_X == 0) {
        band->plane.RESOLUTION_X = cur_page->RESOLUTION_X;
        band->plane.RESOLUTION_Y = cur_page->RESOLUTION_Y;
    }
    forward({.msgType = MSG_JOBPLANEDATA, .param1 = color, .param3 = band.release()});
    return true;
}

bool generator::begin_sheet(page_owner page)
{
    auto *sheet = new (print_mlimiter()) SHEET_DATA;
    // Nothing has been sent yet, and `page` frees the record on return.
    if (!sheet)
        return false;
    forward({.msgType = MSG_JOBSHEETSTART, .param3 = sheet});
    forward({.msgType = MSG_JOBPAGESTART, .param3 = page.release()});
    forward({.msgType = MSG_JOBPLANESTART, .param1 = COLOR_BLACK});
    return true;
}

void generator::end_sheet()
{
    // Closes what begin_sheet() opened, in reverse order: the plane, then the page.
    forward({.msgType = MSG_JOBPLANEEND, .param1 = COLOR_BLACK});
    forward({.msgType = MSG_JOBPAGEEND});
}

void generator::forward(const MESSAGE &message)
{
    int ret = router_send_msg(our_resource->destination, &message);
    DBG_ASSERT_TEXT_VALUE("OK==ret", ret == 0, ret);
}
