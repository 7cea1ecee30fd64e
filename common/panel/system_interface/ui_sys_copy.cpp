/*
 * Starts the panel's copies, follows them, and posts their progress as the status of the module
 * "copy". A start is allowed only when nothing else runs; it stores the settings and marks the
 * copy as requested. ui_sys_copy_job_begins() then takes the copier's choice and resets the
 * counts, and ui_sys_copy_jobs_end() clears the marks. In between, one observer hears from the
 * copier about scanned pages and questions to the user, and another counts the printed sheets. All
 * of them share the struct `copy`, which has no lock.
 */
#include "common/panel/system_interface/ui_sys_copy.h"

#include <algorithm>
#include <string_view>

#include "common/copy/application/copy_setup.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/print/manager/job_mgr.h"
#include "common/scan/debug/scancont.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t COPY_EVENT_ID = 0x55434F50;  // "UCOP"

struct {
    Observer_t copier_observer, page_observer;
    bool is_requested = false;  // by the panel, and hasn't ended
    bool is_active = false;     // the job runs
    // Stays set after the end, until the next copy begins.
    bool is_cancelled = false;
    // An "ok" or "done" reaches the copier only while this is set.
    bool needs_user = false;
    bool repeats = false;  // copies without end

    // Never below 1, because ui_sys_copy_position() divides by it.
    std::uint32_t copies = 1;
    bool collated = false;
    std::uint32_t sheets_of_poster = 0;  // 0: no poster
    std::uint32_t pages = 0;             // scanned so far
    std::uint32_t printed = 0;
} copy;

// --- the page count

std::uint32_t count_copies(const copy_choice &choice)
{
    // ID cards and bills have their numbers of copies in fields of their own.
    switch (choice.kind) {
    case copy_kind_id_card:
        return choice.conf.id_copies;
    case copy_kind_bill:
        return choice.conf.bill_copies;
    default:
        return choice.conf.copies;
    }
}

std::uint32_t count_poster_sheets(const copy_choice &choice)
{
    // The sheets of a poster are known before anything is scanned: 2x2 makes 4. With 0, the
    // scanned pages count instead.
    switch (copy_poster_of(choice)) {
    case copy_poster_2x2:
        return 4;
    case copy_poster_3x3:
        return 9;
    case copy_poster_4x4:
        return 16;
    default:
        return 0;
    }
}

void post_page_count()
{
    ui_sys_copy_progress progress = ui_sys_copy_get_progress();
    // The progress stops at the last sheet, which would otherwise be announced again once it is
    // out. For two copies of one page, the first page end posts copy 2 and the second posts
    // nothing.
    if (copy.printed >= progress.sheets)
        return;
    ui_sys_data_block_t *data = ui_sys_data_new();
    // The order is part of the message: pv1 is the page, pv2 the copy and pv3 the number of
    // copies.
    for (std::uint32_t value : {progress.page, progress.copy, progress.copies})
        ui_sys_data_add_int(data, static_cast<int>(value));
    ui_sys_status_post("copy", "copy_page_count", data);
}

void ui_sys_copy_page_end_cb(Observer_t *, Subject_t *subject)
{
    // The page ends of other jobs arrive here too.
    if (job_mgr_page_end_get_job(subject)->DocType != e_COPYPAGE)
        return;
    // Sheets of a cancelled copy still count, but posting them would replace the status
    // "canceling_copy".
    ++copy.printed;
    if (!copy.is_cancelled)
        post_page_count();
}

// --- what the copier does

void ask_user()
{
    // Set before the post, since listeners run within it and may ask ui_sys_copy_needs_user().
    copy.needs_user = true;
    ui_sys_data_block_t *data = ui_sys_data_new();
    ui_sys_data_add_int(data, static_cast<int>(ui_sys_copy_get_progress().copy));
    ui_sys_status_post("copy", "copy_user_input", data);
}

void copy_event_cb(Observer_t *, Subject_t *subject)
{
    auto *copier = static_cast<copyapp_observer_data_t *>(subject);
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s:cp sts:%d,T:%d\n", __func__, copier->event,
             tx_time_get());
    switch (copier->event) {
    case copyapp_idle:
        ui_sys_status_post("copy", "idle");
        break;
    case copyapp_page:
        // The event carries the total so far, so it replaces the count instead of adding to it.
        copy.pages = copier->value;
        post_page_count();
        break;
    case copyapp_copying:
        copy.needs_user = false;
        ui_sys_status_post("copy", "copying");
        break;
    // The copier's end isn't the end of a running job. For that, take_end() in ui_sys_jobs.cpp
    // posts the idle status.
    case copyapp_ended:
        copy.needs_user = false;
        if (!copy.is_active)
            ui_sys_copy_jobs_end();  // it was refused, or cancelled before its turn came
        break;
    case copyapp_canceling:
        ui_sys_status_post("copy", "canceling_copy");
        break;
    case copyapp_memory_low:
        ui_sys_status_post("copy", "memory_low");
        break;
    case copyapp_needs_user:
        ask_user();
        break;
    default:
        break;
    }
}

// --- starting

bool can_start(const char *who)
{
    if (!copyapp_scanner_online()) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s: Device not ready\n", who);
        return false;
    }
    if (copy.is_requested) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s: Device busy\n", who);
        return false;
    }
    // A copy that didn't come through start() has is_active set but not is_requested.
    if (copy.is_active || ui_sys_jobs_other_than_copy()) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s:copy pending...\n", who);
        return false;
    }
    return true;
}

// The copier may be at work before its start function returns.
bool start(const char *who, const CopyConf &settings, bool (*start_job)())
{
    // The check comes first, so that a refused start doesn't replace the settings of a copy at
    // work.
    if (!can_start(who) || !copyapp_nvram_set_job_copy_conf(settings))
        return false;
    // Set before the start, because the copier may report the end before start_job() returns. Set
    // afterwards, the flag would outlive that copy and block the next ones as "Device busy". The
    // result is therefore also false when such an early end has cleared the flag.
    copy.is_requested = true;
    if (!start_job())
        copy.is_requested = false;
    return copy.is_requested;
}

int take_contscan_answer(const char *answer)
{
    if (answer != std::string_view{"cancel"})
        return 0;
    ui_sys_contscan_stop();
    return 1;
}

}  // namespace

bool ui_sys_copy_startjob(const CopyConf &settings)
{
    return start(__func__, settings, copyapp_start_job);
}

bool ui_sys_copy_copyid_jobstart(const CopyConf &settings)
{
    return start(__func__, settings, copyapp_id_copy_start_job);
}

int ui_sys_copy_response(const char *answer)
{
    std::string_view text{answer};
    if (text == "cancel") {
        if (copy.repeats)
            ui_sys_contcopy_stop();
        // Once all is scanned, only the printer still works on the copy, or waits for paper.
        if (copyapp_is_copy_job())
            copyapp_copy_input(copy_answer_cancel);
        else if (copy.is_active)
            sjm_cancel_current_job();
    } else if (text != "ok" && text != "done") {
        return 0;
    } else if (copy.needs_user) {
        // Since the flag is cleared below, a second "ok" isn't taken as the answer to a question
        // that is still to come.
        copyapp_copy_input(text == "ok" ? copy_answer_next : copy_answer_finish);
    }
    copy.needs_user = false;
    return 1;
}

bool ui_sys_copy_needs_user()
{
    return copy.needs_user;
}

bool ui_sys_copy_is_cancelled()
{
    return copy.is_cancelled;
}

ui_sys_copy_progress ui_sys_copy_get_progress()
{
    // For a poster its sheets take the place of the scanned pages. Before the first page is
    // scanned, one page is assumed, so that neither the division nor `sheets - 1` meets a zero.
    std::uint32_t known_pages = copy.sheets_of_poster != 0 ? copy.sheets_of_poster : copy.pages;
    std::uint32_t pages = std::max(known_pages, 1u);
    std::uint32_t sheets = copy.copies * pages;
    // Held at the last sheet: three copies of two pages make 6 sheets, so after the sixth this
    // stays 5 and the sheet shown is 6.
    std::uint32_t printed = std::min(copy.printed, sheets - 1);
    copy_position at_work = ui_sys_copy_position(printed, copy.copies, pages, copy.collated);
    return {.page = at_work.page,
            .copy = at_work.copy,
            .copies = copy.copies,
            .sheet = printed + 1,
            .sheets = sheets};
}

copy_position ui_sys_copy_position(std::uint32_t printed, std::uint32_t copies, std::uint32_t pages,
                                   bool collated)
{
    // Neither number may be 0. With three copies of two pages and 3 sheets printed, collated
    // copies are at page 2 of copy 2 (3 % 2 + 1 and 3 / 2 + 1); otherwise page 2 of copy 1 follows
    // (3 / 3 + 1 and 3 % 3 + 1).
    if (collated)
        return {printed % pages + 1, printed / pages + 1};
    return {printed / copies + 1, printed % copies + 1};
}

void ui_sys_contcopy_start()
{
    // Tells ui_sys_copy_response() that "cancel" must end the repetition as well as the copy at
    // work.
    copy.repeats = true;
    copy_continuous_start();
}

void ui_sys_contcopy_stop()
{
    copy.repeats = false;
    copy_continuous_stop();
}

void ui_sys_contscan_start()
{
    scan_continuous_start(scan_without_end);
    ui_sys_status_post("contscan", "scan_running");
}

void ui_sys_contscan_stop()
{
    scan_continuous_stop();
}

void send_cal_graph_end_ui_event()
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: send out send_cal_graph_end_ui_event\n", __func__);
    ui_sys_data_block_t *data = ui_sys_data_new();
    ui_sys_data_add_int(data, 1);  // always 1; the panel doesn't look at it
    ui_sys_notify_ui_of_event("scan", "cal_graph_end", data);
}

void ui_sys_copy_job_begins()
{
    // Asked of the copier, not kept from start(), so it also holds for copies that began
    // elsewhere.
    copy_choice choice = copyapp_get_choice();
    copy.copies = std::max(count_copies(choice), 1u);
    copy.collated = choice.conf.collate != 0;
    copy.sheets_of_poster = count_poster_sheets(choice);
    // Cleared before the post below, which thus announces page 1 of copy 1.
    copy.pages = copy.printed = 0;
    copy.is_active = true;
    copy.is_cancelled = false;
    post_page_count();
}

void ui_sys_copy_job_cancels()
{
    copy.is_cancelled = true;
}

void ui_sys_copy_jobs_end()
{
    // is_cancelled is left alone, since ui_sys_copy_is_cancelled() also answers for the last copy.
    copy.is_active = copy.is_requested = copy.needs_user = false;
    ui_sys_status_post("copy", "idle");
}

void ui_sys_copy_init()
{
    // The modules come before the observers, whose callbacks post to "copy". The first three share
    // one handler, so "cancel" to "idcopy" or "contcopy" acts on the same copy.
    ui_sys_status_register_module("copy", "idle", ui_sys_copy_response);
    ui_sys_status_register_module("idcopy", "idle", ui_sys_copy_response);
    ui_sys_status_register_module("contcopy", "idle", ui_sys_copy_response);
    ui_sys_status_register_module("contscan", "idle", take_contscan_answer);
    copy.copier_observer = {.update = copy_event_cb, .subject_observer_oid_key = COPY_EVENT_ID};
    copy.page_observer = {.update = ui_sys_copy_page_end_cb,
                          .subject_observer_oid_key = COPY_EVENT_ID};
    copyapp_observer_attach(&copy.copier_observer);
    job_mgr_attach_page_end_observer(&copy.page_observer);
}
