/*
 * Feeds the engine from one thread: handle() records what a message says, and advance() then does
 * whatever has become possible. A sheet comes from the job manager, waits in the list, is offered
 * to the engine, handed over when the engine accepts, and goes back to the job manager with its
 * outcome. After a failure nothing new is offered until the engine has returned all it had; then
 * the unprinted sheets are given again from the list. The prompt's callbacks change no state here
 * but send messages or cancel the job.
 */
#include "common/print/manager/print_mgr.h"

#include <algorithm>
#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/status/panel_notices.h"
#include "common/print/manager/sheet_messages.h"
#include "common/print/print_log.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr std::uint32_t queue_length = 50;

struct sheet {
    PAGE_DATA *page;
    bool needs_prompt;
};

// The list holds first the `unprinted` sheets, then the `sheets` that the engine has, then those
// not given yet. Outside a stall `unprinted` is 0.
struct engine_state {
    // The most sheets that the engine may have at once. A message replaces the number, and handing
    // a sheet over doesn't lower it.
    std::uint32_t credits = 0;
    std::uint32_t sheets = 0;  // that it has to return
    bool is_asked = false;     // MSG_PAGEPRESTART is open
    bool is_stalled = false;
    std::uint32_t unprinted = 0;  // sheets that it has returned in this stall
    print_status status = status_starting;

    // An open question counts, since the answer may still hand a page over.
    bool has_pages() const { return sheets > 0 || is_asked; }
};

// `dropping` lasts until the job manager ends the job or starts another, so sheets that arrive
// late are returned as well.
enum class job_state : std::uint8_t { none, printing, dropping };

struct {
    tx_thread thread;
    message_queue<queue_length> mailbox;

    // In the order of printing. Those that the engine has come first.
    sheet sheets[print_mgr_most_sheets];
    std::uint32_t sheet_count = 0;
    engine_state engine;
    job_state job = job_state::none;

    bool is_prompting = false;
    print_media_info prompt_media;
    Subject_t prompt_subject;
} pm;

void tell(MODULE_ID module, const MESSAGE &message)
{
    router_send_msg(module, &message);
}

Subject_t *prompt_subject()
{
    // Set up at first use, so an observer may attach before print_mgr_init().
    return subject_init_once(&pm.prompt_subject, PRINTMGR_MEDIA_PROMPT_ID);
}

// --- the list of sheets

void add_sheet(sheet added)
{
    DBG_ASSERT(IS_PAGE_DATA(added.page) && pm.sheet_count < print_mgr_most_sheets);
    pm.sheets[pm.sheet_count++] = added;
}

void return_first_sheet(sheet_outcome outcome)
{
    PAGE_DATA *page = pm.sheets[0].page;
    std::shift_left(pm.sheets, pm.sheets + pm.sheet_count, 1);
    --pm.sheet_count;
    // From here on the page belongs to the job manager, which may free it. So it leaves the list
    // first.
    tell(JOBMGRID, {.msgType = MSG_PAGEDONE, .param2 = outcome, .param3 = page});
}

// The first that the engine hasn't been given, or null.
sheet *next_sheet()
{
    // With 1 sheet unprinted, 2 in the engine and 4 in the list, this is the sheet at index 3.
    std::uint32_t given = pm.engine.sheets + pm.engine.unprinted;
    return given < pm.sheet_count ? &pm.sheets[given] : nullptr;
}

// --- the prompt

void begin_prompt(const PAGE_DATA &page)
{
    // ask_engine() comes here after each message while the prompt is open, but the observers are
    // told once.
    if (std::exchange(pm.is_prompting, true))
        return;
    pm.prompt_media = {.status = status_manual_duplex,
                       .media_size = page.media_size,
                       .tray = page.tray,
                       .media_type = page.media_type};
    subject_notify(prompt_subject());
}

void answer_prompt()
{
    // The prompt opened with no sheet in the engine and no stall, so the sheet that waits is the
    // first. drop_sheets() closes the prompt before it empties the list, so a late answer finds
    // nothing to do.
    if (std::exchange(pm.is_prompting, false))
        pm.sheets[0].needs_prompt = false;
}

// These two may run in the print manager's own thread, so they can't wait for its mailbox.
void continue_at_prompt(void *, std::uint32_t, std::uint32_t)
{
    MESSAGE message{.msgType = MSG_USER_INPUT};
    router_send_msg_nowait(PRINTMGRID, &message);
}

void cancel_at_prompt(void *)
{
    sjm_cancel_job(e_Printer, PRINTMGRID);
}

void take_tray_state(bool has_paper)
{
    if (has_paper == print_tray_has_paper())
        return;
    print_tray_set_has_paper(has_paper);
    ui_tray_paper_sts_change_notify(has_paper ? tray_paper_put_in : tray_paper_taken_out);
    if (has_paper)
        answer_prompt();
}

// --- the engine

void ask_engine()
{
    const sheet *next = next_sheet();
    // One question is open at a time, as the answer doesn't name its page.
    if (!next || pm.engine.is_asked || pm.engine.sheets >= pm.engine.credits)
        return;
    if (!next->needs_prompt) {
        pm.engine.is_asked = true;
        tell(ENGINEID, {.msgType = MSG_PAGEPRESTART, .param3 = next->page});
    } else if (pm.engine.sheets == 0) {
        begin_prompt(*next->page);
    }
}

void take_answer(std::uint32_t answer)
{
    pm.engine.is_asked = false;
    if (answer == engine_refuses) {
        // The page wasn't counted as given, so it is still the next sheet and is offered again
        // after the stall.
        pm.engine.is_stalled = true;
        return;
    }
    // Also when the engine has stalled since it accepted: it then returns the page at once.
    PAGE_DATA *page = next_sheet()->page;
    ++pm.engine.sheets;
    tell(ENGINEID, {.msgType = MSG_PAGESTART, .param3 = page});
}

void take_sheet_back(const PAGE_DATA *page, sheet_outcome outcome)
{
    engine_state &engine = pm.engine;
    // The engine returns sheets in the order in which it got them, so the next one lies right
    // behind the unprinted.
    DBG_ASSERT(engine.sheets > 0 && pm.sheets[engine.unprinted].page == page);
    --engine.sheets;
    if (outcome != sheet_delivered)
        engine.is_stalled = true;
    // Bad data behind a spoilt sheet counts only when its turn comes again.
    if (outcome == sheet_not_printed || engine.unprinted > 0) {
        // The sheet stays in the list. If the engine returns a and b unprinted, the count is 2,
        // and end_stall() sets it to 0, so that a is the next sheet again.
        ++engine.unprinted;
        return;
    }
    if (sheet_has_bad_data(outcome))
        pm.job = job_state::dropping;
    return_first_sheet(outcome);
}

void end_stall()
{
    LOG_LINE(print_log_id, LOG_INFO, "[PMGR]stall ends, %d sheets weren't printed\n",
             pm.engine.unprinted);
    pm.engine.is_stalled = false;
    pm.engine.unprinted = 0;
    tell(ENGINEID, {.msgType = MSG_ERRCLEAR});
}

void drop_sheets()
{
    pm.is_prompting = false;
    // Runs after each message while the job is dropped. If the engine has pages, it is told to
    // cancel them, once, with the stall as the mark that this is done. When the last has come
    // back, advance() ends the stall and the list is emptied here.
    if (!pm.engine.has_pages()) {
        while (pm.sheet_count > 0)
            return_first_sheet(sheet_not_printed);
    } else if (!std::exchange(pm.engine.is_stalled, true)) {
        tell(ENGINEID, {.msgType = MSG_CANCELPAGE});
    }
}

// --- the thread

print_status filtered_status()
{
    // The order is that of importance: a stopped engine hides the prompt, and the prompt hides the
    // job's state. Cooling down shows through while printing but not while cancelling.
    if (print_status_is_stopped(pm.engine.status))
        return pm.engine.status;
    if (pm.is_prompting)
        return status_manual_duplex;
    if (pm.job == job_state::dropping)
        return status_cancelling;
    if (pm.job == job_state::printing && pm.engine.status != status_cooling_down)
        return status_printing;
    return pm.engine.status;
}

// Does whatever the last message has made possible.
void advance()
{
    // Comes first, so that the same message that brings back the last sheet also lets the next be
    // offered, or the list be emptied.
    if (pm.engine.is_stalled && !pm.engine.has_pages())
        end_stall();
    if (pm.job == job_state::dropping)
        drop_sheets();
    else if (!pm.engine.is_stalled)
        ask_engine();
    pec_set_printstatus(filtered_status());
}

void handle(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_JOBSTART:
        pm.job = job_state::printing;
        break;
    case MSG_PAGESTART:
        add_sheet({static_cast<PAGE_DATA *>(message.param3), message.param1 != 0});
        break;
    case MSG_CANCELJOB:
        pm.job = job_state::dropping;
        break;
    case MSG_JOBEND:
        pm.job = job_state::none;
        break;
    case MSG_CREDITUPDATE:
        pm.engine.credits = message.param1;
        break;
    case MSG_STATUSUPDATE:
        pm.engine.status = print_status{message.param1};
        break;
    case MSG_PAGEPRESTART_RSP:
        take_answer(message.param2);
        break;
    case MSG_PAGEDELIVERYDONE:
        take_sheet_back(static_cast<PAGE_DATA *>(message.param3), sheet_outcome{message.param2});
        break;
    case MSG_TRAYCONFIG:
        take_tray_state(message.param1 != 0);
        break;
    // New paper counts as an answer, like the button on the panel.
    case MSG_PAPER_ADDED:
    case MSG_USER_INPUT:
        answer_prompt();
        break;
    }
}

void print_mgr_thread(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = pm.mailbox.receive();
        handle(message);
        advance();
    }
}

}  // namespace

void print_mgr_media_prompt_attach(Observer_t *observer)
{
    subject_attach(prompt_subject(), observer);
}

void print_mgr_get_media_info(print_media_info *info)
{
    *info = pm.prompt_media;
}

prompt_continue_fn print_mgr_get_prompt_continue()
{
    return continue_at_prompt;
}

prompt_cancel_fn print_mgr_get_prompt_cancel()
{
    return cancel_at_prompt;
}

void print_mgr_init()
{
    pec_set_prompt_callbacks(continue_at_prompt, cancel_at_prompt);
    tx_status result = pm.mailbox.create("PrintMgrQueue");
    DBG_ASSERT(result == TX_SUCCESS);
    // The mailbox must exist before the router can deliver to it and before the thread reads from
    // it.
    router_register_queue(PRINTMGRID, &pm.mailbox.queue);
    result = threads_start(pm.thread, "PrintMgr", print_mgr_thread);
    DBG_ASSERT(result == TX_SUCCESS);
}
