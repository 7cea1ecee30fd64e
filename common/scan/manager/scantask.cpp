/*
 * Starts the scanner's parts on a thread of its own and then carries out one queued request at a
 * time, or turns requests away if a part failed to start. Requests wait in the scan task queue,
 * while the separate message queue carries what concerns the request that is running. Each request
 * gets its power and memory, is dispatched, is released, and then has its leftover messages
 * cleared. Results go to the scan manager's callback, or during a scan to the callback in its
 * settings. The stored scanner state decides whether scans and polls are let through.
 * scantask_start() has to come before the other calls, as it sets up both queues.
 */
#include "common/scan/manager/scantask.h"

#include <optional>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/manager/device_request.h"
#include "common/scan/manager/scan_parts.h"
#include "common/scan/manager/scanlib.h"
#include "common/scan/mechanism/scan_cmdq.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/sensor/scan_hooks.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scandbg.h"
#include "common/scan/support/scands.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scanmem.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr std::uint32_t stack_size = 16384;
constexpr int priority = 17;
constexpr std::uint32_t queue_length = 512;

// The manager's callback, the power id and the queue are set before the thread exists. The client
// and the feeder flag are written by the scan task as it handles a scan.
struct {
    scan_callback scanman_callback_fn;
    scan_callback scan_client;  // of the running scan
    px_thread *thread;
    scos_mq queue;
    unsigned power_uid;
    bool adf_scan;
} task;

// --- what a request may use

// Scan memory is there only while the guard lives.
class request_guard {
public:
    // Wakes the scanner before it sets up memory. On the way out the destructor's body stops the
    // limiter first, and the member that keeps the scanner awake goes last.
    explicit request_guard(const scan_msg_t &message)
    {
        if (needs_power(message))
            awake_.emplace(task.power_uid);
        auto [lowest, highest] = memory_for(message);
        mlimiter_init(scanmem_limiter(), lowest, highest);
        mlimiter_start(scanmem_limiter());
    }
    ~request_guard() { mlimiter_stop(scanmem_limiter()); }
    request_guard(const request_guard &) = delete;
    request_guard &operator=(const request_guard &) = delete;

private:
    static bool needs_power(const scan_msg_t &message)
    {
        return message.msgType == SMSG_SCAN_START || message.msgType == SMSG_MECH_IOCTL ||
               message.msgType == SMSG_DEBUG;
    }

    struct range {
        std::uint32_t lowest, highest;
    };
    // What the limiter of scan memory is guaranteed, and what it may have at most.
    static range memory_for(const scan_msg_t &message)
    {
        if (message.msgType == SMSG_POLL)
            return {4 * MiB, 48 * MiB};  // it takes no rows, so others may keep their memory
        auto sv = static_cast<const scanvar *>(message.param3);
        // The type is checked before the settings are read, because param3 points to something
        // else in other requests, such as a smirb for the mechanism.
        if (message.msgType != SMSG_SCAN_START || !sv)
            return {48 * MiB, 48 * MiB};
        // Both figures are the same here, so a scan gets a fixed amount: 64 MiB for a scan to the
        // host, 36 MiB for a copy, 48 MiB for other jobs.
        switch (sv->job_type) {
        case ejob_ScanToHost:
            return {64 * MiB, 64 * MiB};
        case ejob_Copy:
        case ejob_ID_Copy:
        case ejob_Poster_Copy:
            return {36 * MiB, 36 * MiB};  // beside its pages that wait
        default:
            return {48 * MiB, 48 * MiB};
        }
    }

    std::optional<pwr_active_guard> awake_;
};

// --- reports to the manager

// Reports to the scan manager. A debug command may start a scan with a callback of its own, which
// then gets the scan's reports instead.
void send_report(const scan_msg_t &message)
{
    SCANERR msg_send_scerr = scantask_msg_to_scanman(message);
    DBG_ASSERT_VALUE(msg_send_scerr == SCANERR_NONE, msg_send_scerr);
}

void send_failure_to_scanman(SCANERR scerr)
{
    scanlog_print2("%s\n", __func__);
    send_report({.msgType = SMSG_SCAN_FAILED, .param1 = static_cast<std::uint32_t>(scerr)});
}

void scantask_send_scan_ready()
{
    // The settings must have left the task by now, since the manager may start the next scan as
    // soon as it hears this.
    DBG_ASSERT_TEXT("sv==NULL", !scanvar_peek());
    send_report({.msgType = SMSG_SCAN_READY});
}

// --- requests

// The scanner counts as ready when the entry is missing: debug commands may delete it, and leave no
// room for a new one.
std::int32_t get_state()
{
    std::int32_t state;
    scands_get_or_default("scanner_state", state, SCANNER_READY);
    return state;
}

void set_state(scanner_state state)
{
    scands_set("scanner_state", state);
}

SCANERR run_scan(scanvar *sv)
{
    // Refused before anything is changed, so the state stays at power save and the hooks aren't
    // called. Past this point both are set back, whether the scan succeeds or fails.
    if (get_state() == SCANNER_POWER_SAVE) {
        scanlog_print1("scan_dispatch_message scanner is in power save mode; cannot scan\n");
        return SCANERR_NOT_PERMITTED;
    }
    set_state(SCANNER_SCANNING);
    scan_hook_scanning(true);
    SCANERR scerr = scanlib2_setup_and_run(sv);
    if (scerr != SCANERR_NONE)
        scanlog_print1("scan_dispatch_message scan run failed with scerr=%d\n", scerr);
    scan_hook_scanning(false);
    set_state(SCANNER_READY);
    return scerr;
}

// Only a debug command starts a scan without a callback. Nobody is told of its end.
void handle_scan_start(scanvar *sv)
{
    if (!sv) {
        scanlog_print1("scan_dispatch_message scanvars is NULL; cannot scan\n");
        return;
    }
    DBG_ASSERT(sv->cookie == SCANVAR_COOKIE);
    task.adf_scan = sv->doc_src != SCAN_DOC_FLATBED;
    // Copied, because the settings may go back to their client during the scan and be deleted
    // there. After run_scan() the code must not touch sv. It is set before the scan, whose own
    // reports go through it as well.
    task.scan_client = sv->scan_callback_fn;
    SCANERR scerr = run_scan(sv);
    if (task.scan_client) {
        // The failure goes out before the ready message, which ends good and failed scans alike. A
        // client can thus take ready as the last word on a scan.
        if (scerr != SCANERR_NONE)
            send_failure_to_scanman(scerr);
        scantask_send_scan_ready();
    }
    // From here on, reports go to the manager again.
    task.scan_client = nullptr;
}

void handle_smech_ioctl_message(smirb *request)
{
    scanman_smirb_validate(request);
    scanlog_print2("%s smech ioctl request req=%d arg=%d ptr=%p id=%d\n", __func__,
                   request->request, request->arg, request->ptr, request->id);
    // The result travels inside the request, so a failed one is sent back in the same way as a
    // good one. After the report the request belongs to the receiver again.
    request->result = scanmech_ioctl(request->request, request->arg, request->ptr);
    if (request->result != SCANERR_NONE)
        scanlog_print1("%s req=%d arg=%d ptr=%p failed scerr=%d\n", __func__, request->request,
                       request->arg, request->ptr, request->result);
    send_report({.msgType = SMSG_MECH_IOCTL, .param3 = request});
}

void poll()
{
    if (SCANERR scerr = scanmech_poll(); scerr != SCANERR_NONE)
        scanlog_print1("scan_dispatch_message mech poll failed! scerr=%d\n", scerr);
}

void scan_dispatch_message(const scan_msg_t &message)
{
    switch (message.msgType) {
    case SMSG_MECH_IOCTL:
        handle_smech_ioctl_message(static_cast<smirb *>(message.param3));
        break;
    case SMSG_SCAN_START:
        handle_scan_start(static_cast<scanvar *>(message.param3));
        break;
    // Requests run one after another, so a cancel that comes as a request of its own can't meet a
    // scan.
    case SMSG_CANCEL:
        scanlog_print1("%s ignoring cancel in idle state\n", __func__);
        break;
    case SMSG_POLL:
        if (get_state() == SCANNER_POWER_SAVE)
            scanlog_print2("%s poll ignored; scanner is in power save mode\n", __func__);
        else
            poll();
        break;
    case SMSG_MECH_STATUS:
        scanlog_print2("%s mech status message in idle state, mech_status=%d\n", __func__,
                       message.param1);
        scan_cmdq_mech_status_change(static_cast<scan_mech_status>(message.param1));
        break;
    case SMSG_POWER_UP:
        // The state changes after the hook here, but before it when power is saved. So it says
        // power save for as long as either hook runs.
        scan_hook_power_up();
        set_state(SCANNER_READY);
        break;
    case SMSG_POWER_SAVE:
        set_state(SCANNER_POWER_SAVE);
        scan_hook_power_save();
        break;
    case SMSG_DEBUG:
        scan_do_debug_msg(message.param1, message.param2, message.param3);
        break;
    default:
        scanlog_print1("%s unknown message %#x param1=%#lx param2=%#lx param3=%p\n", __func__,
                       message.msgType, message.param1, message.param2, message.param3);
        DBG_ASSERT_TEXT_VALUE("0", false, message.msgType);
    }
    // Whatever the request was, no settings may stay with the task, or the next scan would meet
    // them.
    DBG_ASSERT_TEXT("scanvar_peek()==NULL", !scanvar_peek());
}

// Handles the messages that came too late for the request that has ended.
void clean_scantask_msgq()
{
    scan_msg_t message;
    // With a timeout of 0 this ends as soon as the queue is empty, and never waits for new
    // messages.
    while (scos_mq_recv_timeout(task.queue, message, 0) == SCANERR_NONE) {
        switch (message.msgType) {
        // Dropped, as it was meant for the request that has ended. Left in the queue, it would
        // stop the next scan.
        case SMSG_CANCEL:
            break;
        case SMSG_POLL:
            poll();
            break;
        // Still passed on, because the mechanism's change is real even though the request is over.
        case SMSG_MECH_STATUS:
            scan_cmdq_mech_status_change(static_cast<scan_mech_status>(message.param1));
            break;
        case SMSG_ADF_EVENT:
            scanlog_print2("%s ignore adf paper event=%d value=%d\n", __func__, message.param1,
                           message.param2);
            break;
        default:
            scanlog_print1("%s unknown message %#x param1=%#lx param2=%#lx param3=%p\n", __func__,
                           message.msgType, message.param1, message.param2, message.param3);
            DBG_ASSERT_TEXT_VALUE("0", false, message.msgType);
        }
    }
}

[[noreturn]] void serve_requests()
{
    for (;;) {
        scan_msg_t message;
        std::uint32_t id;
        scan_task_queue_get_next(message, id);
        bool is_poll = message.msgType == SMSG_POLL;
        if (!is_poll)
            scanlog_print2("scan_task received id=%d\n", id);
        {
            // Lives until the leftover messages are handled too, as a poll among them may still
            // need scan memory.
            request_guard guard{message};
            scan_dispatch_message(message);
            scan_task_queue_release(id);  // first, so that no cancel for it comes any more
            clean_scantask_msgq();
        }
        if (!is_poll)
            scanlog_print2("scan_task released id=%d\n", id);
    }
}

// Debug messages alone are served.
[[noreturn]] void scantask_offline_loop()
{
    // A part can fail without having noted a hardware error. The manager then still gets a reason
    // in param1, where a good start sends none.
    if (scan_is_online())
        scan_set_hw_error(ScannerHWError_Unknown);
    std::uint8_t error = scan_get_hw_error();
    scanlog_print1("SCAN: scanner init failed! hwerr=%d\n", error);
    send_report({.msgType = SMSG_SCAN_INIT, .param1 = error});
    for (;;) {
        scan_msg_t message;
        std::uint32_t id;
        scan_task_queue_get_next(message, id);
        if (message.msgType == SMSG_DEBUG)
            scan_do_debug_msg(message.param1, message.param2, message.param3);
        else
            scanlog_print1("scanner offline due to hardware err=%d; msgtype=%d ignored\n", error,
                           message.msgType);
        // Ignored requests are released as well, or they would keep their places in the queue.
        scan_task_queue_release(id);
        clean_scantask_msgq();
    }
}

// Starts the parts in the order of the list and stops at the first failure, so a part can rely on
// those before it. Power is claimed here, because request_guard does that just for scans,
// mechanism requests and debug messages. Both guards end on return, before any request is served.
bool start_all_parts()
{
    const pwr_active_guard awake{task.power_uid};
    request_guard guard{{}};  // no request: the usual memory
    int i = 0;
    for (SCANERR (*start)() : scan_parts()) {
        scanlog_print2("scan_task calling init function[%d]=%p\n", i, start);
        ++i;
        if (start() != SCANERR_NONE)
            return false;
    }
    // Starting the parts may have caused messages, which no request should find.
    clean_scantask_msgq();
    return true;
}

void *scan_task(void *)
{
    set_state(SCANNER_STARTING);
    // The offline loop never returns, so all that follows runs only after a good start.
    if (!start_all_parts())
        scantask_offline_loop();
    scanlog_print2("SCAN: scanning ready\n");
    // Error and state are settled before the report, since the manager may send a scan as soon as
    // it gets it.
    scan_set_hw_error(ScannerHWError_None);
    set_state(SCANNER_READY);
    send_report({.msgType = SMSG_SCAN_INIT});
    serve_requests();
}

// Only queues the change and returns before it has happened. A scan that is running ends first. A
// full queue trips the assertion, as the callers have no way to report it.
void power_msg(scan_msg_type type)
{
    scanlog_print2("%s\n", __func__);
    std::uint32_t id;
    SCANERR scerr = scantask_add_request({.msgType = type}, id);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
}

}  // namespace

// --- for the scan manager

void scantask_start(scan_callback manager)
{
    // The thread is created last, because it uses the callback, the power id, both queues and the
    // stored state from its first steps.
    task.scanman_callback_fn = manager;
    task.power_uid = pwr_mgr_get_uid("scan");
    scos_mq_init(task.queue, "/scantask", queue_length);
    scan_task_queue_init();
    SCANERR scerr = scands_init();
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    posix_create_thread(&task.thread, scan_task, nullptr, "scantask", stack_size, priority);
}

SCANERR scantask_add_request(const scan_msg_t &message, std::uint32_t &id)
{
    return scan_task_queue_add_task(message, id);
}

SCANERR scantask_scan_start(scanvar *sv, std::uint32_t &id)
{
    scanlog_print2("%s\n", __func__);
    DBG_ASSERT(sv->cookie == SCANVAR_COOKIE);
    // The id that comes back is what scantask_scan_cancel() needs later. On failure no report
    // follows, so the caller must act on the result.
    SCANERR scerr = scantask_add_request({.msgType = SMSG_SCAN_START, .param3 = sv}, id);
    if (scerr != SCANERR_NONE)
        scanlog_print1("%s failed to queue msg=%d\n", __func__, SMSG_SCAN_START);
    return scerr;
}

SCANERR scantask_ioctl_request(smirb *request, std::uint32_t &id)
{
    SCANERR scerr = scantask_add_request({.msgType = SMSG_MECH_IOCTL, .param3 = request}, id);
    if (scerr != SCANERR_NONE)
        scanlog_print1("%s failed to queue msg=%d\n", __func__, SMSG_MECH_IOCTL);
    return scerr;
}

scan_request_status scantask_scan_cancel(std::uint32_t id)
{
    scanlog_print2("%s\n", __func__);
    SCANERR scerr = scan_task_queue_cancel_task(id);
    // Busy means that this request is already running and can't be taken out of the queue. It is
    // told to stop by message instead, and its reports still come. A request that was removed
    // while it waited never runs and reports nothing.
    if (scerr == SCANERR_BUSY) {
        scantask_send_cancel();
        return scan_request_status::running;
    }
    scanlog_print2("%s task_id=%d scerr=%d\n", __func__, id, scerr);
    return scerr == SCANERR_NONE ? scan_request_status::waiting : scan_request_status::unknown;
}

void scantask_send_cancel()
{
    // A full queue is tried again every 10 ms until the task has made room, so a cancel isn't
    // lost. The caller may block here. The scan task itself must not call this, since it would
    // wait for its own reading.
    while (scan_task_queue_tell_running(task.queue, {.msgType = SMSG_CANCEL}) == SCANERR_QUEUE_FULL)
        scos_sleep_ms(10);
}

SCANERR scantask_poll()
{
    std::uint32_t id;
    // The id is dropped, so a poll can't be cancelled later.
    return scan_task_queue_try_add_task({.msgType = SMSG_POLL}, id);
}

void scantask_power_save()
{
    power_msg(SMSG_POWER_SAVE);
}

void scantask_power_up()
{
    power_msg(SMSG_POWER_UP);
}

// --- the message queue

SCANERR scantask_msg_send_nowait(const scan_msg_t &message)
{
    return scos_mq_send_nowait(task.queue, message);
}

SCANERR scantask_msg_send(const scan_msg_t &message, std::int32_t timeout_usec)
{
    return scos_mq_send(task.queue, message, timeout_usec);
}

scos_mq &scantask_get_msgq()
{
    return task.queue;
}

// --- for the parts that run on the task

SCANERR scantask_msg_to_scanman(const scan_msg_t &message)
{
    // The client is set only while a scan with a callback runs. At other times the message goes to
    // the manager.
    return task.scan_client ? task.scan_client(message) : scantask_event_to_scanman(message);
}

SCANERR scantask_event_to_scanman(const scan_msg_t &message)
{
    DBG_ASSERT_TEXT("scanman_callback_fn!=NULL", task.scanman_callback_fn);
    return task.scanman_callback_fn(message);
}

void scantask_send_scan_end(scanvar *&sv)
{
    // The caller's pointer is cleared before the message leaves, because the client may delete the
    // settings on receiving it. sv must not be null. Without a callback nothing is sent, and the
    // caller keeps the settings.
    if (sv->scan_callback_fn)
        send_report({.msgType = SMSG_SCAN_END, .param3 = std::exchange(sv, nullptr)});
}

bool scantask_is_self()
{
    // False for every caller until the thread has been created.
    return task.thread && px_thread_self() == task.thread;
}

bool scantask_is_adf_scan()
{
    return task.adf_scan;
}
