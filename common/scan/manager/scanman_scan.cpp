// scanman_scan.cpp: what the scan manager does with the messages of the scan task: pages go on to
// the client, and requests and sensors to the observers.
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/manager/device_request.h"
#include "common/scan/manager/feeder_status.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scanman_parts.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/pipeline/pipe.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scanlog.h"

namespace {

// --- device requests

void end_dev_request(smirb *request, scanman_status status)
{
    auto id = static_cast<std::int32_t>(request->id);
    scanman_smirb_release(request);
    scanman_obs_set_status(status, id);
}

void handle_dev_request(const MESSAGE &message)
{
    scanlog_print2("scanman received dev request in state=%d\n", scanman.g_curr_state);
    auto request = static_cast<smirb *>(message.param3);
    scanman_smirb_validate(request);
    std::uint32_t task_id;
    SCANERR scerr = scantask_ioctl_request(request, task_id);
    if (scerr != SCANERR_NONE) {
        scanlog_print1("scanman_task scantask refused request id=%d scerr=%d\n", request->id,
                       scerr);
        end_dev_request(request, SCANMAN_DEV_REQUEST_REFUSE);
        return;
    }
    scanlog_print2("scanman_task queued ioctl request id=%d scantaskid=%d\n", request->id, task_id);
}

void handle_mech_ioctl(const MESSAGE &message)
{
    scanlog_print2("scanman received mech ioctl response in state=%d\n", scanman.g_curr_state);
    auto request = static_cast<smirb *>(message.param3);
    scanman_smirb_validate(request);
    end_dev_request(request, request->result == SCANERR_NONE ? SCANMAN_DEV_REQUEST_SUCCESS
                                                             : SCANMAN_DEV_REQUEST_FAIL);
}

// --- events

void handle_adf_event(const MESSAGE &message)
{
    if (!scanman_publish_adf_event(static_cast<std::uint8_t>(message.param1), message.param2))
        return;
    scanlog_print2("scanman received adf cover_open,cancel job,scanman_state=%d\n",
                   scanman.g_curr_state);
    if (scanman.is_in({SMSTATE_RESOURCED, SMSTATE_SCANNING}) && !pipe_has_all_sheets()) {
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
    if (scanman.cancel_reported || scanman.comm_error)
        return;
    scanman_obs_set_status(SCANMAN_SCAN_CALIBRATION_COMPLETE);
    scanman_obs_set_status(SCANMAN_SCAN_RUNNING);
}

// --- the running scan

// Passes a message of the scan task on, with what it points to.
void forward(MESSAGE message, AGMSG type)
{
    DBG_ASSERT_TEXT("job_resources != NULL", scanman.grant);
    message.msgType = type;
    scanman.for_client.push_back(message);
    scanman_send_to_client();
}

void check_scanning()
{
    DBG_ASSERT_TEXT_VALUE("g_curr_state==SMSTATE_SCANNING", scanman.is_in({SMSTATE_SCANNING}),
                          scanman.g_curr_state);
}

void handle_scan_size(const MESSAGE &message)
{
    scanlog_print2("scanman received scansize in state=%d\n", scanman.g_curr_state);
    check_scanning();
    forward(message, MSG_SCAN_SIZE);
    ++scanman.page_messages;
}

void handle_page_start(const MESSAGE &message)
{
    scanlog_print2("scanman received pagestart at pages:%d, state=%d\n", scanman.page_messages,
                   scanman.g_curr_state);
    check_scanning();
    forward(message, MSG_SCAN_PAGESTART);
    ++scanman.page_messages;
}

void handle_plane_data(const MESSAGE &message)
{
    check_scanning();
    forward(message, MSG_SCAN_PLANEDATA);
}

void handle_page_end(const MESSAGE &message)
{
    scanlog_print2("scanman received pageend in state=%d\n", scanman.g_curr_state);
    check_scanning();
    forward(message, MSG_SCAN_PAGEEND);
    if (scanman.sv->doc_src == SCAN_DOC_FLATBED)
        ++scanman.new_pages.flatbed;
    else
        ++scanman.new_pages.feeder;
}

void handle_scan_end(const MESSAGE &message)
{
    scanlog_print2("scanman received scanend in state=%d\n", scanman.g_curr_state);
    check_scanning();
    DBG_ASSERT_TEXT("sys_msg.param3 != NULL", message.param3);
    scan_set_keep_cal(true);
    scanman_state_transition(SMSTATE_DONE);
    scanman_store_pages();
    forward(message, MSG_SCAN_JOBEND);
}

void handle_scan_ready(const MESSAGE &)
{
    scanlog_print2("scanman received scanready in state=%d\n", scanman.g_curr_state);
    if (scanman.is_in({SMSTATE_FAILED})) {
        scanman_state_transition(SMSTATE_FAILED_READY);
    } else if (scanman.is_in({SMSTATE_DONE})) {
        scanman_state_transition(SMSTATE_DONE_READY);
    } else if (scanman.is_in({SMSTATE_ENDING})) {
        scanman_release_resources();
        scanman_state_transition(SMSTATE_IDLE);
    } else if (scanman.is_in({SMSTATE_NEXT_QUEUED})) {
        scanman_start_scan(std::exchange(scanman.cached_sv, nullptr));
    } else {
        scanlog_print1("%s", "[test] SMSG_SCAN_READY,g_curr_state is SMSTATE_IDLE,not handle!\n");
    }
}

void handle_scan_failed(const MESSAGE &message)
{
    scanlog_print2("scanman received scanfailed in state=%d\n", scanman.g_curr_state);
    if (scanman.is_in({SMSTATE_SCANNING})) {
        scanman_state_transition(SMSTATE_FAILED);
        scanman_cancel_job(static_cast<SCANERR>(message.param1));
    }
}

void handle_data_blob(const MESSAGE &message)
{
    scanlog_print2("scanman received data blob in state=%d\n", scanman.g_curr_state);
    forward(message, MSG_SCAN_DATABLOB);
}

constexpr message_handler event_handlers[] = {
    {MSG_SCAN_DEV_REQUEST, handle_dev_request},    {from_task(SMSG_MECH_IOCTL), handle_mech_ioctl},
    {from_task(SMSG_ADF_EVENT), handle_adf_event}, {from_task(SMSG_CAL_START), handle_cal_start},
    {from_task(SMSG_CAL_DONE), handle_cal_done},
};

constexpr message_handler scan_handlers[] = {
    {from_task(SMSG_SCAN_SIZE), handle_scan_size},
    {from_task(SMSG_PAGE_START), handle_page_start},
    {from_task(SMSG_PLANE_DATA), handle_plane_data},
    {from_task(SMSG_PAGE_END), handle_page_end},
    {from_task(SMSG_SCAN_END), handle_scan_end},
    {from_task(SMSG_SCAN_READY), handle_scan_ready},
    {from_task(SMSG_SCAN_FAILED), handle_scan_failed},
    {from_task(SMSG_DATA_BLOB), handle_data_blob},
};

}  // namespace

void scanman_store_pages()
{
    const scan_page_counts total = Scanman_get_fp_scan_counts();
    const scan_page_counts added = std::exchange(scanman.new_pages, {});
    Scanman_set_fp_scan_counts({total.flatbed + added.flatbed, total.feeder + added.feeder});
}

void scanman_send_to_client()
{
    while (!scanman.for_client.empty()) {
        const MESSAGE &message = scanman.for_client.front();
        int err = router_try_send_msg(scanman.grant->destination, &message);
        DBG_ASSERT_TEXT_VALUE("err==OK", err == 0 || err == router_mailbox_full, err);
        if (err != 0)
            return;
        if (message.msgType == MSG_SCAN_PLANEDATA)
            tx_semaphore_put(scanman.room);
        scanman.for_client.pop_front();
    }
}

void scanman_drop(const MESSAGE &message)
{
    bool is_rows =
        message.msgType == MSG_SCAN_PLANEDATA || message.msgType == from_task(SMSG_PLANE_DATA);
    if (is_rows || message.msgType == MSG_SCAN_DATABLOB ||
        message.msgType == from_task(SMSG_DATA_BLOB))
        mem_free(message.param3);
    if (is_rows)
        tx_semaphore_put(scanman.room);
}

std::span<const message_handler> scanman_event_handlers()
{
    return event_handlers;
}

std::span<const message_handler> scanman_scan_handlers()
{
    return scan_handlers;
}
