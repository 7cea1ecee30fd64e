/*
 * Runs scans whose data is thrown away: scantask_test_run() makes a single mono scan of an A4
 * page, and scan_continuous_start() repeats it on a thread of its own. The scan's callback puts
 * its messages in a queue, and the thread that runs the test takes them out and frees their data
 * until SMSG_SCAN_READY. cont.lock guards the state and the stop request, which that thread shares
 * with its callers. A stop is looked at only between two scans.
 */
#include "common/scan/debug/scancont.h"

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t stack_size = 16384;
constexpr int priority = 16;
constexpr std::uint32_t queue_length = 100;
// In hundredths of an inch: A4 is 8.27 by 11.69 inches.
constexpr scan_rectangle a4_page{0, 0, 827, 1169};

struct {
    tx_mutex lock{.name = "/contscan"};
    scan_continuous_state state;
    bool stop_requested;
} cont;

// Each run opens and closes this one queue, so two runs may not overlap.
scos_mq messages;

SCANERR keep_message(const scan_msg_t &message)
{
    // Waits while all 100 places are taken, so that no message is dropped along with the memory it
    // carries.
    return scos_mq_send(messages, message, scos_wait_forever);
}

scanvar *make_simple_scanvar()
{
    scanvar *sv = scanplat_new_mono_scan_scanvar();
    if (sv) {
        scanvar_set_area(*sv, a4_page);
        scanvar_set_callback(*sv, keep_message);
    }
    return sv;
}

void handle_data_message(const scan_rows &rows)
{
    scanlog_print2("%s num_rows=%d last_buffer=%d dtype=%d\n", __func__, rows.rows, rows.last,
                   rows.type);
    mem_free(rows.data);
}

// Frees all that the scan sends.
void wait_for_end(const scanvar *sv)
{
    // Only SMSG_SCAN_READY ends the loop. After a failure or the end of a page it goes on, since
    // messages with memory to free may still follow.
    for (scan_msg_t message{}; message.msgType != SMSG_SCAN_READY;) {
        scos_mq_recv_timeout(messages, message, scos_wait_forever);
        switch (message.msgType) {
        case SMSG_SCAN_FAILED:
            dbg_printf("Scan failed with error code %ld!\n", message.param1);
            break;
        case SMSG_SCAN_END:
            DBG_ASSERT_TEXT("pageend_sv==sv", message.param3 == sv);
            break;
        case SMSG_PLANE_DATA:
            handle_data_message(scan_rows_of(message));
            break;
        case SMSG_DATA_BLOB:
            mem_free(message.param3);
            break;
        }
    }
}

// Returns whether the test goes on.
bool count_scan()
{
    mutex_guard guard{cont.lock};
    ++cont.state.total;
    scanlog_print1("scan_continuous_task total=%d\n", cont.state.total);
    if (cont.stop_requested) {
        scanlog_print1("scan_continuous_task stopping on request\n");
        return false;
    }
    // The scan just made is counted already, so with iterations = 1 the first gives 1 >= 1 and
    // stops. Zero or less means to go on until a stop is requested.
    if (cont.state.iterations > 0 && cont.state.total >= cont.state.iterations) {
        scanlog_print1("scan_continuous_task finished our iterations=%d so stopping\n",
                       cont.state.iterations);
        return false;
    }
    return true;
}

void *scan_continuous_task(void *)
{
    do {
        if (SCANERR scerr = scantask_test_run(); scerr != SCANERR_NONE) {
            scanlog_print1("%s scan failed! scerr=%d\n", __func__, scerr);
            // A failed scan ends the test without being counted.
            break;
        }
        scos_sleep(1);
    } while (count_scan());
    mutex_guard guard{cont.lock};
    // Clears `running`, so that a new test may start. The total goes with it, and can't be asked
    // for afterwards.
    cont.state = {};
    return nullptr;
}

}  // namespace

SCANERR scantask_test_run()
{
    if (!scan_is_online())
        return SCANERR_HARDWARE;
    scanvar *sv = make_simple_scanvar();
    if (!sv) {
        dbg_printf("%s out of memory when allocating a scanvar\n", __func__);
        return SCANERR_OUT_OF_MEMORY;
    }
    // The queue must be there before the scan starts, because the callback sends to it.
    scos_mq_init(messages, "/demosa", queue_length);
    std::uint32_t id;
    SCANERR scerr = scantask_scan_start(sv, id);
    // A scan that hasn't started sends no SMSG_SCAN_READY, and waiting for it would never end.
    if (scerr == SCANERR_NONE)
        wait_for_end(sv);
    scos_mq_close(messages);
    scanvar_delete(sv);
    if (scerr == SCANERR_NONE)
        dbg_printf("scan finished successfully\n");
    else
        dbg_printf("scan failed! error=%d\n", scerr);
    return scerr;
}

void scan_continuous_start(std::int32_t iterations)
{
    scanlog_print1("%s starting continuous scan\n", __func__);
    // Held until the thread is created, so a second caller finds `running` set and can't start
    // another.
    mutex_guard guard{cont.lock};
    if (cont.state.running) {
        scanlog_print1("%s continous scan is already running\n", __func__);
        return;
    }
    cont.state = {.running = true, .iterations = iterations};
    cont.stop_requested = false;
    px_thread *thread;
    posix_create_thread(&thread, scan_continuous_task, nullptr, "scancont", stack_size, priority);
    // Nobody joins the thread; its end shows only in the cleared state.
    px_thread_detach(thread);
}

// Returns at once, while the scan in progress goes on to its end. Callers that need the end must
// watch scan_continuous_status().
void scan_continuous_stop()
{
    scanlog_print1("%s asking continuous scan to stop\n", __func__);
    mutex_guard guard{cont.lock};
    if (cont.state.running)
        cont.stop_requested = true;
    else
        scanlog_print1("%s continuous scan not running\n", __func__);
}

scan_continuous_state scan_continuous_status()
{
    // Copies the whole state under the lock, so that its fields belong together.
    mutex_guard guard{cont.lock};
    return cont.state;
}
