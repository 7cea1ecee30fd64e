/*
 * Takes one granted job at a time from its first message to the return of its grant, links its
 * bands into pages, and hands their sheets to the print manager. A single thread handles each
 * message and then calls advance(), which decides from the state of `job` and the page queue
 * whether to hand out, drop or finish. Observers run on other threads, so they only leave a flag,
 * which the event thread turns into a message that makes advance() run again.
 */
#include "common/print/manager/job_mgr.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/pages/job/copier_state.h"
#include "common/pages/job/print_job_info.h"
#include "common/pages/settings/page_counters.h"
#include "common/pages/settings/printvar.h"
#include "common/pages/status/print_status.h"
#include "common/print/manager/page_queue.h"
#include "common/print/manager/print_memory.h"
#include "common/print/manager/sheet_messages.h"
#include "common/print/print_log.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/router/message_queue.h"

namespace {

constexpr std::uint32_t queue_length = 64;

constexpr std::uint32_t observer_key = 0x4A4D4752;  // "JMGR"
constexpr std::uint32_t event_look_again = 1;

// The job that has the printer, from its grant until that is returned.
struct current_job {
    // While this is null there is no job, and incoming messages are discarded.
    job_resources *grant = nullptr;
    JOB_DATA *data = nullptr;  // from MSG_JOBSTART on
    print_job_event outcome = print_job_event::completed;
    bool input_is_over = false;
    // Bands and pages that still arrive are freed instead of queued.
    bool is_stopped = false;  // no more of it is printed
    bool was_whole = false;   // when it was stopped
    bool is_paused = false;

    PAGE_DATA *open_page = nullptr;
    plane_node **next_band = nullptr;  // where the open page's next band is linked
    std::uint16_t page_count = 0;
    bool backs_follow = false;
    std::uint32_t sheets_out = 0;  // with the print manager
};

struct page_end_subject : Subject_t {
    const JOB_DATA *job = nullptr;
};

struct {
    tx_thread thread;
    tx_thread event_thread;
    message_queue<queue_length> mailbox;
    tx_event_flags events;
    Observer_t job_observer;
    Observer_t status_observer;
    // Stays set after the job's end. It is compared with the id of the present job, so an old
    // value doesn't stop a job with another id.
    std::uint32_t cancelling_job_id = 0;  // written by job_observer
    page_end_subject page_end;
    job_page_queue pages;
} mgr;

current_job job;

void tell_print_mgr(const MESSAGE &message)
{
    router_send_msg(PRINTMGRID, &message);
}

PrintJobInfo_t *port_info()
{
    // Null between the grant and MSG_JOBSTART, when a cancel is already possible.
    return job.data ? job.data->info : nullptr;
}

// --- pages come in

void start_job(JOB_DATA *data)
{
    DBG_ASSERT(IS_JOB_DATA(data) && !job.data);
    job.data = data;
    LOG_LINE(print_log_id, LOG_INFO, "[JMGR]job %d starts: %s\n", job.grant->JobResources->job_id,
             doc_type_name(data->DocType));
    printvar_set_doc_type(data->DocType);
    // A job that was cancelled before its start still gets its data, which finish_job() frees, but
    // the print manager isn't told to begin.
    if (!job.is_stopped)
        tell_print_mgr({.msgType = MSG_JOBSTART});
}

void start_page(PAGE_DATA *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page) && job.data && !job.open_page);
    job.open_page = page;
    // The first band is linked into the page itself, each further one into the band before it, so
    // no list has to be walked.
    job.next_band = &page->planes;
}

void add_band(plane_node *band)
{
    DBG_ASSERT(IS_PLANED(band->Data) && job.open_page);
    if (job.is_stopped || band->plane.sysPlaneColor != COLOR_BLACK) {
        plane_node_free(band);
        return;
    }
    band->next = nullptr;
    *job.next_band = band;
    job.next_band = &band->next;
}

void end_page()
{
    // No page is open any more, whichever way this function ends.
    PAGE_DATA *page = std::exchange(job.open_page, nullptr);
    DBG_ASSERT(page);
    if (job.is_stopped) {
        page_data_free(page);
        return;
    }
    // Collated, the pages share a run that stays open: 3 pages in 2 copies come out as 1 2 3 1 2
    // 3. Otherwise each page is a run of its own, which gives 1 1 2 2 3 3.
    if (job.data->collate)
        page->copies = job.data->copies;
    printvar_complete_page(*page);
    page->page_number = ++job.page_count;
    page->queued = {.prompt_before = job.backs_follow};
    job.backs_follow = false;
    mgr.pages.append(page);
    if (!job.data->collate)
        mgr.pages.end_run();
}

// No generator uses the open page any more.
void end_input()
{
    job.input_is_over = true;
    // After a cancel or an abort a page may still be open without its MSG_JOBPAGEEND. It was never
    // queued, so it is freed here.
    page_data_free(std::exchange(job.open_page, nullptr));
    mgr.pages.end_run();
}

void abort_input()
{
    // A job that was stopped before keeps the outcome of that stop. Otherwise the pages already
    // queued are still printed, and only then is the job reported as aborted.
    if (!job.is_stopped)
        job.outcome = print_job_event::aborted;
    end_input();
}

// Pages that were kept for collating are printed in full now, so that their memory comes back.
void relieve_memory()
{
    // If anything else is queued, its sheets will go out and give memory back without this.
    if (!mgr.pages.holds_only_an_open_run())
        return;
    LOG_LINE(print_log_id, LOG_WARNING, "[JMGR]memory is short: collating up to page %d\n",
             job.page_count);
    // With 10 pages in 2 copies and memory short after page 4, pages 1 to 4 come out twice, and
    // then 5 to 10 twice.
    mgr.pages.end_run();
}

// --- sheets go out

void hand_out_sheets()
{
    // The rest waits in the queue. Each MSG_PAGEDONE makes a place free, and advance() calls this
    // again.
    while (job.sheets_out < print_mgr_most_sheets) {
        PAGE_DATA *page = mgr.pages.take_sheet();
        if (!page)
            return;
        ++job.sheets_out;
        // Copies are the same page again, so the flag is cleared as it is read and only the first
        // copy prompts.
        tell_print_mgr({.msgType = MSG_PAGESTART,
                        .param1 = std::exchange(page->queued.prompt_before, false),
                        .param3 = page});
    }
}

void stop_printing(print_job_event outcome)
{
    // The first stop decides the outcome; later ones change nothing.
    if (std::exchange(job.is_stopped, true))
        return;
    // Has to be worked out before the outcome is overwritten in the next line.
    job.was_whole = job.input_is_over && job.outcome == print_job_event::completed;
    job.outcome = outcome;
    tell_print_mgr({.msgType = MSG_CANCELJOB});
}

// Stops the modules before this one too.
void stop_job(print_job_event outcome)
{
    if (job.is_stopped)
        return;
    // Comes before the system's cancel, whose echo then finds the job stopped and can't replace
    // this outcome.
    stop_printing(outcome);
    sjm_cancel_job(e_Printer, JOBMGRID);
}

void report_sheet(PAGE_DATA *page)
{
    print_job_info_report(port_info(), print_job_event::sheet_completed);
    // The job shows the page only while the observers are called. The queue is told last, so that
    // it still holds the page while they read it.
    job.data->page = page;
    mgr.page_end.job = job.data;
    subject_notify(&mgr.page_end);
    job.data->page = nullptr;
    mgr.pages.sheet_delivered(page);
}

void take_sheet_back(PAGE_DATA *page, sheet_outcome outcome)
{
    // Whatever the outcome, the print manager has given the sheet back, and its place is free.
    --job.sheets_out;
    // Counts the paper that was printed on, so a sheet that was cut off counts although it wasn't
    // delivered.
    if (outcome == sheet_delivered || outcome == sheet_cut_off) {
        page_counters_add(page->media_size);
        if (page->DocType == e_COPYPAGE)
            copyapp_count_copy_page(page->media_size);
    }
    if (outcome == sheet_delivered) {
        report_sheet(page);
    } else if (sheet_has_bad_data(outcome)) {
        LOG_LINE(print_log_id, LOG_ERR, "[JMGR]job aborted: page %d can't be decoded\n",
                 page->page_number);
        print_job_info_set_end_reason(port_info(), print_end_format_error);
        stop_job(print_job_event::aborted);
    }
}

// --- the job as a whole

void follow_printer_status()
{
    bool is_paused = print_status_is_stopped(pec_get_current_printstatus());
    // Reports changes only. One that comes before MSG_JOBSTART isn't noted, so the first call
    // after it reports that.
    if (!job.data || is_paused == job.is_paused)
        return;
    job.is_paused = is_paused;
    print_job_info_report(port_info(),
                          is_paused ? print_job_event::paused : print_job_event::resumed);
}

// The last sheets may have been on their way when the job was stopped.
void drop_pages()
{
    // If the cancel came while the last sheet was on its way and that was delivered, nothing is
    // missing, and the job counts as completed.
    if (job.was_whole && mgr.pages.is_empty())
        job.outcome = print_job_event::completed;
    mgr.pages.clear();
}

void finish_job()
{
    tell_print_mgr({.msgType = MSG_JOBEND});
    print_job_info_report(port_info(), job.outcome);
    job_data_free(job.data);
    // The grant is kept aside because `job` is emptied first. It is returned last, as the next job
    // may be granted from then on.
    job_resources *grant = job.grant;
    job = {};
    sjm_return_grant(grant);
}

// Does whatever the last message has made possible.
void advance()
{
    // A cancel reaches this module last, but the source may be waiting for the memory that the
    // pages hold. So they are dropped as soon as the cancel has begun.
    if (job.grant->JobResources->job_id == mgr.cancelling_job_id)
        stop_printing(print_job_info_outcome_of_cancel());
    // Cancelled at the port: the other modules don't know yet, so this goes through stop_job().
    if (port_info() && port_info()->cancel_requested)
        stop_job(print_job_event::canceled);

    if (!job.is_stopped)
        hand_out_sheets();
    else if (job.sheets_out == 0)
        drop_pages();

    // An empty queue isn't enough, since more pages may follow, and a stopped job has to take in
    // the rest of its input too.
    if (job.input_is_over && mgr.pages.is_empty())
        finish_job();
    else if (!job.is_stopped)
        follow_printer_status();
}

void handle(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_JOBSTART:
        return start_job(static_cast<JOB_DATA *>(message.param3));
    case MSG_JOBSHEETSTART:
        return mem_free(message.param3);  // a sheet has one side here
    case MSG_JOBPAGESTART:
        return start_page(static_cast<PAGE_DATA *>(message.param3));
    case MSG_JOBPLANEDATA:
        return add_band(static_cast<plane_node *>(message.param3));
    case MSG_JOBPAGEEND:
        return end_page();
    case MSG_CONTPRINT:
        // Before the first page there are no fronts to turn over, so no prompt is due. The run is
        // closed so that all copies of the fronts come out before the backs.
        job.backs_follow = job.page_count > 0;
        return mgr.pages.end_run();
    case MSG_JOBEND:
        return end_input();
    case MSG_JOBABORT:
        return abort_input();
    case MSG_OUT_OF_MEMORY:
        return relieve_memory();
    case MSG_PAGEDONE:
        return take_sheet_back(static_cast<PAGE_DATA *>(message.param3),
                               sheet_outcome{message.param2});
    case MSG_CANCELJOB:
        // Returning the grant answers it.
        if (message.param1 == SYS_START) {
            // The modules before this one have already been stopped, so no MSG_JOBEND needs to be
            // awaited.
            stop_printing(print_job_info_outcome_of_cancel());
            end_input();
        }
        return;
    }
}

void job_mgr_thread(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        MESSAGE message = mgr.mailbox.receive();
        if (message.msgType == MSG_RESOURCES) {
            job.grant = static_cast<job_resources *>(message.param3);
        } else if (job.grant) {
            handle(message);
            // Runs after each message, even one for which handle() has no case, such as
            // MSG_PRINT_STATUS_EVENT.
            advance();
        } else {
            job_message_discard(message);
        }
    }
}

// --- events of other modules. Their threads must not wait for room in the mailbox, so they set a
// flag, and the event thread sends the message.

void look_again(Observer_t *, Subject_t *)
{
    // Several events may merge into one flag. Nothing is lost, since advance() looks at the state
    // and not at the event.
    tx_event_flags_set(mgr.events, event_look_again, TX_OR);
}

void job_status_changed(Observer_t *observer, Subject_t *subject)
{
    if (sjm_get_job_status_state(subject) != sjm_job_cancelling)
        return;
    std::uint32_t id = sjm_get_job_status_job_id(subject);
    if (job.grant && job.grant->JobResources->job_id == id) {
        // Stored before the flag is set, so that advance() finds it when it is woken.
        mgr.cancelling_job_id = id;
        look_again(observer, subject);
    }
}

void event_thread(std::uintptr_t)
{
    for (;;) {
        std::uint32_t events;
        tx_event_flags_get(mgr.events, event_look_again, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
        MESSAGE message{.msgType = MSG_PRINT_STATUS_EVENT};
        router_send_msg(JOBMGRID, &message);
    }
}

Subject_t *page_end_subject_ready()
{
    // Observers may attach before job_mgr_init() has run, so whoever comes first initialises the
    // subject.
    return subject_init_once(&mgr.page_end, JOBMGR_PAGE_END_ID);
}

}  // namespace

void job_mgr_attach_page_end_observer(Observer_t *observer)
{
    subject_attach(page_end_subject_ready(), observer);
}

const JOB_DATA *job_mgr_page_end_get_job(const Subject_t *subject)
{
    // The key shows that the subject is this module's, which the cast below relies on.
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, JOBMGR_PAGE_END_ID);
    return static_cast<const page_end_subject *>(subject)->job;
}

bool job_mgr_holds_pages()
{
    return !mgr.pages.is_empty();
}

void job_mgr_init()
{
    print_memory_init();
    page_end_subject_ready();
    // The mailbox and the flags must exist before the observers are attached, since these may be
    // called from then on.
    mgr.mailbox.create("Job Mgr Queue");
    tx_event_flags_create(mgr.events, "JobMgrEventFlags");
    router_register_queue(JOBMGRID, &mgr.mailbox.queue);
    rm_register_resource(e_Printer, JOBMGRID);

    mgr.job_observer = {.update = job_status_changed, .subject_observer_oid_key = observer_key};
    sjm_attach_observer(&mgr.job_observer);
    mgr.status_observer = {.update = look_again, .subject_observer_oid_key = observer_key};
    pec_attachobserver_printstatus(&mgr.status_observer);

    threads_start(mgr.thread, "tJobMgr", job_mgr_thread);
    threads_start(mgr.event_thread, "tJobMgrEvent", event_thread);
}
