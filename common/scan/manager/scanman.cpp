#include "common/scan/manager/scanman.h"

#include <utility>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scan_acl.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_patience.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t stack_size = 32768;
constexpr int priority = 17;
constexpr std::uint32_t mailbox_size = 20;
constexpr std::int32_t ready_patience_usec = 5'000'000;

// Returns whether the scanner is out of service.
bool cancel_job_if_offline()
{
    if (scan_is_online())
        return false;
    scanlog_print1("scanman_task scanner is offline hwerr=%d\n", scan_get_hw_error());
    scanman_cancel_job();
    return true;
}

// --- messages of the job manager and the client

void handle_resources(const MESSAGE &message)
{
    scanman.cancel_reported = false;
    scanlog_print2("scanman received resources in state=%d\n", scanman.g_curr_state);
    // A scanner that is out of service from the start becomes idle only with its first cancel.
    DBG_ASSERT_TEXT_VALUE("g_curr_state==SMSTATE_IDLE", scanman.is_in({SMSTATE_IDLE, SMSTATE_NONE}),
                          scanman.g_curr_state);
    DBG_ASSERT_TEXT("job_resources==NULL", !scanman.grant);
    scanman.grant = static_cast<job_resources *>(message.param3);
    scanlog_print2("scanman_task src=%d dst=%d\n", scanman.grant->source,
                   scanman.grant->destination);
    scanman_state_transition(SMSTATE_RESOURCED);
    scanman.page_messages = 0;
}

void handle_ackrecipe(const MESSAGE &)
{
    scanlog_print2("scanman received ackrecipe in state=%d\n", scanman.g_curr_state);
    cancel_job_if_offline();
}

// A client may not know yet that its job has been cancelled, and even that another has begun.
bool is_from_client(const MESSAGE &message)
{
    return scanman.grant && message.param2 == scanman.grant->destination &&
           !scanman.is_in({SMSTATE_FAILED, SMSTATE_FAILED_READY});
}

void handle_jobstart(const MESSAGE &message)
{
    scanlog_print2("scanman received jobstart in state=%d\n", scanman.g_curr_state);
    auto sv = static_cast<scanvar *>(message.param3);
    if (!is_from_client(message)) {
        scanlog_print1("scanman ignore jobstart in state=%d\n", scanman.g_curr_state);
        return;
    }
    if (cancel_job_if_offline())
        return;
    DBG_ASSERT_TEXT("sys_msg.param3 != NULL", sv);
    DBG_ASSERT(sv->cookie == SCANVAR_COOKIE);
    if (scanman.is_in({SMSTATE_RESOURCED, SMSTATE_DONE_READY})) {
        scanman_start_scan(sv);
    } else if (scanman.is_in({SMSTATE_DONE})) {
        scanman.cached_sv = sv;
        scanman_state_transition(SMSTATE_NEXT_QUEUED);
    } else {
        scanlog_print1("scanman_task ignore extra jobstart while in state=%d\n",
                       scanman.g_curr_state);
        DBG_ASSERT_TEXT("cached_sv==sv",
                        scanman.is_in({SMSTATE_NEXT_QUEUED}) && scanman.cached_sv == sv);
    }
}

void handle_jobend(const MESSAGE &message)
{
    scanlog_print2("scanman received jobend in state=%d\n", scanman.g_curr_state);
    if (!is_from_client(message)) {
        scanlog_print1("scanman ignore jobend in state=%d\n", scanman.g_curr_state);
    } else if (scanman.is_in({SMSTATE_DONE})) {
        scanman_state_transition(SMSTATE_ENDING);
    } else if (scanman.is_in({SMSTATE_DONE_READY, SMSTATE_RESOURCED})) {
        scanman_release_resources();
        scanman_state_transition(SMSTATE_IDLE);
    } else {
        DBG_ASSERT_TEXT_VALUE("0", false, scanman.g_curr_state);
    }
}

void blocking_wait_for_scantask_ready();

// Answers when the scanner has stopped: the client then owns its settings again.
void handle_canceljob(const MESSAGE &message)
{
    scanlog_print2("scanman received canceljob in state=%d\n", scanman.g_curr_state);
    scan_set_keep_cal(false);
    for (; !scanman.for_client.empty(); scanman.for_client.pop_front())
        scanman_drop(scanman.for_client.front());
    if (scanman.is_in({SMSTATE_SCANNING})) {
        scanman_state_transition(SMSTATE_CANCELING);
        scan_request_status task_status = scantask_scan_cancel(scanman.task_id);
        scanlog_print2("[scanman]MSG_CANCELJOB task_status:%d\n", task_status);
        if (task_status != scan_request_status::waiting)
            blocking_wait_for_scantask_ready();
    } else if (scanman.is_in({SMSTATE_FAILED, SMSTATE_DONE, SMSTATE_ENDING, SMSTATE_NEXT_QUEUED})) {
        scanman_state_transition(SMSTATE_ENDING);
        blocking_wait_for_scantask_ready();
    }
    scanman_store_pages();
    scanman.cached_sv = nullptr;
    if (!scanman.is_in({SMSTATE_IDLE}))
        scanman_state_transition(SMSTATE_IDLE);
    sjm_answer_cancel(SCANMANID, message);
    scanman_return_grant();
}

constexpr message_handler job_handlers[] = {
    {MSG_RESOURCES, handle_resources},    {MSG_ACKRECIPE, handle_ackrecipe},
    {MSG_SCAN_JOBSTART, handle_jobstart}, {MSG_SCAN_JOBEND, handle_jobend},
    {MSG_CANCELJOB, handle_canceljob},
};

bool dispatch(std::span<const message_handler> handlers, const MESSAGE &message)
{
    for (const message_handler &handler : handlers) {
        if (handler.type == message.msgType) {
            handler.handle(message);
            return true;
        }
    }
    return false;
}

// --- a cancel waits for the scan task. What the scan still sends has no client any more.

void blocking_wait_for_scantask_ready()
{
    scanlog_print2("%s\n", __func__);
    MESSAGE message{};
    while (message.msgType != from_task(SMSG_SCAN_READY)) {
        if (posix_wait_for_message(scanman.mailbox, &message, sizeof message,
                                   ready_patience_usec) != 0) {
            scanlog_print1("%s no messages; wait some more\n", __func__);
            continue;
        }
        if (!dispatch(scanman_event_handlers(), message))
            scanman_drop(message);
    }
    scanlog_print2("%s done\n", __func__);
}

// --- the thread

void receive(MESSAGE &message)
{
    constexpr std::int32_t retry_usec = 10'000;
    while (posix_wait_for_message(scanman.mailbox, &message, sizeof message,
                                  scanman.for_client.empty() ? posix_wait_forever : retry_usec) !=
           0)
        scanman_send_to_client();
}

void publish_start(std::uint8_t hw_error)
{
    if (hw_error == ScannerHWError_None) {
        scanlog_print2("scanman_task scantask initialized successfully\n");
        if (!scanman_feeder_has_error())
            scanman_obs_set_status(SCANMAN_INITIALIZED);
        return;
    }
    scanlog_print1("scanman_task scantask failed to init! err=%d\n", hw_error);
    scanman_publish_hw_error();
}

// Returns what jobs and others wanted meanwhile.
std::vector<MESSAGE> wait_for_scantask_start()
{
    std::vector<MESSAGE> early;
    for (;;) {
        MESSAGE message;
        receive(message);
        if (message.msgType == from_task(SMSG_SCAN_INIT)) {
            publish_start(static_cast<std::uint8_t>(message.param1));
            return early;
        }
        if (!dispatch(scanman_event_handlers(), message))
            early.push_back(message);
    }
}

void serve(const MESSAGE &message)
{
    if (dispatch(scanman_event_handlers(), message) || dispatch(job_handlers, message) ||
        dispatch(scanman_scan_handlers(), message))
        return;
    scanlog_print1("scanman unknown message type=%#x param1=%#lx\n", message.msgType,
                   message.param1);
    DBG_ASSERT_TEXT_VALUE("0", false, message.msgType);
}

void *scanman_task(void *)
{
    SysWaitForInit();
    scanman_obs_register_log_observer();
    scanman_obs_set_status(SCANMAN_INITIALIZING);
    scan_cmdline_init();
    scantask_start(scanman_msg_send);
    std::vector<MESSAGE> early = wait_for_scantask_start();
    scan_acl_register();
    if (scan_is_online())
        scanman_state_transition(SMSTATE_IDLE);
    for (const MESSAGE &message : early)
        serve(message);
    for (;;) {
        MESSAGE message;
        receive(message);
        serve(message);
    }
}

}  // namespace

// --- for clients

smstate scanman_get_state()
{
    return scanman.g_curr_state;
}

bool scanman_takes_jobs()
{
    return scanman.is_in({SMSTATE_IDLE, SMSTATE_ENDING});
}

bool scanman_ask_for_job()
{
    const bool may_come = scanman_takes_jobs();
    if (!may_come)
        scanman.last_refusal = tx_time_get();
    return may_come;
}

bool scanman_is_wanted()
{
    constexpr std::uint32_t patience_ticks = 60 * TX_TICKS_PER_SECOND;
    return sjm_is_awaited(resource_scanner) ||
           (scanman.last_refusal && tx_time_get() - *scanman.last_refusal < patience_ticks);
}

void scanman_wait_for_idle()
{
    constexpr std::uint32_t period_ticks = 10, patience_ticks = 20000;
    std::uint32_t start = tx_time_get();
    dbg_printf("@@@scanjob cancel start T1=%d\n", start);
    std::uint32_t waited = 0;
    while (scanman.g_curr_state != SMSTATE_IDLE && waited <= patience_ticks) {
        tx_thread_sleep(period_ticks);
        waited = tx_time_get() - start;
    }
    if (waited > patience_ticks)
        dbg_printf("@@@scanjob cancel timeout 1\n");
    dbg_printf("@@@scanjob cancel T2=%d,wait_time=%ld s\n", start + waited,
               waited / TX_TICKS_PER_SECOND);
}

std::uint32_t scanman_get_failed_job()
{
    return scanman.failed_job;
}

SCANERR scanman_get_failure()
{
    return scanman.failure;
}

std::uint32_t scanman_get_page_count()
{
    return scanman.page_messages;
}

void scanman_set_comm_error(bool lost)
{
    scanman.comm_error = lost;
}

// --- for the scanner's parts

SCANERR scanman_msg_send(const scan_msg_t &message)
{
    if (message.msgType == SMSG_PLANE_DATA)
        tx_semaphore_get(scanman.room, TX_WAIT_FOREVER);
    MESSAGE copy = message;
    copy.msgType |= from_scan_task;
    int err = router_send_msg(SCANMANID, &copy);
    DBG_ASSERT_TEXT_VALUE("err==OK", err == 0, err);
    return SCANERR_NONE;
}

void scanman_report_shading_error()
{
    scanman_obs_set_status(SCANMAN_INTERNAL_ERR_14);
}

void scanman_report_motor_current_abnormal(bool feeder)
{
    scanman_obs_set_status(feeder ? SCANMAN_INTERNAL_ERR_16 : SCANMAN_INTERNAL_ERR_15);
    dbg_printf("[smot]%s current abnormal\n", feeder ? "ADF" : "FB");
}

// --- start-up

void scanman_init()
{
    posix_create_message_queue(&scanman.mailbox, "/scanman", mailbox_size, sizeof(MESSAGE));
    router_register_mailbox(SCANMANID, scanman.mailbox);
    rm_register_resource(resource_scanner, SCANMANID);
    host_places::scanner.watch(scanman_is_wanted);
    px_thread *thread;
    posix_create_thread(&thread, scanman_task, nullptr, "scanman", stack_size, priority);
}
