#include "common/panel/status/panel_status.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <iterator>

#include "common/base/text/str.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/panel_calls.h"
#include "common/panel/status/sys_status.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/guards.h"

namespace {

constexpr ui_status_rec scanner_idle{.msgT = MSG_READY, .M = word_scan, .sts = word_idle};

struct {
    tx_mutex lock;
    ui_status_rec print{.msgT = MSG_READY, .M = word_print, .sts = word_idle};
    ui_status_rec scan = scanner_idle;
    ui_status_rec copy{.msgT = MSG_READY, .M = word_copy, .sts = word_idle};
    ui_status_rec last;
    ui_status_rec combined = scanner_idle;
    adf_paper_change adf_paper = adf_paper_none;
    bool ignores_print_error = false;

    JOB_TYPES job_type = ejob_NULL;
    port_id io_port = port_none;
} status;

bool is_one_of(JOB_TYPES type, std::initializer_list<JOB_TYPES> types)
{
    return std::ranges::find(types, type) != types.end();
}

// --- which record the panel shows

bool rests(const ui_status_rec &record)
{
    return record.sts == word_idle || record.sts == word_ready || record.sts == word_none;
}

const ui_status_rec &choose_ready()
{
    bool printer_rests =
        rests(status.print) || status.print.sts == word_sleep || status.print.sts == word_toner_low;
    if (!printer_rests)
        return status.print;
    return !rests(status.scan) ? status.scan : !rests(status.copy) ? status.copy : status.print;
}

// The printer comes before the scanner, and that before the copier.
template <typename Condition>
const ui_status_rec *find_first(Condition has_it)
{
    for (const ui_status_rec *record : {&status.print, &status.scan, &status.copy})
        if (has_it(*record))
            return record;
    return nullptr;
}

const ui_status_rec &choose_without_job()
{
    constexpr bool (*by_importance[])(const ui_status_rec &) = {
        panel_shows_error,
        [](const ui_status_rec &record) { return panel_is_error(record.msgT); },
        [](const ui_status_rec &record) { return record.msgT == MSG_NOTIFY; },
        [](const ui_status_rec &record) { return record.msgT == MSG_TRANSITORY; },
        [](const ui_status_rec &record) { return record.msgT == MSG_CONFIRM_PROMPT; },
        [](const ui_status_rec &record) {
            return record.msgT == MSG_JOB && record.M == word_copy && status.print.msgT == MSG_JOB;
        },
        [](const ui_status_rec &record) { return record.msgT == MSG_JOB; },
    };
    for (auto has_it : by_importance)
        if (const ui_status_rec *found = find_first(has_it))
            return *found;
    return choose_ready();
}

const ui_status_rec &choose_for_copy()
{
    const ui_status_rec &print = status.print, &scan = status.scan, &copy = status.copy;
    if (copy.msgT == MSG_CONFIRM_PROMPT && panel_copy_needs_sides())
        return copy;
    if (auto *error = find_first([](const auto &each) { return panel_is_error(each.msgT); }))
        return *error;
    if (copy.msgT == MSG_CONFIRM_PROMPT)
        return copy;
    for (ui_sys_status_type_t type : {MSG_NOTIFY, MSG_TRANSITORY})
        if (auto *found = find_first([type](const auto &each) { return each.msgT == type; }))
            return *found;
    if (print.msgT == MSG_CONFIRM_PROMPT)
        return print;
    if (scan.msgT == MSG_CONFIRM_PROMPT || scan.sts == word_canceling_scan)
        return scan;
    return print.sts != word_canceling_print ? copy : print;
}

void sts_comb()
{
    ui_status_rec chosen = status.combined;
    if (status.job_type == ejob_NULL)
        chosen = choose_without_job();
    else if (panel_is_print_job(status.job_type))
        chosen = status.print;
    else if (panel_is_copy_job(status.job_type))
        chosen = choose_for_copy();
    else if (panel_is_scan_job(status.job_type))
        chosen = status.scan;
    if (chosen == status.combined)
        return;
    status.combined = chosen;
    LOG_LINE(panel_log_id, LOG_NOTICE,
             "sts_msg_set:jobT:%d\n  P:msgT:%d,M:%d,sts:%d\n  S:msgT:%d,M:%d,sts:%d\n"
             "  C:msgT:%d,M:%d,sts:%d\n  Comb:msgT:%d,M:%d,sts:%d\n",
             status.job_type, status.print.msgT, status.print.M, status.print.sts, status.scan.msgT,
             status.scan.M, status.scan.sts, status.copy.msgT, status.copy.M, status.copy.sts,
             chosen.msgT, chosen.M, chosen.sts);
}

// --- filing

// Paper in the feeder is an event of its own, and interests nobody while the scanner works.
void file_scan(ui_status_rec record)
{
    bool is_paper = record.sts == word_paper_present || record.sts == word_paper_removed;
    status.adf_paper = adf_paper_none;
    if (is_paper && (panel_is_scan_job(status.job_type) || !ui_idle_reached_get()))
        return;
    if (record.sts == word_paper_present)
        status.adf_paper = adf_paper_put_in;
    if (record.sts == word_paper_removed) {
        status.adf_paper = adf_paper_taken_out;
        record.sts = word_idle;
    }
    status.scan = record;
}

void file(const ui_status_rec &record)
{
    mutex_guard guard{status.lock};
    status.last = record;
    // An error that was passed over remains so until the printer's status changes.
    if (record.M == word_print && record != status.print)
        status.ignores_print_error = false;
    if (record.M == word_print)
        status.print = record;
    else if (record.M == word_scan)
        file_scan(record);
    else if (record.M == word_copy && record.sts != word_copy_page_count)
        status.copy = record;
    if (panel_shows_module(record.M))
        sts_comb();
}

void read_parameters(ui_status_rec &record, std::string_view text)
{
    const auto count = str_to_number<std::uint32_t>(ui_sys_param_find(text, "pcnt")).value_or(0);
    if (count > record.params.size()) {
        LOG_LINE(panel_log_id, LOG_ERR, "unknow param numb\n");
        return;
    }
    record.count = count;
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::string number = std::to_string(i + 1);
        record.params[i] = {status_word_index(ui_sys_param_find(text, "pt" + number)),
                            status_word_index(ui_sys_param_find(text, "pv" + number))};
    }
}

ui_status_rec make_record(std::string_view module, std::string_view state)
{
    ui_status_rec record{.M = status_word_index(module), .sts = status_word_index(state)};
    if (const ui_sys_status_t *row = ui_sys_status_find(module, state))
        record.msgT = row->type;
    return record;
}

ui_status_rec read(const ui_status_rec &record)
{
    mutex_guard guard{status.lock};
    return record;
}

}  // namespace

void panel_status_init()
{
    tx_mutex_create(status.lock, "mfp status msg semaphore", true);
}

ui_status_rec sts_msg()
{
    return read(status.combined);
}

ui_status_rec print_status_get()
{
    return read(status.print);
}

ui_status_rec scan_status_get()
{
    return read(status.scan);
}

ui_status_rec panel_last_status_get()
{
    return read(status.last);
}

panel_word combined_sts_get()
{
    return sts_msg().sts;
}

bool comb_sts_paper_out()
{
    panel_word state = combined_sts_get();
    return state == word_paper_out || state == word_paper_out_all || state == word_paper_jam_input;
}

void ignore_err_set()
{
    mutex_guard guard{status.lock};
    status.ignores_print_error = true;
    sts_comb();
}

void ignore_err_clear()
{
    mutex_guard guard{status.lock};
    status.ignores_print_error = false;
    sts_comb();
}

bool ignore_err_get()
{
    return status.ignores_print_error;
}

bool panel_shows_error(const ui_status_rec &record)
{
    return panel_is_error(record.msgT) && !(record.M == word_print && status.ignores_print_error);
}

bool panel_shows_module(panel_word module)
{
    constexpr panel_word silent[] = {word_system, word_platform, word_wireless, word_wps,
                                     word_network};
    return std::ranges::find(silent, module) == std::end(silent);
}

void status_post(std::string_view module, std::string_view state)
{
    file(make_record(module, state));
}

void status_text_apply(std::string_view text)
{
    std::string_view state = ui_sys_param_find(text, "state");
    if (state.empty())
        state = ui_sys_param_find(text, "event");
    ui_status_rec record = make_record(ui_sys_param_find(text, "module"), state);
    read_parameters(record, text);
    file(record);
}

void combsts_set(panel_word state)
{
    mutex_guard guard{status.lock};
    LOG_LINE(panel_log_id, LOG_NOTICE, "combsts_set:sts:%d\n", state);
    if (state == word_idle) {
        bool print_stays = status.print.sts == word_toner_low || status.print.sts == word_warm_up;
        if (status.combined.msgT == MSG_READY)
            status.combined.sts = print_stays ? status.print.sts : word_idle;
        else if (status.combined.sts == word_ADF_paper_out)
            status.combined = scanner_idle;
        status.scan = scanner_idle;
        status.adf_paper = adf_paper_none;
    } else if (state == status_until_ok) {
        status.scan = make_record("scan", "communication_err_21");
        status.combined = status.scan;
    }
}

adf_paper_change adf_paper_event_get()
{
    return status.adf_paper;
}

void adf_paper_event_clear()
{
    status.adf_paper = adf_paper_none;
}

// --- the job

bool panel_is_print_job(JOB_TYPES type)
{
    return is_one_of(type, {ejob_PrintIO, ejob_zjs_host_print, ejob_PCL});
}

bool panel_is_copy_job(JOB_TYPES type)
{
    return is_one_of(type, {ejob_Copy, ejob_CopyToHost, ejob_Poster_Copy, ejob_ID_Copy});
}

bool panel_is_scan_job(JOB_TYPES type)
{
    return is_one_of(type, {ejob_ScanToHost, ejob_ScanCal, ejob_DemoScanApp, ejob_ThumbnailPhoto,
                            ejob_HttpScan, ejob_WsdScanApp, ejob_GsoapScanApp, ejob_ScanToEmail,
                            ejob_ScanToFile, ejob_SmJobScanApp});
}

bool panel_has_job()
{
    return status.job_type != ejob_NULL;
}

JOB_TYPES ui_app_status_jobtype_get()
{
    return status.job_type;
}

port_id ui_app_status_ioport_get()
{
    return status.io_port;
}

void ui_app_status_jobtype_set(JOB_TYPES type)
{
    status.job_type = type;
    if (type == ejob_NULL)
        status.io_port = port_none;
    else if (type == ejob_SmJobScanApp)
        status.io_port = port_wifi;  // scans for the network don't pass the connection manager
    else
        status.io_port = connmgr_get_current_port();
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: jobtype=%d,job_ioport:%d\n", __func__, status.job_type,
             status.io_port);
}

bool panel_is_wifi_job()
{
    return status.job_type != ejob_NULL && status.io_port == port_wifi;
}
