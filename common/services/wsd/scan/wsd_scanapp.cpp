#include "common/services/wsd/scan/wsd_scanapp.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/scan/client/scan_client.h"
#include "common/scan/manager/scanman.h"
#include "common/services/wsd/scan/wsd_scan_events.h"
#include "common/services/wsd/scan/wsd_scan_status.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"
#include "common/system/router/message_queue.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t mailbox_length = 20;
constexpr std::uint32_t look_after_pages_ticks = 10;
constexpr std::uint32_t panel_ticks = 50;  // until the panel has taken a status
// A client asks for the first page while it is being scanned.
constexpr std::uint32_t longest_claim_ticks = 2 * TX_TICKS_PER_SECOND;

class wsd_application : public scan_client {
public:
    wsd_application() : scan_client{WSD_SCAN_APP_ID, resource_wsd_scan} {}

    // --- any thread

    bool begin(std::uint32_t job_id, std::shared_ptr<wsd_scan_details> details,
               scanvar_owner settings);
    void cancel_job(std::uint32_t job_id);
    bool has_unread_pages() const { return job_id_ != 0 && is_scanned_; }
    // Gives up pages whose client seems to have gone. Returns whether the next job may begin.
    bool make_room();

    // --- the application's thread

    void look_after_pages();

private:
    void granted(const job_resources &grant) override;
    void page_size(const scan_page_size &size) override;
    void page_begins() override;
    void rows(scan_rows rows) override { fail_unless(image_.add_rows(rows)); }
    void page_ends() override;
    void ended(scan_end how) override;
    void interrupted() override { details_->pages.end(scan_end::cancelled); }

    void fail_unless(bool is_good);

    tx_mutex lock_{.name = "wsd_scanapp", .inherit = true};
    std::uint32_t job_id_ = 0;  // until its pages have been fetched
    std::shared_ptr<wsd_scan_details> details_;
    scanvar_owner settings_;  // until the scanner is granted
    wsd_scan_image image_;
    int pages_begun_ = 0;
    bool is_scanned_ = false;
    std::uint32_t scanned_at_ = 0;  // in ticks
    scan_end scanner_end_{};
};

struct {
    tx_thread thread;
    message_queue<mailbox_length> mailbox;
    wsd_application *scan;
    std::uint32_t current_job_id;
} app;

// --- any thread

bool wsd_application::begin(std::uint32_t job_id, std::shared_ptr<wsd_scan_details> details,
                            scanvar_owner settings)
{
    mutex_guard guard{lock_};
    if (job_id_ != 0)
        return false;
    is_scanned_ = false;
    pages_begun_ = 0;
    details_ = std::move(details);
    settings_ = std::move(settings);
    job_id_ = job_id;
    if (!request(ejob_WsdScanApp))
        job_id_ = 0;
    return job_id_ != 0;
}

void wsd_application::cancel_job(std::uint32_t job_id)
{
    mutex_guard guard{lock_};
    if (job_id_ == 0 || job_id_ != job_id)
        return;
    cancel();
    details_->pages.abandon(scan_end::cancelled);
}

bool wsd_application::make_room()
{
    mutex_guard guard{lock_};
    if (has_unread_pages() && !details_->has_delivered &&
        tx_time_get() - scanned_at_ >= longest_claim_ticks)
        details_->pages.abandon(scan_end::failed);
    return job_id_ == 0;
}

// --- the scan

void wsd_application::granted(const job_resources &)
{
    wsd_scan_status_notify(WSDSCAN_SCAN_RUNNING);
    start(settings_.release());
}

// The scanner may give a little more than the client asked for, or less at the edges.
void wsd_application::page_size(const scan_page_size &size)
{
    wsd_image_params image = get_image_params(details_->valid);
    image.pixels_per_line = std::min(image.pixels_per_line, size.pixels);
    image.lines = std::min(image.lines, size.rows);
    image_.begin_job(details_->pages, image, size);
    details_->image = image;
}

// 0: all that lie in the feeder. A client that asked for a page from the glass gets the whole stack
// when the user has put one in: see choose_source().
int pages_wanted(const wsd_scan_ticket &requested)
{
    bool from_feeder = requested[wsd_scan_element::input_source] == wsd_adf;
    return from_feeder ? requested[wsd_scan_element::images_to_transfer] : 0;
}

// The feeder lets the whole stack pass, though the client may not want all of it.
void wsd_application::page_begins()
{
    int wanted = pages_wanted(details_->requested);
    if (wanted != 0 && pages_begun_ >= wanted) {
        details_->pages.end(scan_end::completed);
        cancel();
        return;
    }
    ++pages_begun_;
    fail_unless(image_.begin_page());
}

void wsd_application::page_ends()
{
    WSD_LOG(LOG_DEBUG, "%s: t=%d MSG_SCAN_PAGEEND\n", __func__, tx_time_get());
    fail_unless(image_.end_page());
}

// The page queue takes nothing more once it has ended, or when memory is short.
void wsd_application::fail_unless(bool is_good)
{
    if (!is_good)
        fail(details_->pages.has_ended() ? SCANERR_NONE : SCANERR_OUT_OF_MEMORY);
}

void wsd_application::ended(scan_end how)
{
    WSD_LOG(LOG_DEBUG, "%s: t=%d MSG_SCAN_JOBEND\n", __func__, tx_time_get());
    settings_.reset();
    details_->pages.end(how);
    scanner_end_ = how;
    scanned_at_ = tx_time_get();
    is_scanned_ = true;
}

// --- its end

// What became of a job, for the client, and for who started it at the printer.
struct outcome {
    wsd_state state;
    wsd_reason reason;
    wsd_scanto_status scanto;
};

outcome judge(scan_end scanner, scan_end pages)
{
    if (scanner == scan_end::failed)
        return {wsd_state::aborted, wsd_reason::scanner_stopped, wsd_scanto_status::aborted};
    switch (pages) {
    case scan_end::completed:
        return {wsd_state::completed, wsd_reason::job_completed_successfully,
                wsd_scanto_status::completed};
    case scan_end::failed:  // nobody fetched them
        return {wsd_state::aborted, wsd_reason::job_timed_out, wsd_scanto_status::timed_out};
    default:
        return {wsd_state::canceled, wsd_reason::none, wsd_scanto_status::cancelled};
    }
}

void wsd_application::look_after_pages()
{
    if (!has_unread_pages())
        return;
    details_->pages.give_up_if_unread();
    if (!details_->pages.is_used_up())
        return;
    const outcome end = judge(scanner_end_, details_->pages.take(TX_NO_WAIT).how);
    wsd_end_job(job_id_, end.state, end.reason);
    wsd_scan_post_job_end(job_id_);
    if (end.scanto == wsd_scanto_status::timed_out) {
        WSD_LOG(LOG_INFO, "wsd 60s time out!!!!\n");
        wsd_scan_status_notify(WSDSCAN_COMMUNICATION_ERR);
        tx_thread_sleep(panel_ticks);
    }
    wsd_scan_status_notify(WSDSCAN_SCAN_COMPLETE);
    wsd_scanto_scan_done(end.scanto, job_id_);
    mutex_guard guard{lock_};
    details_.reset();
    job_id_ = 0;
}

// --- the thread

void wsd_scanapp_task(std::uintptr_t)
{
    SysWaitForInit();
    wsd_scan_status_notify(WSDSCAN_IDLE);
    for (;;) {
        std::uint32_t wait =
            app.scan->has_unread_pages() ? look_after_pages_ticks : TX_WAIT_FOREVER;
        MESSAGE message;
        if (tx_queue_receive(app.mailbox.queue, &message, wait) == TX_SUCCESS) {
            bool is_known = app.scan->handle(message);
            DBG_ASSERT_VALUE(is_known, message.msgType);
        }
        app.scan->look_after_pages();
    }
}

}  // namespace

std::shared_ptr<wsd_scan_details> wsd_scan_details_of(const wsd_job &job)
{
    return std::static_pointer_cast<wsd_scan_details>(job.details);
}

void wsd_scanapp_init()
{
    app.mailbox.create("WSD_scanapp");
    router_register_queue(WSD_SCAN_APP_ID, &app.mailbox.queue);
    rm_register_resource(resource_wsd_scan, WSD_SCAN_APP_ID);
    app.scan = new (mem_system) wsd_application;
    DBG_ASSERT(app.scan);
    threads_start(app.thread, "WSD_ScanApp", wsd_scanapp_task, {.stack_size = 6144});
}

bool wsd_scanapp_make_room()
{
    // The scanner is asked first: while it is busy, make_room() would give up pages for nothing.
    return scanman_ask_for_job() && app.scan->make_room();
}

bool wsd_scanapp_start_job(std::uint32_t job_id, std::shared_ptr<wsd_scan_details> details,
                           scanvar_owner settings)
{
    if (!app.scan->begin(job_id, std::move(details), std::move(settings)))
        return false;
    app.current_job_id = job_id;
    return true;
}

void wsd_scanapp_cancel_job(std::uint32_t job_id)
{
    app.scan->cancel_job(job_id);
}

std::uint32_t wsd_scan_get_current_job_id()
{
    return app.current_job_id;
}
