// scan_send.cpp: scans to the mailbox or server that was chosen at the panel.
#include "common/base/threads/posix_ostools.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/scan_start.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

// By scan_color.
constexpr scan_file_color colors[] = {scan_file_color::black_and_white, scan_file_color::grey,
                                      scan_file_color::color};

// Copies the settings into a request, so that a change made while the thread runs doesn't reach
// it. The indexes are in range because the stored record was checked on loading.
scan_to_file_request make_request()
{
    const ui_scan_config_t &chosen = ui_scan_config();
    return {.colorMode = colors[chosen.colorMode],
            .docsize = scan_file_size_of_next(),
            .dpi = scan_resolutions[chosen.dpi],
            .FileFormat = scan_file_type_of_next(),
            .MaxMailSize = chosen.MaxMailSize,
            .mergescan = scan_choices.merges};
}

// Asks for the scan in a thread of its own, since the server may take its time.
class sending_start {
public:
    sending_start()
    {
        constexpr std::uint32_t stack_size = 16384;
        constexpr int priority = 12;
        auto entry = [](void *self) -> void * {
            static_cast<sending_start *>(self)->run();
            return nullptr;
        };
        posix_create_thread(&thread_, entry, this, "scan_send", stack_size, priority);
    }
    // Waits for the thread, which writes to this object until its end. Without the join it could
    // outlive the object on the stack of panel_scan_send().
    ~sending_start() { px_thread_join(thread_, nullptr); }

    void cancel() { is_cancelled_ = true; }
    bool is_cancelled() const { return is_cancelled_; }
    bool is_over() const { return is_over_; }
    bool has_begun() const { return has_begun_; }

private:
    void run()
    {
        has_begun_ = scan_to_file_email_or_ftp(request_, scan_choices.address, &is_cancelled_) == 0;
        // Set last: has_begun_ is no atomic, and may be read only after is_over() has returned
        // true.
        is_over_ = true;
    }

    // Members get their values before the constructor's body starts the thread, so run() finds the
    // request and the flags ready.
    const scan_to_file_request request_ = make_request();
    std::atomic<bool> is_cancelled_ = false, is_over_ = false;
    bool has_begun_ = false;
    px_thread *thread_ = nullptr;
};

}  // namespace

bool panel_scan_send()
{
    panel_show(panel_text::connecting);
    sending_start start;
    // Looks for STOP once in each tick. After a cancellation the loop still goes on until the
    // thread is over, since only then is it known whether a job has begun.
    for (; !start.is_over(); tx_thread_sleep(1)) {
        if (panel_key_get() != KEY_STOP)
            continue;
        start.cancel();
        panel_show(panel_text::cancelling);
    }
    if (!start.is_cancelled())
        return start.has_begun();
    // The cancellation may have come too late to stop the start, and then the job that has begun
    // is cancelled here.
    if (start.has_begun())
        sjm_cancel_current_job();
    ui_status_show_again();
    // The texts shown here have covered the screen, so it is asked to draw itself again.
    pnl_sts_event_set(UI_EVT_REFRESH);
    return true;
}
