#include "common/panel/system_interface/ui_sys_scan.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "common/panel/panel_log.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/manager/scantofile_obs.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/to_file/scan_to_file.h"
#include "common/scan/to_host/scan_app.h"
#include "common/services/wsd/scan/wsd_scan_status.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t SCAN_EVENT_ID = 0xD85E1E4D;  // the key of the observers below
constexpr std::uint8_t no_country = 0xFF;

// What the scanner does, in the logs' numbers.
enum scan_device_state : std::uint8_t {
    device_starts = 0,
    device_idle = 1,
    // It is busy in all states from here on.
    device_initializing = 2,
    device_feeder_jam = 9,
    device_feeder_missed_pick = 10,
    device_scans = 11,
    device_offline = 12,
    device_waits_for_user = 18,
    device_feeder_empty = 19,
    device_cover_open = 20,
    device_memory_low = 21,
    device_memory_full = 22,
    device_communication_err_21 = 23,
    device_communication_err_22 = 24,
    device_communication_err_23 = 25,
    device_communication_err_24 = 26,
    device_communication_err_25 = 27,
    device_communication_err_26 = 28,
    device_communication_err_27 = 29,
    device_scanner_error_11 = 30,
    device_scanner_error_12 = 31,
    device_scanner_error_13 = 32,
    device_scanner_error_14 = 33,
    device_scanner_error_15 = 34,
    device_scanner_error_16 = 35,
    device_mail_too_long = 36,

    device_unchanged = 0xFF,  // only in the tables below
};

struct {
    Observer_t observer, wsd_observer, host_observer, file_observer;
    scan_device_state device = device_starts;
    bool sensor_has_paper = false;  // as last looked at
    bool panel_has_paper = false;   // as last told
    bool waits_for_page = false;
    bool wsd_runs = false;
} scan;

// What a status does to the device's state, and what the panel is told then.
template <typename Status>
struct status_row {
    Status status;
    scan_device_state device;
    const char *panel_state;
};

constexpr status_row<scanman_status> scanner_rows[] = {
    {SCANMAN_SCAN_START, device_scans, "calibrating"},
    {SCANMAN_SCAN_RUNNING, device_scans, "scanning"},
    {SCANMAN_SCAN_CALIBRATION_RUNNING, device_unchanged, "calibrating"},
    {SCANMAN_SCAN_CANCEL, device_unchanged, "canceling_scan"},
    {SCANMAN_ADF_PAPER_JAM, device_feeder_jam, "paper_jam"},
    {SCANMAN_ADF_PAPER_NOPICK, device_feeder_missed_pick, "miss_pick"},
    {SCANMAN_ADF_PAPER_OUT, device_feeder_empty, "ADF_paper_out"},
    {SCANMAN_MEMORY_LOW, device_memory_low, "memory_low"},
    {SCANMAN_MEMORY_FULL, device_memory_full, "memory_full"},
    {SCANMAN_COMMUNICATION_ERR_21, device_communication_err_21, "communication_err_21"},
    {SCANMAN_COMMUNICATION_ERR_22, device_communication_err_22, "communication_err_22"},
    {SCANMAN_COMMUNICATION_ERR_23, device_communication_err_23, "communication_err_23"},
    {SCANMAN_COMMUNICATION_ERR_24, device_communication_err_24, "communication_err_24"},
    {SCANMAN_COMMUNICATION_ERR_25, device_communication_err_25, "communication_err_25"},
    {SCANMAN_COMMUNICATION_ERR_26, device_communication_err_26, "communication_err_26"},
    {SCANMAN_COMMUNICATION_ERR_27, device_communication_err_27, "communication_err_27"},
    {SCANMAN_INTERNAL_ERR_11, device_scanner_error_11, "scanner_error_11"},
    {SCANMAN_INTERNAL_ERR_12, device_scanner_error_12, "scanner_error_12"},
    {SCANMAN_INTERNAL_ERR_13, device_scanner_error_13, "scanner_error_13"},
    {SCANMAN_INTERNAL_ERR_14, device_scanner_error_14, "scanner_error_14"},
    {SCANMAN_INTERNAL_ERR_15, device_scanner_error_15, "scanner_error_15"},
    {SCANMAN_INTERNAL_ERR_16, device_scanner_error_16, "scanner_error_16"},
};

// Scans to a computer.
constexpr status_row<scanapp_event> host_rows[] = {
    {SCANAPP_WAITING_FOR_USER_INPUT, device_waits_for_user, "scan_next_page"},
    {SCANAPP_NO_PAPER, device_feeder_empty, "ADF_paper_out"},
    {SCANAPP_COMMUNICATION_ERR, device_communication_err_21, "communication_err_21"},
    {SCANAPP_EVENT_ADF_COVER_OPEN, device_cover_open, "ADF_cover_open"},
};

// Scans to a mailbox or server.
constexpr status_row<scantofile_status> file_rows[] = {
    {SCANTOFILE_CANCEL, device_unchanged, "canceling_scan"},
    {SCANTOFILE_FILE_ABORTED, device_unchanged, "file_aborted"},
    {SCANTOFILE_PASSWORD_ERROR, device_unchanged, "user_id_password_err"},
    {SCANTOFILE_FILE_OVERSIZE, device_unchanged, "file_oversize"},
    {SCANTOFILE_SEND_ERROR, device_unchanged, "send_file_failed"},
    {SCANTOFILE_SENDING, device_unchanged, "sending_file"},
    {SCANTOFILE_SEND_COMPLETE, device_unchanged, "send_finished"},
    {SCANTOFILE_USER_INPUT, device_waits_for_user, "scan_next_page"},
    {SCANTOFILE_MEMORY_LOW, device_memory_low, "memory_low"},
    {SCANTOFILE_SERVER_OVERSIZE, device_mail_too_long, "email_size_over_server_limit"},
};

void post(const char *state)
{
    ui_sys_status_post("scan", state);
}

// --- what needs a second look

// A printer for which no country was chosen yet is still in the factory.
void post_initializing()
{
    std::uint8_t country = no_country;
    plat_get_country_code(&country);
    scan.device = device_initializing;
    if (country == no_country)
        LOG_LINE(panel_log_id, LOG_NOTICE,
                 "%s: Engine initialization delayed due to being in generic mode\n",
                 "scanner_event_cb");
    else
        post("initializing");
}

void post_offline()
{
    scan.device = device_offline;
    ui_sys_data_block_t *error = ui_sys_data_new();
    ui_sys_data_add_int(error, scan_get_hw_error());
    ui_sys_status_post("scan", "scanner_error", error);
}

void take_paper(bool present)
{
    const bool had_paper = std::exchange(scan.sensor_has_paper, present);
    if (present == had_paper)
        return;
    if (!present && !scan.panel_has_paper)
        return;
    LOG_LINE(panel_log_id, LOG_NOTICE,
             present ? "%s: ADF paper inserted\n" : "%s: ADF paper removed\n", "scanner_event_cb");
    scan.panel_has_paper = present;
    post(present ? "paper_present" : "paper_removed");
}

// Shows again what was to be seen before the cover was opened.
void take_closed_cover()
{
    JOB_TYPES job = ui_app_status_jobtype_get();
    scan.device = device_idle;
    if (panel_is_scan_job(job)) {
        if (scan.waits_for_page)
            post("scan_next_page");
    } else if (panel_is_copy_job(job)) {
        if (ui_sys_copy_needs_user()) {
            post("idle");
            ui_sys_status_post("copy", "copy_user_input");
        }
    } else {
        post(scan_is_online() ? "idle" : "initializing");
    }
}

void take_cover(bool open)
{
    LOG_LINE(panel_log_id, LOG_NOTICE,
             open ? "%s: SCANMAN_EVENT_ADF_COVER_OPEN==========\n"
                  : "%s: SCANMAN_EVENT_ADF_COVER_CLOSED,scan_device_state:%d==========\n",
             "scanner_event_cb", scan.device);
    if (!open) {
        take_closed_cover();
        return;
    }
    scan.device = device_cover_open;
    post("ADF_cover_open");
}

template <typename Status, std::size_t count>
void post_by_table(const status_row<Status> (&rows)[count], Status status)
{
    auto row = std::ranges::find(rows, status, &status_row<Status>::status);
    if (row == std::end(rows))
        return;
    if (row->device != device_unchanged)
        scan.device = row->device;
    post(row->panel_state);
}

void scanner_event_cb(Observer_t *, Subject_t *)
{
    scanman_obs_status now = scanmanobs_get_status();
    LOG_LINE(panel_log_id, LOG_INFO, "%s:%d, T:%d\n", "scanner_event_cb", now.status,
             tx_time_get());
    switch (now.status) {
    case SCANMAN_IDLE:
    case SCANMAN_SCAN_COMPLETE:
    case SCANMAN_INITIALIZED:
        scan.device = device_idle;
        ui_sys_scan_post_idle();
        break;
    case SCANMAN_SCAN_CALIBRATION_COMPLETE:
        if (scan.wsd_runs)
            post("scanning");
        break;
    case SCANMAN_SCAN_OFFLINE:
        post_offline();
        break;
    case SCANMAN_INITIALIZING:
        post_initializing();
        break;
    case SCANMAN_ADF_PAPER_PRESENT:
        take_paper(now.value == 1);
        break;
    case SCANMAN_ADF_COVER_OPEN:
        take_cover(now.value == 1);
        break;
    default:
        post_by_table(scanner_rows, now.status);
    }
}

// --- scans to a computer

void scanapp_event_cb(Observer_t *, Subject_t *)
{
    const scanapp_event event = scanapp_get_event();
    LOG_LINE(panel_log_id, LOG_INFO, "%s:%d, T:%d\n", "scanapp_event_cb", event, tx_time_get());
    if (event == SCANAPP_WAITING_FOR_USER_INPUT)
        scan.waits_for_page = true;
    post_by_table(host_rows, event);
}

// --- scans to a mailbox or server

void scantofile_event_cb(Observer_t *, Subject_t *)
{
    const scantofile_status status = scantofile_obs_get_status();
    LOG_LINE(panel_log_id, LOG_INFO, "%s:%d, T:%d\n", "scantofile_event_cb", status, tx_time_get());
    post_by_table(file_rows, status);
    if (status == SCANTOFILE_USER_INPUT)
        scan.waits_for_page = true;
    if (status == SCANTOFILE_JOB_COMPLETE ||
        (status == SCANTOFILE_IDLE && scan.device == device_idle))
        ui_sys_scan_post_idle();
}

// --- scans over Web Services on Devices

void end_wsd_scan(const char *state)
{
    scan.wsd_runs = false;
    scan.sensor_has_paper = ui_sys_scan_adf_paper();
    post(state);
}

void wsdscan2pc_event_cb(Observer_t *, Subject_t *subject)
{
    switch (wsd_scan_get_status(subject)) {
    case WSDSCAN_IDLE:
        if (scan.device == device_idle)
            end_wsd_scan("idle");
        break;
    case WSDSCAN_SCAN_RUNNING:
        scan.wsd_runs = true;
        post("scanning");
        break;
    case WSDSCAN_SCAN_COMPLETE:
        end_wsd_scan(adf_get_error_flags() & adf_error_jam ? "paper_jam" : "idle");
        break;
    case WSDSCAN_HOST_CANCEL:
    case WSDSCAN_DEVICE_CANCEL:
        post("canceling_scan");
        break;
    case WSDSCAN_COMMUNICATION_ERR:
        post_by_table(scanner_rows, SCANMAN_COMMUNICATION_ERR_21);
        break;
    case WSDSCAN_ADF_PAPER_OUT:
        if (!panel_has_job())
            post_by_table(scanner_rows, SCANMAN_ADF_PAPER_OUT);
        break;
    case WSDSCAN_NULL:
        break;
    }
}

}  // namespace

int scan_process_user_feedback(const char *answer)
{
    const std::string_view text = answer;
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: %s when state=%d\n", __func__, answer, scan.device);
    const bool was_asked = std::exchange(scan.waits_for_page, false);
    if (text == "ok" && was_asked)
        scanapp_user_feedback(scanapp_next_page);
    else if (text == "done" && was_asked)
        scanapp_user_feedback(scanapp_finish);
    return 1;
}

int scantofile_process_user_feedback(const char *answer)
{
    const std::string_view text = answer;
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: %s when state=%d\n", __func__, answer, scan.device);
    const bool was_asked = std::exchange(scan.waits_for_page, false);
    if (text == "ok" && was_asked)
        scan_to_file_merge_input(e_SCAN_NEXT);
    else if (text == "done" && was_asked)
        scan_to_file_merge_input(e_SCAN_FINISH);
    else if (text == "cancel" && scan.wsd_runs)
        wsd_scanto_cancel_current();
    else if (text == "cancel")
        scan_to_file_merge_input(e_SCAN_CANCEL);
    return 1;
}

bool ui_sys_scan_wsd_running()
{
    return scan.wsd_runs;
}

bool ui_sys_scan_is_busy()
{
    return scan.device > device_idle;
}

bool ui_sys_scan_adf_paper()
{
    return adf_get_paper_present();
}

void ui_sys_scan_post_idle()
{
    scan.sensor_has_paper = ui_sys_scan_adf_paper();
    post("idle");
}

void ui_sys_scan_init()
{
    ui_sys_status_register_module("scan", "idle", scan_process_user_feedback);
    scan.observer = {.update = scanner_event_cb, .subject_observer_oid_key = SCAN_EVENT_ID};
    scanman_obs_attach(&scan.observer);
    scan.wsd_observer = {.update = wsdscan2pc_event_cb, .subject_observer_oid_key = SCAN_EVENT_ID};
    wsd_scan_attach_observer(&scan.wsd_observer);
    scan.host_observer = {.update = scanapp_event_cb, .subject_observer_oid_key = SCAN_EVENT_ID};
    scanapp_attach_observer(&scan.host_observer);
    scan.file_observer = {.update = scantofile_event_cb, .subject_observer_oid_key = SCAN_EVENT_ID};
    scantofile_obs_attach(&scan.file_observer);
    if (scanmanobs_get_status().status == SCANMAN_INITIALIZING)
        post_initializing();
    scan.sensor_has_paper = scan.panel_has_paper = ui_sys_scan_adf_paper();
}
