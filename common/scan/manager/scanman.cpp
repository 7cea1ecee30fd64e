#include "common/scan/manager/scanman.h"

#include <source_location>
#include <utility>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/scan/counters/scan_counters.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/manager/device_request.h"
#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scan_acl.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/adf_gap.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t stack_size = 32768;
constexpr int priority = 17;
constexpr std::uint32_t mailbox_size = 20;
// Marks what comes from the scan task, among the router's messages.
constexpr std::uint32_t from_scan_task = 0x80000000;
constexpr std::int32_t ready_patience_usec = 5'000'000;

struct {
    px_queue *mailbox;
    smstate g_curr_state;
    bool cancel_reported;  // until the next job
    bool comm_error;
    job_resources *grant;
    scanvar *sv;         // of the newest scan
    scanvar *cached_sv;  // of the next, until the scan task is ready
    std::uint32_t task_id;
    std::uint32_t page_count;
    scan_page_counts pages;
} manager;

constexpr std::uint32_t from_task(scan_msg_type type)
{
    return from_scan_task | type;
}

bool is_in(std::initializer_list<smstate> states)
{
    for (smstate state : states) {
        if (manager.g_curr_state == state)
            return true;
    }
    return false;
}

// --- states

void publish_running()
{
    if (!manager.cancel_reported && !manager.comm_error)
        scanman_obs_set_status(SCANMAN_SCAN_RUNNING);
}

void enter_idle()
{
    manager.cancel_reported = false;
    scanman_publish_idle();
    scif_clock_close();
}

void scanman_state_transition(smstate state,
                              std::source_location at = std::source_location::current())
{
    scanlog_print1("scanman state from %d to %d at %d\n", manager.g_curr_state, state, at.line());
    manager.g_curr_state = state;
    if (state == SMSTATE_IDLE)
        return enter_idle();
    if (manager.comm_error) {
        scanlog_print1("%s", "[test] scanman state_transition not implement,communication error\n");
        return;
    }
    switch (state) {
    case SMSTATE_RESOURCED:
        scanman_obs_set_status(SCANMAN_SCAN_START);
        break;
    case SMSTATE_SCANNING:
        publish_running();
        break;
    case SMSTATE_CANCELING:
    case SMSTATE_FAILED:
        manager.cancel_reported = true;
        if (!scanman_feeder_has_error())
            scanman_obs_set_status(SCANMAN_SCAN_CANCEL);
        break;
    case SMSTATE_DONE:
        scanman_obs_set_status(SCANMAN_SCAN_COMPLETE);
        break;
    default:
        break;
    }
}

// --- the job

void scanman_cancel_job()
{
    sjm_cancel_job(resource_scanner, SCANMANID);
}

void return_grant()
{
    if (manager.grant)
        sjm_return_grant(std::exchange(manager.grant, nullptr));
}

void scanman_release_resources()
{
    DBG_ASSERT_TEXT("job_resources != NULL", manager.grant);
    scan_set_keep_cal(false);
    return_grant();
}

// Passes a message of the scan task on, with what it points to.
void forward(MESSAGE message, AGMSG type)
{
    DBG_ASSERT_TEXT("job_resources != NULL", manager.grant);
    message.msgType = type;
    int err = router_send_msg(manager.grant->destination, &message);
    DBG_ASSERT_TEXT_VALUE("err==OK", err == 0, err);
}

void start_scan(scanvar *sv)
{
    manager.sv = sv;
    sv->job_type = manager.grant->JobResources->job_type;
    sv->scan_callback_fn = scanman_msg_send;
    SCANERR scerr = scantask_scan_start(sv, manager.task_id);
    DBG_ASSERT_VALUE(scerr == 0, scerr);
    scanman_state_transition(SMSTATE_SCANNING);
}

bool is_offline()
{
    if (scan_is_online())
        return false;
    scanlog_print1("%s scanner is offline hwerr=%d\n", "scanman_task", scan_get_hw_error());
    scanman_cancel_job();
    return true;
}

// --- messages of the job manager and the client

void handle_resources(const MESSAGE &message)
{
    manager.cancel_reported = false;
    scanlog_print1("scanman received resources in state=%d\n", manager.g_curr_state);
    // While the scanner is out of service it has no other state.
    DBG_ASSERT_TEXT_VALUE("g_curr_state==SMSTATE_IDLE", is_in({SMSTATE_IDLE, SMSTATE_NONE}),
                          manager.g_curr_state);
    DBG_ASSERT_TEXT("job_resources==NULL", !manager.grant);
    manager.grant = static_cast<job_resources *>(message.param3);
    scanlog_print2("%s src=%d dst=%d\n", "scanman_task", manager.grant->source,
                   manager.grant->destination);
    scanman_state_transition(SMSTATE_RESOURCED);
    manager.page_count = 0;
}

void handle_ackrecipe(const MESSAGE &)
{
    scanlog_print1("scanman received ackrecipe in state=%d\n", manager.g_curr_state);
    is_offline();
}

// A client may not know yet that its job has been cancelled, and even that another has begun.
bool is_from_client(const MESSAGE &message)
{
    return manager.grant && message.param2 == manager.grant->destination &&
           !is_in({SMSTATE_FAILED, SMSTATE_FAILED_READY});
}

void handle_jobstart(const MESSAGE &message)
{
    scanlog_print1("scanman received jobstart in state=%d\n", manager.g_curr_state);
    auto sv = static_cast<scanvar *>(message.param3);
    if (!is_from_client(message)) {
        scanlog_print1("scanman ignore jobstart in state=%d\n", manager.g_curr_state);
        return;
    }
    if (is_offline())
        return;
    DBG_ASSERT_TEXT("sys_msg.param3 != NULL", sv);
    DBG_ASSERT(sv->cookie == SCANVAR_COOKIE);
    if (is_in({SMSTATE_RESOURCED, SMSTATE_DONE_READY})) {
        start_scan(sv);
    } else if (is_in({SMSTATE_DONE})) {
        manager.cached_sv = sv;
        scanman_state_transition(SMSTATE_NEXT_QUEUED);
    } else {
        scanlog_print1("%s ignore extra jobstart while in state=%d\n", "scanman_task",
                       manager.g_curr_state);
        DBG_ASSERT_TEXT("cached_sv==sv", is_in({SMSTATE_NEXT_QUEUED}) && manager.cached_sv == sv);
    }
}

void handle_jobend(const MESSAGE &message)
{
    scanlog_print1("scanman received jobend in state=%d\n", manager.g_curr_state);
    if (!is_from_client(message)) {
        scanlog_print1("scanman ignore jobend in state=%d\n", manager.g_curr_state);
    } else if (is_in({SMSTATE_DONE})) {
        scanman_state_transition(SMSTATE_ENDING);
    } else if (is_in({SMSTATE_DONE_READY, SMSTATE_RESOURCED})) {
        scanman_release_resources();
        scanman_state_transition(SMSTATE_IDLE);
    } else {
        DBG_ASSERT_TEXT_VALUE("0", false, manager.g_curr_state);
    }
}

void blocking_wait_for_scantask_ready();

// Answers when the scanner has stopped: the client then owns its settings again.
void handle_canceljob(const MESSAGE &message)
{
    scanlog_print1("scanman received canceljob in state=%d\n", manager.g_curr_state);
    scan_set_keep_cal(false);
    if (is_in({SMSTATE_SCANNING})) {
        scanman_state_transition(SMSTATE_CANCELING);
        scan_request_status task_status = scantask_scan_cancel(manager.task_id);
        scanlog_print1("[scanman]MSG_CANCELJOB task_status:%d\n", task_status);
        if (task_status != scan_request_status::waiting)
            blocking_wait_for_scantask_ready();
    } else if (is_in({SMSTATE_FAILED, SMSTATE_DONE, SMSTATE_ENDING, SMSTATE_NEXT_QUEUED})) {
        scanman_state_transition(SMSTATE_ENDING);
        blocking_wait_for_scantask_ready();
    }
    manager.cached_sv = nullptr;
    if (!is_in({SMSTATE_IDLE}))
        scanman_state_transition(SMSTATE_IDLE);
    sjm_answer_cancel(SCANMANID, message);
    return_grant();
}

// --- device requests

void end_dev_request(smirb *request, scanman_status status)
{
    auto id = static_cast<std::int32_t>(request->id);
    scanman_smirb_release(request);
    scanman_obs_set_status(status, id);
}

void handle_dev_request(const MESSAGE &message)
{
    scanlog_print2("scanman received dev request in state=%d\n", manager.g_curr_state);
    auto request = static_cast<smirb *>(message.param3);
    scanman_smirb_validate(request);
    std::uint32_t task_id;
    SCANERR scerr = scantask_ioctl_request(request, task_id);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("%s scantask refused request id=%d scerr=%d\n", "scanman_task", request->id,
                       scerr);
        end_dev_request(request, SCANMAN_DEV_REQUEST_REFUSE);
        return;
    }
    scanlog_print2("%s queued ioctl request id=%d scantaskid=%d\n", "scanman_task", request->id,
                   task_id);
}

void handle_mech_ioctl(const MESSAGE &message)
{
    scanlog_print2("scanman received mech ioctl response in state=%d\n", manager.g_curr_state);
    auto request = static_cast<smirb *>(message.param3);
    scanman_smirb_validate(request);
    end_dev_request(request, request->result == SCANERR_NONE ? SCANMAN_DEV_REQUEST_SUCCESS
                                                             : SCANMAN_DEV_REQUEST_FAIL);
}

// --- messages of the scan task

void handle_adf_event(const MESSAGE &message)
{
    if (!scanman_publish_adf_event(static_cast<std::uint8_t>(message.param1), message.param2))
        return;
    scanlog_print1("scanman received adf cover_open,cancel job,scanman_state=%d\n",
                   manager.g_curr_state);
    if (is_in({SMSTATE_RESOURCED, SMSTATE_SCANNING})) {
        scanman_cancel_job();
        scanman_obs_set_status(SCANMAN_SCAN_CANCEL);
    }
}

void handle_cal_start(const MESSAGE &)
{
    scanman_obs_set_status(SCANMAN_SCAN_CALIBRATION_RUNNING);
}

void handle_cal_done(const MESSAGE &)
{
    if (manager.cancel_reported || manager.comm_error)
        return;
    scanman_obs_set_status(SCANMAN_SCAN_CALIBRATION_COMPLETE);
    scanman_obs_set_status(SCANMAN_SCAN_RUNNING);
}

void check_scanning()
{
    DBG_ASSERT_TEXT_VALUE("g_curr_state==SMSTATE_SCANNING", is_in({SMSTATE_SCANNING}),
                          manager.g_curr_state);
}

void handle_scan_size(const MESSAGE &message)
{
    scanlog_print1("scanman received scansize in state=%d\n", manager.g_curr_state);
    scan_adf_gap_pause_set(false);
    check_scanning();
    forward(message, MSG_SCAN_SIZE);
    ++manager.page_count;
}

void handle_page_start(const MESSAGE &message)
{
    scanlog_print1("scanman received pagestart at pages:%d, state=%d\n", manager.page_count,
                   manager.g_curr_state);
    check_scanning();
    forward(message, MSG_SCAN_PAGESTART);
    ++manager.page_count;
}

void handle_plane_data(const MESSAGE &message)
{
    check_scanning();
    forward(message, MSG_SCAN_PLANEDATA);
}

void handle_page_end(const MESSAGE &message)
{
    scanlog_print1("scanman received pageend in state=%d\n", manager.g_curr_state);
    check_scanning();
    forward(message, MSG_SCAN_PAGEEND);
    ++(manager.sv->doc_src == SCAN_DOC_FLATBED ? manager.pages.flatbed : manager.pages.feeder);
}

void handle_scan_end(const MESSAGE &message)
{
    scanlog_print1("scanman received scanend in state=%d\n", manager.g_curr_state);
    check_scanning();
    DBG_ASSERT_TEXT("sys_msg.param3 != NULL", message.param3);
    scan_set_keep_cal(true);
    scanman_state_transition(SMSTATE_DONE);
    Scanman_set_fp_scan_counts(manager.pages);
    forward(message, MSG_SCAN_JOBEND);
}

void handle_scan_ready(const MESSAGE &)
{
    scanlog_print1("scanman received scanready in state=%d\n", manager.g_curr_state);
    if (is_in({SMSTATE_FAILED})) {
        scanman_state_transition(SMSTATE_FAILED_READY);
    } else if (is_in({SMSTATE_DONE})) {
        scanman_state_transition(SMSTATE_DONE_READY);
    } else if (is_in({SMSTATE_ENDING})) {
        scanman_release_resources();
        scanman_state_transition(SMSTATE_IDLE);
    } else if (is_in({SMSTATE_NEXT_QUEUED})) {
        start_scan(std::exchange(manager.cached_sv, nullptr));
    } else {
        scanlog_print1("%s", "[test] SMSG_SCAN_READY,g_curr_state is SMSTATE_IDLE,not handle!\n");
    }
}

void handle_scan_failed(const MESSAGE &)
{
    scanlog_print1("scanman received scanfailed in state=%d\n", manager.g_curr_state);
    if (is_in({SMSTATE_SCANNING})) {
        scanman_state_transition(SMSTATE_FAILED);
        scanman_cancel_job();
    }
}

void handle_data_blob(const MESSAGE &message)
{
    scanlog_print1("scanman received data blob in state=%d\n", manager.g_curr_state);
    forward(message, MSG_SCAN_DATABLOB);
}

struct message_handler {
    std::uint32_t type;
    void (*handle)(const MESSAGE &message);
};

// In every state, also while a cancel waits for the scan task.
constexpr message_handler always[] = {
    {MSG_SCAN_DEV_REQUEST, handle_dev_request},    {from_task(SMSG_MECH_IOCTL), handle_mech_ioctl},
    {from_task(SMSG_ADF_EVENT), handle_adf_event}, {from_task(SMSG_CAL_START), handle_cal_start},
    {from_task(SMSG_CAL_DONE), handle_cal_done},
};

constexpr message_handler usually[] = {
    {MSG_RESOURCES, handle_resources},
    {MSG_ACKRECIPE, handle_ackrecipe},
    {MSG_SCAN_JOBSTART, handle_jobstart},
    {MSG_SCAN_JOBEND, handle_jobend},
    {MSG_CANCELJOB, handle_canceljob},
    {from_task(SMSG_SCAN_SIZE), handle_scan_size},
    {from_task(SMSG_PAGE_START), handle_page_start},
    {from_task(SMSG_PLANE_DATA), handle_plane_data},
    {from_task(SMSG_PAGE_END), handle_page_end},
    {from_task(SMSG_SCAN_END), handle_scan_end},
    {from_task(SMSG_SCAN_READY), handle_scan_ready},
    {from_task(SMSG_SCAN_FAILED), handle_scan_failed},
    {from_task(SMSG_DATA_BLOB), handle_data_blob},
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

void drop(const MESSAGE &message)
{
    scanlog_print2("scanman cancel received %#x\n", message.msgType);
    if (message.msgType == from_task(SMSG_PLANE_DATA) ||
        message.msgType == from_task(SMSG_DATA_BLOB))
        mem_free(message.param3);
}

void blocking_wait_for_scantask_ready()
{
    scanlog_print2("%s\n", "blocking_wait_for_scantask_ready");
    MESSAGE message{};
    while (message.msgType != from_task(SMSG_SCAN_READY)) {
        if (posix_wait_for_message(manager.mailbox, &message, sizeof message,
                                   ready_patience_usec) != 0) {
            scanlog_print1("%s no messages; wait some more\n", "blocking_wait_for_scantask_ready");
            continue;
        }
        if (!dispatch(always, message))
            drop(message);
    }
    scanlog_print2("%s done\n", "blocking_wait_for_scantask_ready");
}

// --- the thread

void receive(MESSAGE &message)
{
    posix_wait_for_message(manager.mailbox, &message, sizeof message, posix_wait_forever);
}

void publish_start(std::uint8_t hw_error)
{
    if (hw_error == ScannerHWError_None) {
        scanlog_print1("%s scantask initialized successfully\n", "scanman_task");
        if (!scanman_feeder_has_error())
            scanman_obs_set_status(SCANMAN_INITIALIZED);
        return;
    }
    scanlog_print1("%s scantask failed to init! err=%d\n", "scanman_task", hw_error);
    switch (hw_error) {
    case ScannerHWError_Calibration:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_11);
    case ScannerHWError_MotorMoveProblem:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_12);
    case ScannerHWError_NoHome:
        return scanman_obs_set_status(SCANMAN_INTERNAL_ERR_13);
    }
    scanman_obs_set_status(SCANMAN_SCAN_OFFLINE);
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
        if (!dispatch(always, message))
            early.push_back(message);
    }
}

void serve(const MESSAGE &message)
{
    if (dispatch(always, message) || dispatch(usually, message))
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
    manager.pages = Scanman_get_fp_scan_counts();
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
    return manager.g_curr_state;
}

void scanman_wait_for_idle()
{
    constexpr std::uint32_t period_ticks = 10, patience_ticks = 20000;
    std::uint32_t start = tx_time_get();
    dbg_printf("@@@scanjob cancel start T1=%d\n", start);
    std::uint32_t waited = 0;
    while (manager.g_curr_state != SMSTATE_IDLE && waited <= patience_ticks) {
        tx_thread_sleep(period_ticks);
        waited = tx_time_get() - start;
    }
    if (waited > patience_ticks)
        dbg_printf("@@@scanjob cancel timeout 1\n");
    dbg_printf("@@@scanjob cancel T2=%d,wait_time=%ld s\n", start + waited,
               waited / TX_TICKS_PER_SECOND);
}

std::uint32_t scanman_get_page_count()
{
    return manager.page_count;
}

void scanman_set_comm_error(bool lost)
{
    manager.comm_error = lost;
}

// --- for the scanner's parts

SCANERR scanman_msg_send(const scan_msg_t &message)
{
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
    posix_create_message_queue(&manager.mailbox, "/scanman", mailbox_size, sizeof(MESSAGE));
    router_register_mailbox(SCANMANID, manager.mailbox);
    rm_register_resource(resource_scanner, SCANMANID);
    px_thread *thread;
    posix_create_thread(&thread, scanman_task, nullptr, "scanman", stack_size, priority);
}
