/*
 * Turns the status words of the printer into the named states that the panel shows for "print",
 * and brings the user's answers back to the print job. A word comes through take_status() to
 * handle_prn_evt(), which thins out repeats, drops errors of a cancelled job, updates the prompt
 * flags and posts a state. Prompts for media come through take_prompt(). Both leave the callbacks
 * in ui_print, where take_answer() finds them when the user presses a button. ui_sys_print_init()
 * connects these paths and must run first.
 */
#include "common/panel/system_interface/ui_sys_print.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "common/pages/settings/printvar.h"
#include "common/pages/status/print_status.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/print/manager/print_mgr.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/platform/platform.h"
#include "common/system/router/router.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t PRINT_EVENT_ID = 0x50524E54;  // "PRNT"
// Differs from the words in the table below, so after it the next word counts as new.
constexpr std::uint32_t no_word = 0xFF;

// Shared by the observers, the answer handler and the public functions below. The observers are
// attached by address, so they have to live as long as the program.
struct {
    Observer_t status_observer, prompt_observer;
    std::uint32_t last_word = no_word;
    // How often last_word has come again in a row. Only odd or even matters, so the wrap from
    // 65535 to 0 keeps the alternation.
    std::uint16_t repeats = 0;
    // The job of the last paper error that wasn't ignored; 0 after the printer was ready.
    std::uint32_t last_error_job = 0;
    bool ignores_errors = false;
    bool is_prompting = false;
    bool is_answered = false;  // with OK
    prompt_continue_fn on_continue = nullptr;
    prompt_cancel_fn on_cancel = nullptr;
    tray_paper_change tray = tray_paper_unchanged;
} ui_print;

// --- what each word means to the panel

// The words without a name in status_words.h belong to other engines, and this printer's never sets
// them. These four also do more than to show a state.
constexpr std::uint32_t foreign_page = 0x20401901, another_foreign_page = 0x24808400;
constexpr std::uint32_t foreign_duplex = 0xE5001221, foreign_prompt = 0xE5001231;

// The panel's own table (sys_status_table.h) lacks "engine_cooldown", so the panel goes on showing
// the state before.
constexpr struct {
    // Both ends belong to the range, and the first row that fits wins. 0xE6100D81, for example,
    // lies between 0xE6100D80 and 0xE6100D83 and gives "paper_jam_input".
    std::uint32_t first, last;
    const char *state;
} states[] = {
    {status_warming_up, status_warming_up, "warm_up"},
    {status_ready, status_ready, "idle"},
    {status_sleeping, status_sleeping, "sleep"},
    {status_toner_low, status_toner_low, "toner_low"},
    {status_tray_empty, status_tray_empty, "paper_out_all"},
    {status_printing, 0x20001808, "printing"},
    {0x2000180B, 0x2000180C, "printing"},
    {foreign_page, foreign_page, "printing"},
    {another_foreign_page, another_foreign_page, "printing"},
    {status_cooling_down, status_cooling_down, "engine_cooldown"},
    {status_cancelling, status_cancelling, "canceling_print"},
    {0x6C000060, 0x6C000060, "canceling_print"},
    {0xE5001201, 0xE5001201, "paper_out"},
    {status_manual_duplex, foreign_duplex, "manual_duplex"},
    {0xE6100800, status_cover_open, "door_open"},
    {0xE6100802, 0xE6100802, "rear_door_open"},
    {status_no_cartridge, status_no_cartridge, "no_toner"},
    {status_cartridge_mismatch, status_cartridge_mismatch, "toner_mismatch"},
    {status_cartridge_life_end, status_cartridge_life_end, "toner_life_end"},
    {0xE6100C00, status_paper_out, "paper_out"},
    {0xE6100D10, 0xE6100D10, "paper_jam"},
    {status_jam_at_exit, status_jam_at_exit, "paper_jam_output"},
    {status_paper_left_inside, status_paper_left_inside, "middle_jam_not_clean"},
    {status_paper_left_at_exit, status_paper_left_at_exit, "output_jam_not_clean"},
    {status_jam_at_top_sensor, status_jam_at_top_sensor, "middle_jam_1"},
    {status_jam_before_exit, status_jam_before_exit, "middle_jam_2"},
    {0xE6100D46, 0xE6100D46, "paper_jam_output"},
    {0xE6100D47, 0xE6100D47, "middle_jam_5"},
    {0xE6100D48, 0xE6100D48, "middle_jam_3"},
    {0xE6100D49, 0xE6100D49, "middle_jam_4"},
    {0xE6100D4A, 0xE6100D4A, "middle_jam_6"},
    {status_sheet_too_short, status_sheet_too_short, "print_step_too_short"},
    {0xE6100D80, 0xE6100D83, "paper_jam_input"},
    {status_initializing, status_initializing, "initializing"},
    {status_fuser_slow, status_fuser_slow, "printer_internal_err_03"},
    {status_fuser_too_hot, status_fuser_too_hot, "printer_internal_err_04"},
    {status_fuser_sensor_broken, status_fuser_sensor_broken, "printer_internal_err_05"},
    {0xF6002D04, 0xF6002D04, "printer_internal_err_06"},
    {0xF6002D05, 0xF6002D05, "printer_internal_err_07"},
    {0xF6002D06, 0xF6002D06, "printer_internal_err_08"},
    {0xF6002D07, 0xF6002D07, "printer_internal_err_09"},
    {0xF6002D08, 0xF6002D08, "printer_internal_err_10"},
    {0xF6002D09, 0xF6002D09, "printer_internal_err_11"},
    {0xF6002D10, 0xF6002D10, "printer_internal_err_12"},
    {0xF6002D11, 0xF6002D11, "printer_internal_err_13"},
    {status_no_mirror_lock, status_no_mirror_lock, "printer_internal_err_01"},
    {status_no_beam, status_no_beam, "printer_internal_err_02"},
    {status_motor_failed, status_motor_failed, "printer_internal_err_00"},
    {0xF6003101, 0xF6003101, "engine_param_err"},
    {0xF6003102, 0xF6003102, "engine_param_sys_err"},
    {0xF6003201, 0xF6003201, "engine_communicate_err"},
};

// Known words that have no state to show. Listing them only keeps them out of the log of unknown
// words; follow_prompt() still sees them.
constexpr std::uint32_t silent_words[] = {status_starting, 0x20401902, foreign_prompt, 0xE6001F02,
                                          0xE6101F01};

// For these words the kind of document picks the state instead of the table. 0x2000180B, though
// shown as "printing" too, isn't one of them.
constexpr bool begins_page(std::uint32_t word)
{
    return word == status_printing || word == foreign_page || word == another_foreign_page;
}

// Only these errors can be ignored for a cancelled job. Others, such as an open cover, are shown
// even then.
constexpr bool stops_for_paper(std::uint32_t word)
{
    return word == status_paper_out || word == status_jam_at_feed;
}

// The panel's table lacks "engine_calibrating", too.
const char *state_of_page(DOCTYPE document)
{
    return document == e_CALPAGE        ? "engine_calibrating"
           : document == e_CLEANINGPAGE ? "engine_cleaning"
                                        : "printing";
}

// --- prompts

void continue_printing()
{
    // Cleared before the call, so that a prompt which the callback itself brings up isn't wiped
    // afterwards.
    ui_print.is_prompting = false;
    if (ui_print.on_continue)
        ui_print.on_continue(nullptr, 0, 0);
}

void follow_prompt(std::uint32_t word)
{
    switch (word) {
    case status_ready:
        ui_print.last_error_job = 0;
        ui_print.is_prompting = ui_print.is_answered = false;
        break;
    case status_manual_duplex:
    case foreign_duplex:
        ui_print.is_prompting = true;
        break;
    case foreign_prompt:
        ui_print.is_prompting = true;
        // Uses up an OK that came earlier, so it answers one such prompt only. After
        // status_manual_duplex, OK continues the job but leaves is_answered set; if foreign_prompt
        // follows before a page begins, printing goes on at once without asking again.
        if (std::exchange(ui_print.is_answered, false))
            continue_printing();
        break;
    default:
        // A page that begins settles the question, and an old OK must not answer a later prompt.
        if (begins_page(word))
            ui_print.is_prompting = ui_print.is_answered = false;
    }
}

// --- the status

// While a job is cancelled, its own error is ignored, and that of the next job isn't. Returns
// whether the word is such an error. If it is another one, remembers its job.
bool ignore_error(std::uint32_t word)
{
    std::uint32_t job = ui_sys_current_job_id();
    if (!stops_for_paper(word))
        return false;
    // Job 0, when none runs, counts as the cancelled one. With last_error_job 7, an error is
    // ignored while the current job is 7 or 0; under job 8 the ignoring ends, 8 is remembered and
    // the error is shown.
    if (ui_print.ignores_errors && (job == ui_print.last_error_job || job == 0)) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "handle_print_event:ignore prn sts\n");
        return true;
    }
    if (std::exchange(ui_print.ignores_errors, false))
        LOG_LINE(panel_log_id, LOG_NOTICE, "handle_print_event:other job err,jobid=%d-%d\n", job,
                 ui_print.last_error_job);
    ui_print.last_error_job = job;
    return false;
}

// A word that comes again is handled only every second time; nobody knows why. In between, the
// panel just looks at its status again.
void handle_prn_evt(std::uint32_t word, DOCTYPE document)
{
    constexpr std::uint32_t detail = 0x20000;  // a bit that this printer's words don't have
    // Masked before the comparison, so that words which differ in this bit alone count as the
    // same.
    word &= ~detail;
    bool is_new = std::exchange(ui_print.last_word, word) != word;
    ui_print.repeats = is_new ? 0 : ui_print.repeats + 1;
    // If one word comes four times in a row, repeats is 0, 1, 2, 3: the first and third are
    // handled, the second and fourth end here.
    if (ui_print.repeats % 2 == 1) {
        ui_status_event_set(ui_status_reevaluate);
        return;
    }
    LOG_LINE(panel_log_id, LOG_NOTICE, "handle_prn_evt:0x%08x,doc_type:%d,T:%d\n", word, document,
             tx_time_get());
    // Comes before follow_prompt() and the post, so an ignored error changes neither the prompt
    // flags nor the panel.
    if (ignore_error(word)) {
        ui_print.last_word = no_word;  // so that it is shown when it comes for another job
        return;
    }
    const char *state = begins_page(word) ? state_of_page(document) : ui_sys_print_state_of(word);
    // Runs for words without a state as well, since foreign_prompt is one of them. A null state
    // then leaves the panel showing what it showed before.
    follow_prompt(word);
    if (state)
        ui_sys_status_post("print", state);
    else if (std::ranges::find(silent_words, word) == std::end(silent_words))
        LOG_LINE(panel_log_id, LOG_NOTICE, "handle_print_event:unknow prn sts, T:%d\n",
                 tx_time_get());
}

DOCTYPE get_document()
{
    DOCTYPE document{};
    printvar_get_doc_type(&document);
    return document;
}

void take_status(Observer_t *, Subject_t *subject)
{
    // The callbacks are taken before the word is handled, because follow_prompt() may call
    // on_continue at once. They replace those of an earlier notice or media prompt, even with
    // null.
    ui_print.on_continue = pec_get_continue_callback(subject);
    ui_print.on_cancel = pec_get_cancel_callback(subject);
    handle_prn_evt(pec_get_printstatus(subject), get_document());
}

void take_prompt(Observer_t *, Subject_t *)
{
    ui_print.on_continue = print_mgr_get_prompt_continue();
    ui_print.on_cancel = print_mgr_get_prompt_cancel();
    ui_print.is_prompting = true;
}

// "cancel" works whenever there is a callback for it, with or without a prompt. "ok" without a
// prompt is kept in is_answered for foreign_prompt. Other answers, and those without a callback,
// do nothing. `answer` must not be null.
int take_answer(const char *answer)
{
    std::string_view text{answer};
    if (text == "cancel" && ui_print.on_cancel) {
        ui_print.on_cancel(nullptr);
        ui_print.is_prompting = false;
    } else if (text == "ok" && ui_print.on_continue) {
        ui_print.is_answered = true;
        if (ui_print.is_prompting)
            continue_printing();
    }
    return 0;
}

// The receivers don't look at the parameters.
void tell(MODULE_ID module, AGMSG what)
{
    MESSAGE message{.msgType = what, .param1 = 1, .param2 = 1};
    router_send_msg(module, &message);
}

}  // namespace

const char *ui_sys_print_state_of(std::uint32_t word)
{
    auto found = std::ranges::find_if(
        states, [word](const auto &row) { return row.first <= word && word <= row.last; });
    return found != std::end(states) ? found->state : nullptr;
}

// Whoever sets this needn't clear it: ignore_error() does so at the first paper error of another
// job.
void ui_sys_print_err_ignore_set(bool ignore)
{
    ui_print.ignores_errors = ignore;
}

bool ui_sys_print_err_ignore_get()
{
    return ui_print.ignores_errors;
}

// Leaves last_word alone, so if the same word comes next, it still counts as a repeat.
void ui_sys_print_post_idle()
{
    ui_sys_status_post("print", "idle");
}

void panel_user_err_recovery()
{
    tell(ENGINEID, MSG_USER_ERR_RECOVERY);
}

void panel_user_input()
{
    tell(PRINTMGRID, MSG_USER_INPUT);
}

// Doesn't touch ui_print: ignoring the cancelled job's errors is switched on separately, with
// ui_sys_print_err_ignore_set().
void panel_cancel_job()
{
    sjm_cancel_current_job();
}

media_size_t ui_sys_print_get_default_media_size()
{
    std::uint32_t size = 0;
    printvar_get_default_media_size(&size);
    return media_size_t{size};
}

void ui_sys_print_set_default_media_size(media_size_t size)
{
    // The setter takes a pointer to 32 bits, hence the copy; the media type below is stored in 16.
    std::uint32_t value = size;
    printvar_set_default_media_size(&value);
}

media_type_t ui_sys_print_get_default_media_type()
{
    std::uint16_t type = 0;
    printvar_get_default_media_type(&type);
    return media_type_t{type};
}

void ui_sys_print_set_default_media_type(media_type_t type)
{
    std::uint16_t value = type;
    printvar_set_default_media_type(&value);
}

void ui_tray_paper_sts_change_notify(tray_paper_change change)
{
    if (!plat_net_supported() && !plat_wifi_supported())
        return;  // such models don't ask about new paper
    if (!ui_sys_get_paper_inform()) {
        // Forgets a change noted earlier, so the panel doesn't ask about it once the setting is
        // switched off.
        ui_print.tray = tray_paper_unchanged;
        LOG_LINE(panel_log_id, LOG_NOTICE, "%s:ignore tray paper sts change\n", __func__);
        return;
    }
    // Stored before the event is raised, so that the panel finds the change when it looks at its
    // status again. Reading it doesn't clear it; a later notice does.
    ui_print.tray = change;
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s:tray_paper_change_sts:%d\n", __func__, change);
    if (change != tray_paper_unchanged)
        ui_status_event_set(ui_status_reevaluate);
}

tray_paper_change ui_tray_paper_sts_get()
{
    return ui_print.tray;
}

void ui_sys_print_init()
{
    ui_sys_status_register_module("print", "idle", take_answer);
    ui_print.status_observer = {.update = take_status, .subject_observer_oid_key = PRINT_EVENT_ID};
    ui_print.prompt_observer = {.update = take_prompt,
                                .subject_observer_oid_key = PRINTMGR_MEDIA_PROMPT_ID};
    pec_attachobserver_printstatus(&ui_print.status_observer);
    print_mgr_media_prompt_attach(&ui_print.prompt_observer);
    // Handles the word that holds already, so the panel needn't wait for the next change. The
    // module is registered by then, as the post names it.
    handle_prn_evt(pec_get_current_printstatus(), get_document());
}
