// smjob_sif.cpp: runs the scans of network jobs, one at a time, and puts their pages into the job's
// queue.
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/scan/client/scan_client.h"
#include "common/scan/settings/scanvar.h"
#include "common/services/jobs/scan/ippscan_settings.h"
#include "common/services/jobs/scan/smjob_sif_image.h"
#include "common/services/jobs/scan/smjob_sif_settings.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_scan.h"
#include "common/services/jobs/smjob_table.h"
#include "common/system/router/message_queue.h"

namespace {

// The most messages that can wait for the thread.
constexpr std::uint32_t mailbox_length = 20;
// After a scan has ended, the loop waits this long for a message before it looks for unread pages.
// Each message that arrives starts the wait anew.
constexpr std::uint32_t look_after_pages_ticks = 5 * TX_TICKS_PER_SECOND;

// The one scan object that the network jobs share. begin() and cancel_job() are called by whoever
// deals with the job, while the overrides run as the mailbox thread passes messages to handle().
// cur_job_ links the two sides: begin() sets it, ended() clears it, both under lock_.
class network_scan : public scan_client {
public:
    network_scan() : scan_client{SMJOB_SCAN_APP_ID, resource_network_scan} {}

    // --- any thread

    bool begin(std::uint32_t job_id);
    void cancel_job(std::uint32_t job_id);
    // Whether the job is being ended already, by the scanner or by somebody else.
    bool is_ending(std::uint32_t job_id) const { return cur_job_ == job_id && is_interrupted_; }
    std::uint32_t current_job() const { return cur_job_; }

private:
    void granted(const job_resources &grant) override;
    void page_size(const scan_page_size &size) override;
    // Uses the size_ that page_size() has stored, so that has to come first.
    void page_begins() override { report_data_or_fail(image_.begin_page(size_)); }
    void rows(scan_rows rows) override;
    void page_ends() override;
    void pass_ended() override;
    void ended(scan_end how) override;
    void interrupted() override;

    void report_data_or_fail(bool is_good);

    // Makes the check of cur_job_ and the action on it one step. With inheritance, a waiting
    // thread lends the holder its priority.
    tx_mutex lock_{.name = "smjob_sif", .inherit = true};
    // Zero while no job has the scanner.
    std::uint32_t cur_job_ = 0;
    std::shared_ptr<page_queue> pages_;  // until the next job, for a cancel that comes late
    ippscan_settings_t settings_;
    // False if the job came without a usable record. settings_ then holds the defaults, from which
    // granted() still takes the image's size and format.
    bool has_settings_ = false;

    scan_page_size size_{};
    smjob_sif_image image_;
    bool is_interrupted_ = false;
    bool has_failed_ = false;  // by itself, or since nobody fetched the pages
};

struct {
    tx_thread thread;
    message_queue<mailbox_length> mailbox;
    network_scan *scan;
    bool may_have_unread_pages;
} g_sif_ctxt;

// --- any thread

bool network_scan::begin(std::uint32_t job_id)
{
    mutex_guard guard{lock_};
    // Check and claim happen under the same lock, so two jobs can't both get the scanner.
    if (cur_job_ != 0) {
        SMJOB_LOG(LOG_INFO, "SMJOBSIF: %s: scan job already in progress!\n", __func__);
        return false;
    }
    // User data is an untyped pointer and may be null, so the cookie has to show that it is a
    // settings record. Without it the job gets the default scan instead of a refusal.
    auto *settings = static_cast<const ippscan_settings_t *>(smjob_get_job_user_data(job_id));
    has_settings_ = settings && settings->cookie == ippscan_settings_t::expected_cookie;
    settings_ = has_settings_ ? *settings : ippscan_settings_t{};
    // The state that the overrides read is set before request(), because the mailbox thread may
    // handle the answer while this function is still running.
    is_interrupted_ = has_failed_ = false;
    pages_ = smjob_scan_pages(job_id);
    cur_job_ = job_id;
    // A refused request has to release the claim, or later jobs would find the scanner taken.
    if (!request(ejob_SmJobScanApp))
        cur_job_ = 0;
    return cur_job_ != 0;
}

void network_scan::cancel_job(std::uint32_t job_id)
{
    mutex_guard guard{lock_};
    // A cancel may come after its job has ended, and must not hit the job that follows.
    if (cur_job_ == job_id)
        cancel();
}

void network_scan::interrupted()
{
    // Set before the queue is ended: a failure that report_data_or_fail() meets from here on is
    // then not counted as the scan's own, and ended() keeps the scanner's verdict.
    is_interrupted_ = true;
    pages_->end(scan_end::cancelled);
}

// --- the scan

void network_scan::granted(const job_resources &)
{
    scanvar *settings = has_settings_ ? smjob_sif_scan_config_from_ippscan(settings_)
                                      : smjob_sif_default_scan_config();
    if (settings) {
        // Takes the scanvar's resolution, since the default scan has one of its own. The default
        // width of 2550 at 150 dpi gives (2550 * 150 + 150) / 300 = 1275 pixels.
        auto pixels = [&](std::int32_t length) {
            auto dpi = static_cast<std::int32_t>(settings->dpi);
            return static_cast<std::uint32_t>(settings_.region_length(length, dpi));
        };
        // Without a scanvar the job isn't reported as begun and the image isn't set up; start() is
        // still called, with null.
        smjob_scan_begins(cur_job_);
        image_.begin_job(*pages_, {.is_pdf = settings_.document_format == escl_pdf,
                                   .is_color = settings_.is_color(),
                                   .dpi = settings->dpi,
                                   .width = pixels(settings_.width),
                                   .height = pixels(settings_.height)});
    }
    start(settings);
}

void network_scan::page_size(const scan_page_size &size)
{
    size_ = size;
    SMJOB_LOG(LOG_INFO, "SMJOBSIF: pprp=%d ppr=%d bpp=%d dbpr=%d pbpr=%d tr=%d\n",
              size.padded_pixels, size.pixels, size.bits_per_pixel,
              size.pixels * size.bits_per_pixel / 8, size.bytes_per_row(), size.rows);
}

void network_scan::rows(scan_rows rows)
{
    // Owns the strip from here on, so it is released on return whether or not the compressor took
    // it.
    mem_owner<std::uint8_t> data{rows.data};
    report_data_or_fail(image_.add_rows(rows));
}

void network_scan::page_ends()
{
    smjob_scan_page_done(cur_job_);
    report_data_or_fail(image_.end_page());
}

void network_scan::pass_ended()
{
    // The document has to be closed before the scan finishes, because ended() drops the image with
    // whatever is still open.
    report_data_or_fail(image_.end_job());
    finish();
}

// After a failure, only ended() follows.
void network_scan::report_data_or_fail(bool is_good)
{
    if (is_good) {
        smjob_scan_report_data(cur_job_);
        return;
    }
    // Makes ended() report a failure, unless an interruption came first.
    has_failed_ = !is_interrupted_;
    // Without an end of the queue, the page didn't fit into memory.
    fail(pages_->has_ended() ? SCANERR_NONE : SCANERR_OUT_OF_MEMORY);
}

void network_scan::ended(scan_end how)
{
    // Comes before cur_job_ is cleared: the image points to the queue that pages_ holds, and the
    // next begin() replaces pages_.
    image_.drop();
    std::uint32_t job_id;
    {
        // The next job may begin before this one's creator learns of the end.
        mutex_guard guard{lock_};
        // Read under the lock, before the next begin() can reset it.
        if (has_failed_)
            how = scan_end::failed;
        job_id = std::exchange(cur_job_, 0);
    }
    const bool lacked_memory = how == scan_end::failed && failure() == SCANERR_OUT_OF_MEMORY;
    // A cancellation that arrives here is put down to the device. One by the user has been
    // reported by smjob_sif_cancel_scan() beforehand, with its own reason.
    smjob_scan_finish(job_id, how,
                      how == scan_end::cancelled ? SMJOB_STATE_REASON_JOB_CANCELED_AT_DEVICE
                      : lacked_memory            ? SMJOB_STATE_REASON_RESOURCES_ARE_NOT_READY
                                                 : SMJOB_STATE_REASON_ABORTED_BY_SYSTEM);
    // Switches the loop from waiting forever to looking after the pages.
    g_sif_ctxt.may_have_unread_pages = true;
}

// --- the thread

constexpr struct {
    AGMSG type;
    const char *text;
} message_logs[] = {
    {MSG_RESOURCES, "SMJOBSIF: MSG_RESOURCES %08x\n"},
    {MSG_ACKRECIPE, "SMJOBSIF: MSG_ACKRECIPE %08x\n"},
    {MSG_SCAN_SIZE, "SMJOBSIF: MSG_SCAN_SIZE %08x\n"},
    {MSG_SCAN_PAGESTART, "SMJOBSIF: MSG_SCAN_PAGESTART %08x\n"},
    {MSG_SCAN_PLANEDATA, "SMJOBSIF: MSG_SCAN_PLANEDATA %08x\n"},
    {MSG_SCAN_PAGEEND, "SMJOBSIF: MSG_SCAN_PAGEEND %08x\n"},
    {MSG_SCAN_JOBEND, "SMJOBSIF: MSG_SCAN_JOBEND %08x\n"},
    {MSG_CANCELJOB, "SMJOBSIF: MSG_CANCELJOB %08x\n"},
};

void log_message(const MESSAGE &message)
{
    for (const auto &[type, text] : message_logs) {
        if (type == message.msgType)
            SMJOB_LOG(LOG_DEBUG_H, text, message.param3);
    }
}

void smjob_sif_state_loop(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        // The wait has a limit only after a scan has ended. Once smjob_scan_drop_unread_pages()
        // returns false, the thread sleeps until the next message.
        std::uint32_t wait =
            g_sif_ctxt.may_have_unread_pages ? look_after_pages_ticks : TX_WAIT_FOREVER;
        MESSAGE message;
        if (tx_queue_receive(g_sif_ctxt.mailbox.queue, &message, wait) != TX_SUCCESS) {
            g_sif_ctxt.may_have_unread_pages = smjob_scan_drop_unread_pages();
            continue;
        }
        log_message(message);
        bool is_known = g_sif_ctxt.scan->handle(message);
        DBG_ASSERT_VALUE(is_known, message.msgType);
    }
}

}  // namespace

void smjob_sif_init()
{
    // The queue has to exist before the router learns of it, and the scan before the thread
    // starts, since the loop uses both without a check.
    g_sif_ctxt.mailbox.create("smjob_sif");
    router_register_queue(SMJOB_SCAN_APP_ID, &g_sif_ctxt.mailbox.queue);
    rm_register_resource(resource_network_scan, SMJOB_SCAN_APP_ID);
    g_sif_ctxt.scan = new (mem_system) network_scan;
    DBG_ASSERT(g_sif_ctxt.scan);
    threads_start(g_sif_ctxt.thread, "smjob_sif", smjob_sif_state_loop, {.stack_size = 30720});
}

int smjob_sif_start_scan(std::uint32_t job_id)
{
    if (g_sif_ctxt.scan->begin(job_id))
        return SMJOB_OK;
    // A refused job is finished here, so the caller needs to do no more than log the failure.
    smjob_scan_finish(job_id, scan_end::refused, SMJOB_STATE_REASON_ABORTED_BY_SYSTEM);
    return SMJOB_FAIL;
}

void smjob_sif_cancel_scan(std::uint32_t job_id)
{
    // Clients also cancel what a jam has ended, and the job has to keep that reason.
    if (g_sif_ctxt.scan->is_ending(job_id))
        return;
    // The user's reason is given before the scan is stopped, because ended() would name the device
    // as the origin.
    smjob_scan_finish(job_id, scan_end::cancelled, SMJOB_STATE_REASON_JOB_CANCELED_BY_USER);
    g_sif_ctxt.scan->cancel_job(job_id);
}

bool smjob_sif_has_scanner(std::uint32_t job_id)
{
    return g_sif_ctxt.scan->current_job() == job_id;
}
