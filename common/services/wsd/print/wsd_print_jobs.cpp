/*
 * Takes print jobs from clients and follows them to their end. CreatePrintJob makes a job that
 * waits for its document. SendDocument claims it and starts a second job at the network job
 * manager, which pulls the data out of the request through read_document() while the request waits
 * in wait_for_end(). The two jobs know each other by number: print_work holds the manager's, and
 * on_status() gets ours. Whether a job ends there, by a time-out, a refused document or CancelJob,
 * it goes through wsd_end_job() and report_end().
 */
#include "common/services/wsd/print/wsd_print_jobs.h"

#include <algorithm>

#include "common/base/text/str.h"
#include "common/network/timers/net_timer.h"
#include "common/network/web_services/attachment.h"
#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/smjob_pif.h"
#include "common/services/jobs/values/smjob_values.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/print/wsd_print_events.h"
#include "common/services/wsd/print/wsd_print_ticket.h"
#include "common/services/wsd/wsd_config.h"
#include "common/services/wsd/wsd_jobs.h"
#include "common/services/wsd/wsd_log.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

// In these faults `sender` blames the request and `receiver` the printer, which tells a client
// whether trying again unchanged makes sense.
constexpr soap_fault invalid_args{soap_fault::sender, "wprt:InvalidArgs",
                                  "At least one input argument is invalid "};
constexpr soap_fault not_found{soap_fault::sender, "wprt:ClientErrorJobIdNotFound",
                               "Specified JobId not found"};
constexpr soap_fault several_documents{
    soap_fault::sender, "wprt:ClientErrorMultipleDocumentsNotSupported",
    "Print Service does not support jobs with multiple documents."};
constexpr soap_fault bad_compression{soap_fault::sender, "wprt:ClientErrorCompressionNotSupported",
                                     "%s parameter value not supported"};
constexpr soap_fault bad_format{soap_fault::sender, "wprt:ClientErrorFormatNotSupported",
                                "%s parameter value not supported"};
// Used both when the printing can't be started and when the document didn't arrive whole.
constexpr soap_fault no_session{soap_fault::receiver, "wprt:ServerErrorTemporaryError",
                                "The service had an unexpected error"};
constexpr soap_fault no_add_document{soap_fault::receiver,
                                     "wprt:ServerErrorAddDocumentNotSupported",
                                     "Print Service does not support the AddDocument operation"};
constexpr soap_fault too_busy{
    soap_fault::receiver, "wprt:ServerErrorNotAcceptingJobs",
    "The service is temporarily blocked and can't accept new print job requests."};

// A job may wait 60 seconds for its document. If there is no room for a new job, those that have
// waited 10 seconds must go.
constexpr std::uint32_t document_timeout_ticks = 60 * TX_TICKS_PER_SECOND;
// While there are too many jobs.
constexpr std::uint32_t short_document_timeout_ticks = 10 * TX_TICKS_PER_SECOND;
// The pause between two looks at the connection and the job while a document is being read.
constexpr std::uint32_t client_check_ticks = 10;

// What this service keeps with a job.
struct print_work {
    // Set when the object is made, so assigning a fresh print_work, as release_claim() does, also
    // restarts the waiting time.
    std::uint32_t waits_since = tx_time_get();  // for its document
    bool is_claimed = false;                    // by a request that should bring the document
    // Stays 0 until print_document() has created the manager's job. CancelJob uses that to choose
    // between ending the job itself and cancelling the printing.
    std::uint32_t smjob_id = 0;                 // the network job manager's
};

print_work &work_of(wsd_job &job)
{
    // The cast isn't checked. It holds for jobs from wsd_print_create_job(), which gives each of
    // them a print_work, so don't use it on jobs of another protocol.
    return *static_cast<print_work *>(job.details.get());
}

void report_end(const std::optional<wsd_job> &job)
{
    // Without a job there is no event, so the result of wsd_end_job() can be passed on as it is.
    if (job)
        wsd_print_send_job_end(*job);
}

// --- jobs that get no document

net_timer_handle_t document_timer = NET_TIMER_INVALID_HANDLE;

bool waits_for_document(wsd_job &job)
{
    // A claimed job is exempt from the time-out, however long its document takes to arrive and
    // print.
    return job.active && !work_of(job).is_claimed;
}

// Aborts those that have waited for that long. Returns the ticks until the next one has, or
// TX_WAIT_FOREVER.
std::uint32_t end_jobs_without_document(std::uint32_t timeout_ticks)
{
    std::uint32_t next = TX_WAIT_FOREVER;
    for (wsd_job &job : wsd_list_jobs(wsd_protocol::print)) {
        if (!waits_for_document(job))
            continue;
        // Unsigned subtraction gives the right time even when the tick counter has wrapped in
        // between.
        std::uint32_t waited = tx_time_get() - work_of(job).waits_since;
        if (waited < timeout_ticks)
            next = std::min(next, timeout_ticks - waited);
        else
            report_end(wsd_end_job(job.id, wsd_state::aborted, wsd_reason::document_timeout_error));
    }
    return next;
}

// Also called for each job that begins to wait, to set the timer.
void wsd_print_job_timer_callback(void *)
{
    // Looks at all waiting jobs again instead of taking the new job's full time, or a new job
    // would put off the time-out of an older one. When none waits, the timer isn't set again; the
    // next job does that.
    std::uint32_t next = end_jobs_without_document(document_timeout_ticks);
    if (next != TX_WAIT_FOREVER)
        net_timer_restart_ms(document_timer, next * TX_MSEC_PER_TICK, wsd_print_job_timer_callback,
                             nullptr);
}

// --- what becomes of a job

struct ending {
    wsd_state state;
    wsd_reason reason;
};

// Expects a finished status. Whatever is neither cancelled nor completed counts as aborted.
ending read_ending(const smjob_job_status &status)
{
    auto has = [&](smjob_reason_t reason) {
        return std::ranges::count(status.reasons, reason) > 0;
    };
    // The manager doesn't tell who cancelled. on_status() replaces this reason if it was the user.
    if (status.state == SMJOB_STATE_CANCELED)
        return {wsd_state::canceled, wsd_reason::job_canceled_at_device};
    if (status.state == SMJOB_STATE_COMPLETED)
        return {wsd_state::completed, has(SMJOB_STATE_REASON_JOB_COMPLETED_WITH_ERRORS)
                                          ? wsd_reason::job_completed_with_errors
                                          : wsd_reason::job_completed_successfully};
    // The most exact reason is tried first; a format error is what remains if the manager names
    // neither an unsupported format nor a failed transfer.
    if (has(SMJOB_STATE_REASON_UNSUPPORTED_DOC_FORMAT))
        return {wsd_state::aborted, wsd_reason::unsupported_document_format};
    return {wsd_state::aborted, has(SMJOB_STATE_REASON_DOC_TRANSFER_ERROR)
                                    ? wsd_reason::document_transfer_error
                                    : wsd_reason::document_format_error};
}

void take_progress(wsd_job &job, const smjob_job_status &status)
{
    job.koctets_processed = status.koctets_processed;
    job.sheets_completed = status.sheets_completed;
    // After CancelJob the counters still move, but state and reason must stay: a late "processing"
    // would hide the cancelling, and on_status() needs the reason to tell who cancelled.
    if (job.state == wsd_state::terminating)
        return;
    if (status.state == SMJOB_STATE_PROCESSING) {
        job.state = wsd_state::processing;
        job.reason = wsd_reason::job_printing;
        // The document counts from the moment its printing begins.
        job.num_documents = 1;
    } else if (status.state == SMJOB_STATE_PROCESSING_STOPPED) {
        job.state = wsd_state::processing_stopped;
        job.reason = wsd_reason::printer_stopped;
    }
}

// Runs under the network job manager's lock.
void on_status(std::uint32_t smjob_id, std::uint32_t, void *user)
{
    // The pointer carries the job's number, not an address, so a job that has gone in the meantime
    // is simply not found.
    auto id = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(user));
    smjob_job_status status;
    if (smjob_get_status(smjob_id, &status) != SMJOB_OK)
        return;
    std::optional<wsd_job> job =
        wsd_change_job(id, [&](wsd_job &job) { take_progress(job, status); });
    // Once the job has ended, further reports are ignored, so its end isn't announced again.
    if (!job || !job->active)
        return;
    // While the work goes on, subscribers get the progress. The rest of the function runs for a
    // finished job and ends ours.
    if (!smjob_is_finished(status.state))
        return wsd_print_send_job_status(id);
    auto [state, reason] = read_ending(status);
    // CancelJob has left its reason in the job. Without this, a job cancelled by a client would be
    // reported as cancelled at the device.
    if (state == wsd_state::canceled && job->reason == wsd_reason::job_canceled_by_user)
        reason = wsd_reason::job_canceled_by_user;
    report_end(wsd_end_job(id, state, reason));
}

// --- the document

// The parsers take the document straight from the request.
struct document_stream {
    // Refers to the request's attachment, so it must not be used after the request has been
    // answered.
    attached_document &document;
    bool has_ended = false;
    bool is_whole = false;
};

int read_document(void *buffer, std::uint32_t length, std::uint32_t *timeout_ms, void *user)
{
    // A result of 0 is the end of the document. A negative one is a time-out if no time is left,
    // and a lost connection if some is. Just the first and the last end the stream; after a
    // time-out both flags are false and reading can go on.
    auto &stream = *static_cast<document_stream *>(user);
    int got = stream.document.read(buffer, length, timeout_ms);
    bool has_timed_out = got < 0 && *timeout_ms == 0;  // the parser may read on
    bool is_lost = got < 0 && !has_timed_out;
    stream.is_whole = got == 0;
    stream.has_ended = stream.is_whole || is_lost;
    return got;
}

// Returns 0 if there is no default ticket or no job can be created. The returned job has no
// document yet; print_document() adds it.
std::uint32_t create_smjob(const wsd_job &job)
{
    smjob_job_ticket ticket;
    if (smjob_get_default_ticket(SMJOB_TYPE_PRINT, &ticket) != SMJOB_OK)
        return 0;
    ticket.processing = {};  // the document says it all
    smjob_set_text(ticket.job_name, job.name);
    smjob_set_text(ticket.originating_user_name, job.user_name);
    // The changes for which on_status() is to be called: those that it passes on as state, reason
    // or progress.
    constexpr std::uint32_t events = SMJOB_EVENT_STATE | SMJOB_EVENT_STATE_REASONS |
                                     SMJOB_EVENT_KOCTETS_PROCESSED | SMJOB_EVENT_SHEETS_COMPLETED;
    // The number travels in the pointer argument, and on_status() turns it back.
    return smjob_create(&ticket, on_status, events,
                        reinterpret_cast<void *>(std::uintptr_t{job.id}));
}

// Returns when the document has been read to its end, or never will be.
void wait_for_end(http_request_t http, std::uint32_t smjob_id, const document_stream &stream)
{
    smjob_job_status status;
    // There are three ways out: the stream has ended, the manager doesn't know the job any more,
    // or the job is finished before its document was read to the end, as after a cancellation.
    while (!stream.has_ended && smjob_get_status(smjob_id, &status) == SMJOB_OK &&
           !smjob_is_finished(status.state)) {
        tx_thread_sleep(client_check_ticks);
        // A client that has gone away won't send the rest. Cancelling doesn't leave the loop; that
        // happens when the job is finished or the stream has ended.
        if (http_resource_is_broken(http))
            smjob_cancel(smjob_id);
    }
    // The stream ends with the request, so nobody may read from it any more.
    if (stream.has_ended)
        smjob_pif_wait_for_receive();
    else
        smjob_detach(smjob_id);
}

soap_result print_document(service_call &call, const wsd_job &job)
{
    wifi_uap_print_job guest{call.http};  // has Wi-Fi scans stay on a guest's channel
    sjm_host_to_tell host;                // has a shutdown wait for this request
    // The parser gets the address of this local variable. print_document() must therefore not
    // return before wait_for_end() has made sure that nobody reads from it.
    document_stream stream{*call.document};
    std::uint32_t smjob_id = create_smjob(job);
    smjob_doc_ticket document;
    bool has_ticket =
        smjob_id != 0 && smjob_get_default_doc_ticket(smjob_id, &document) == SMJOB_OK;
    // The parser calls read_document() with `stream` as its user argument whenever it wants more
    // data.
    document.recv_func = read_document;
    document.recv_user = &stream;
    // From here on CancelJob cancels the printing, too.
    std::optional<wsd_job> now =
        wsd_change_job(job.id, [&](wsd_job &job) { work_of(job).smjob_id = smjob_id; });
    // A client may have cancelled the job before the manager's number was stored. Then it isn't
    // active any more, and the document isn't handed over.
    bool is_wanted = now && now->active;
    constexpr bool is_last = true;
    // The order of the tests matters: the document is added only if there is a ticket for it and
    // the job is still wanted.
    if (!has_ticket || !is_wanted || smjob_add_document(smjob_id, &document, is_last) == 0) {
        smjob_cancel(smjob_id);
        report_end(wsd_end_job(job.id, wsd_state::aborted, wsd_reason::none));
        return {&no_session};
    }
    wait_for_end(call.http, smjob_id, stream);
    // Success means that the document arrived whole, not that it has been printed. How the
    // printing ends is told by on_status() through events.
    return stream.is_whole ? soap_result{} : soap_result{&no_session};
}

soap_result abort_job(std::uint32_t id, wsd_reason reason, const soap_fault &fault,
                      std::string_view value)
{
    // The job can't be tried again after this; the client has to create a new one. The value goes
    // along for the "%s" in the fault's text.
    report_end(wsd_end_job(id, wsd_state::aborted, reason));
    return {&fault, {}, std::string{value}};
}

bool is_supported(std::string_view value, wsd_print_capabilities_t::texts supported)
{
    // A client needn't name the compression or format, so an empty value passes. Others must match
    // an entry exactly, including upper and lower case.
    return value.empty() || std::ranges::count(supported, value) > 0;
}

soap_result take_document(service_call &call, const wsd_job &job)
{
    const wsd_print_capabilities_t &can = wsd_oem_get_config().print;
    const xml_element_t *about = call.request.child({wsd_print_namespace, "DocumentDescription"});
    auto text = [=](const char *name) {
        // Without a description the texts are empty, which is_supported() accepts.
        return about ? about->child_text({wsd_print_namespace, name}) : std::string_view{};
    };
    if (std::string_view value = text("Compression"); !is_supported(value, can.compressions))
        return abort_job(job.id, wsd_reason::unsupported_compression, bad_compression, value);
    if (std::string_view value = text("Format"); !is_supported(value, can.formats))
        return abort_job(job.id, wsd_reason::unsupported_document_format, bad_format, value);
    // Here the name of the offending header stands in for the value in the fault.
    if (!call.document->is_binary())
        return abort_job(job.id, wsd_reason::unsupported_document_format, bad_format,
                         "Content-Transfer-Encoding");
    return print_document(call, job);
}

// Takes the job for this request's document. False: another request has it, or it doesn't wait for
// one any more.
bool claim(std::uint32_t id)
{
    // Stays false if the job isn't found, so a job that has gone counts as taken.
    bool was_free = false;
    wsd_change_job(id, [&](wsd_job &job) {
        // The test and the claim must stay in one call of wsd_change_job(). In two calls, a second
        // request could get in between and both would print into the same job.
        was_free = waits_for_document(job);
        work_of(job).is_claimed = true;
    });
    return was_free;
}

// Lets another request bring the document. The job's waiting time begins anew.
void release_claim(std::uint32_t id)
{
    // A fresh print_work clears the claim and sets the waiting time to now.
    wsd_change_job(id, [](wsd_job &job) { work_of(job) = {}; });
    // The timer passed over this job while it was claimed, so it has to be worked out again.
    wsd_print_job_timer_callback(nullptr);
}

}  // namespace

// Fills `job` with a copy and returns no fault, or leaves it alone and returns the fault. `detail`
// must contain "%d", since the replacement throws without it.
soap_result wsd_print_find_job(const service_call &call, const char *detail, wsd_job &job)
{
    std::string_view text = call.request.child_text({wsd_print_namespace, "JobId"});
    // Text that isn't a number is looked up as 0, the number that wsd_new_job() returns when it
    // has no job to give.
    const std::uint32_t id = str_to_number<std::uint32_t>(text).value_or(0);
    if (std::optional<wsd_job> found = wsd_find_job(wsd_protocol::print, id)) {
        job = *found;
        return {};
    }
    std::string explanation = detail;
    // With "Jobid: %d" and job 7 the client reads "Jobid: 7"; for a JobId that isn't a number it
    // reads "Jobid: 0".
    explanation.replace(explanation.find("%d"), 2, std::to_string(id));
    return {&not_found, explanation};
}

soap_result wsd_print_create_job(service_call &call)
{
    const xml_element_t *ticket = call.request.child({wsd_print_namespace, "PrintTicket"});
    // A ticket is optional, but one that is there is checked before a job is created, so a refusal
    // leaves nothing behind.
    if (const char *refused = ticket ? wsd_print_check_ticket(*ticket) : nullptr)
        return {&invalid_args, refused};
    const xml_element_t *about =
        ticket ? ticket->child({wsd_print_namespace, "JobDescription"}) : nullptr;
    auto text = [=](const char *name) {
        // A missing ticket or description leaves the names empty.
        return std::string{about ? about->child_text({wsd_print_namespace, name}) : ""};
    };
    auto create = [&] {
        return wsd_new_job(wsd_protocol::print, text("JobName"), text("JobOriginatingUserName"),
                           std::make_shared<print_work>());
    };
    // Tried at most twice. Between the tries, jobs that have waited 10 seconds or more for a
    // document are aborted to make room; if that frees none, the client is told that the printer
    // is busy.
    std::uint32_t id = create();
    if (id == 0) {
        end_jobs_without_document(short_document_timeout_ticks);
        id = create();
    }
    if (id == 0)
        return {&too_busy};
    // The job gets its state before the event is posted, so that subscribers hear of it as
    // pending.
    wsd_change_job(id, [](wsd_job &job) {
        job.state = wsd_state::pending;
        job.reason = wsd_reason::job_incoming;
    });
    wsd_print_send_job_status(id);
    // Sets the timer for the case that no document follows.
    wsd_print_job_timer_callback(nullptr);
    call.answer.element("wprt:JobId", id);
    return {};
}

soap_result wsd_print_send_document(service_call &call)
{
    wsd_job job;
    if (soap_result result = wsd_print_find_job(call, "%d: Incorrect JobId", job); result.fault)
        return result;
    std::string_view last = call.request.child_text({wsd_print_namespace, "LastDocument"});
    // A missing "LastDocument" is taken as the last. The claim is tested at the end, so a request
    // that is refused for announcing more documents doesn't take the job from the one that brings
    // it.
    if (last == "false" || last == "0" || !claim(job.id))
        return {&several_documents};
    if (call.document && call.document->open())
        return take_document(call, job);
    // Nothing has been read, so the job is given back and waits again. The answer has no fault.
    release_claim(job.id);
    return {};
}

soap_result wsd_print_add_document(service_call &)
{
    // Refused without a look at the request, as a job takes a single document.
    return {&no_add_document};
}

soap_result wsd_print_cancel_job(service_call &call)
{
    wsd_job job;
    if (soap_result result = wsd_print_find_job(call, "%d: Incorrect JobId", job); result.fault)
        return result;
    std::uint32_t smjob_id = 0;
    bool can_end = false;
    // Decides and marks in one step, from the job as it is now; the copy found above may be out of
    // date.
    wsd_change_job(job.id, [&](wsd_job &job) {
        can_end = job.active && job.state != wsd_state::terminating;
        smjob_id = work_of(job).smjob_id;
        if (!can_end || smjob_id == 0)
            return;
        // From here on take_progress() leaves state and reason alone, and a second CancelJob is
        // refused.
        job.state = wsd_state::terminating;
        job.reason = wsd_reason::job_canceled_by_user;
    });
    if (!can_end)
        return {&invalid_args, "JobId"};
    // Nothing is being printed, so no report from the manager would end the job; it has to happen
    // here.
    if (smjob_id == 0) {
        report_end(wsd_end_job(job.id, wsd_state::canceled, wsd_reason::job_canceled_by_user));
    } else {
        // Posted before the cancelling, so that "terminating" is announced ahead of the end that
        // on_status() reports.
        wsd_print_send_job_status(job.id);
        smjob_cancel(smjob_id);  // the job's end is reported when the printer has let go of it
    }
    return {};
}
