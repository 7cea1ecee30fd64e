// A job's session goes through four states:
//
//   OPENING   until it has a channel, and the job's creator is ready
//   READY     until the channel is connected to the parsers
//   ACTIVE    while they read the document
//   CLOSING   until the last sheet is out
//
// The interface's thread alone changes the state and calls the channel. The channel's callbacks run
// in other threads; they update the job and post messages.
#include "common/services/jobs/smjob_pif.h"

#include <string_view>

#include "common/base/observer/observer.h"
#include "common/base/threads/threads.h"
#include "common/network/threads/net_thread.h"
#include "common/services/channels/net_io.h"
#include "common/services/jobs/smjob_log.h"
#include "common/services/jobs/smjob_names.h"
#include "common/services/jobs/smjob_print_ticket.h"
#include "common/services/jobs/smjob_table.h"
#include "common/system/jobs/sys_job_mgr.h"

namespace {

constexpr std::uint32_t done_subject_key = 0x736D7069;  // "smpi"

// Selects the JPEG parser for a document of that format.
constexpr std::string_view enter_jpeg = "@PJL ENTER LANGUAGE = JPG\n";

enum smjob_pif_msg : std::uint32_t {
    SMJOB_PIF_MSG_PRINT_JOB,
    SMJOB_PIF_MSG_SESSION_INACTIVE,
    SMJOB_PIF_MSG_RECV_DATA_PENDING,
    SMJOB_PIF_MSG_SESSION_ACTIVE,
    SMJOB_PIF_MSG_HAVE_SEND_DATA,
    SMJOB_PIF_MSG_CLOSE,
    SMJOB_PIF_MSG_CANCEL_PRINT_JOB,
};
constexpr const char *message_names[] = {
    "SMJOB_PIF_MSG_PRINT_JOB",         "SMJOB_PIF_MSG_SESSION_INACTIVE",
    "SMJOB_PIF_MSG_RECV_DATA_PENDING", "SMJOB_PIF_MSG_SESSION_ACTIVE",
    "SMJOB_PIF_MSG_HAVE_SEND_DATA",    "SMJOB_PIF_MSG_CLOSE",
    "SMJOB_PIF_MSG_CANCEL_PRINT_JOB",
};

// The session's states. The job has states of its own, which begin with SMJOB_STATE_ too:
// smjob_state_t.
enum smjob_pif_state_t : std::uint8_t {
    SMJOB_STATE_OPENING,
    SMJOB_STATE_READY,
    SMJOB_STATE_ACTIVE,
    SMJOB_STATE_CLOSING,
};
constexpr const char *state_names[] = {"SMJOB_STATE_OPENING", "SMJOB_STATE_READY",
                                       "SMJOB_STATE_ACTIVE", "SMJOB_STATE_CLOSING"};

constexpr const char *job_event_names[] = {
    "NET_IO_JOB_EVENT_STARTED", "NET_IO_JOB_EVENT_PAUSED",   "NET_IO_JOB_EVENT_COMPLETED",
    "NET_IO_JOB_EVENT_ABORTED", "NET_IO_JOB_EVENT_CANCELED", "NET_IO_JOB_EVENT_SHEET_COMPLETED",
};

// A message names its job, so that a late one isn't applied to the next job.
struct smjob_pif_msg_t {
    smjob_pif_msg type;
    std::uint32_t job_id;
};

struct smjob_pif_session_ctxt_t {
    smjob_job_entry *job = nullptr;
    smjob_pif_state_t state = SMJOB_STATE_OPENING;
    net_io_session *channel = nullptr;
    bool data_was_announced = false;  // by smjob_notify_recv_data_ready()
    bool job_started = false;         // a parser knows the document
    bool is_interrupted = false;      // the job is to wait for its document again
    std::string_view prefix;          // what is still to be read before the document
};

struct smjob_pif_ctxt_t {
    const char *name;
    tx_thread thread;
    // No kind of message is pending more than twice for a job, so the queue never fills.
    net_queue<smjob_pif_msg_t, 20> queue;
    tx_mutex receiving{.name = "smjob_pif_recv", .inherit = true};  // taken before smjob_lock
    Subject_t done;
    smjob_pif_session_ctxt_t cur_session;
} pif;

void post(smjob_pif_msg type)
{
    tx_status threadx_rcode = pif.queue.send({type, pif.cur_session.job->id()});
    DBG_ASSERT_VALUE(threadx_rcode == TX_SUCCESS, threadx_rcode);
}

// Gives the job its final state. After a request to cancel, that is always "canceled".
void end_job(smjob_state_t state, smjob_reasons reasons)
{
    mutex_guard guard{smjob_lock};
    smjob_job_entry &job = *pif.cur_session.job;
    if (job.is_finished())
        return;
    if (job.cancel_requested) {
        SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: Job %08x was cancelled!\n", __func__, job.id());
        smjob_mgr_set_status(job, SMJOB_STATE_CANCELED, {SMJOB_STATE_REASON_JOB_CANCELED_BY_USER});
    } else {
        smjob_mgr_set_status(job, state, reasons);
    }
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: setting reasons[0] to %s\n",
              smjob_name(job.job_status.reasons[0]));
    post(SMJOB_PIF_MSG_CLOSE);
}

smjob_reason_t reason_of(net_io_job_end_reason_t end)
{
    if (end == NET_IO_JOB_END_INTERRUPTED || pif.cur_session.job->receive_error)
        return SMJOB_STATE_REASON_DOC_TRANSFER_ERROR;
    return end == NET_IO_JOB_END_FORMAT_ERROR ? SMJOB_STATE_REASON_DOC_FORMAT_ERROR
                                              : SMJOB_STATE_REASON_UNSUPPORTED_DOC_FORMAT;
}

void abort_job(smjob_reason_t reason)
{
    end_job(SMJOB_STATE_ABORTED, {SMJOB_STATE_REASON_ABORTED_BY_SYSTEM, reason});
}

// A document that may come again doesn't end its job when it is interrupted.
void interrupt_or_abort_job(net_io_job_end_reason_t end)
{
    const smjob_job_entry &job = *pif.cur_session.job;
    pif.cur_session.is_interrupted = end == NET_IO_JOB_END_INTERRUPTED && !job.cancel_requested &&
                                     job.sm_doc->doc_ticket.may_come_again;
    if (pif.cur_session.is_interrupted)
        post(SMJOB_PIF_MSG_CLOSE);
    else
        abort_job(reason_of(end));
}

// --- the channel's callbacks

// Null when no more is to be read. When the job is cancelled or the printer is being switched off,
// that is so at once, since others wait until the job's data has ended.
const smjob_doc_ticket *document_to_read()
{
    if (net_io_was_canceled(pif.cur_session.channel) || sys_job_mgr_is_shutting_down())
        return nullptr;
    mutex_guard guard{smjob_lock};
    const smjob_job_entry &job = *pif.cur_session.job;
    if (!job.data_done)
        return &job.sm_doc->doc_ticket;
    SMJOB_LOG(LOG_DEBUG, "%s network have released resource.%p\n", __func__, &job);
    return nullptr;
}

int pif_recv_CB_func(void *buffer, std::uint32_t size, std::uint32_t *timeout_ms, void *)
{
    mutex_guard guard_against_detach{pif.receiving};
    const smjob_doc_ticket *print_desc = document_to_read();
    if (!print_desc)
        return 0;
    if (std::size_t count = pif.cur_session.prefix.copy(static_cast<char *>(buffer), size)) {
        pif.cur_session.prefix.remove_prefix(count);
        return static_cast<int>(count);
    }

    DBG_ASSERT(print_desc->recv_func);
    int got = print_desc->recv_func(buffer, size, timeout_ms, print_desc->recv_user);
    bool has_failed = got < 0 && *timeout_ms != 0;
    if (got == 0 || has_failed) {
        SMJOB_LOG(LOG_DEBUG,
                  has_failed ? "SMJOBPIF: %s: recv ERRORS detected\n"
                             : "SMJOBPIF: %s: recv EOF detected\n",
                  __func__);
        mutex_guard guard{smjob_lock};
        pif.cur_session.job->data_done = true;
        pif.cur_session.job->receive_error = has_failed;
    }
    return got;
}

void pif_notify_event_CB_func(net_io_session_event_t event, void *)
{
    switch (event) {
    case NET_IO_SESSION_EVENT_INACTIVE:
        SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: event = NET_IO_SESSION_EVENT_INACTIVE \n", __func__);
        return post(SMJOB_PIF_MSG_SESSION_INACTIVE);
    case NET_IO_SESSION_EVENT_ACTIVE:
        return post(SMJOB_PIF_MSG_SESSION_ACTIVE);
    case NET_IO_SESSION_EVENT_HAVE_SEND_DATA:
        SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: event = NET_IO_SESSION_EVENT_HAVE_SEND_DATA \n",
                  __func__);
        return post(SMJOB_PIF_MSG_HAVE_SEND_DATA);
    }
}

void pif_job_event_notify_CB_func(net_io_job_event_t event, net_io_job *channel_job, void *)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s - with event: %s\n", __func__, job_event_names[event]);
    mutex_guard guard{smjob_lock};
    smjob_job_entry &job = *pif.cur_session.job;
    smjob_mgr_set_counters(job, net_io_job_get_koctets(channel_job),
                           net_io_job_get_sheets_completed(channel_job));
    auto set_progress = [&](smjob_state_t state, smjob_reason_t reason) {
        if (!job.cancel_requested)
            smjob_mgr_set_status(job, state, {reason});
    };
    // The data isn't done when the channel has given up on a silent sender.
    bool is_whole = job.data_done && !job.receive_error;

    switch (event) {
    case NET_IO_JOB_EVENT_STARTED:
        SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: job %08x started on session %08x\n", __func__,
                  channel_job, pif.cur_session.channel);
        pif.cur_session.job_started = true;
        return set_progress(SMJOB_STATE_PROCESSING, SMJOB_STATE_REASON_JOB_PRINTING);
    case NET_IO_JOB_EVENT_PAUSED:
        return set_progress(SMJOB_STATE_PROCESSING_STOPPED, SMJOB_STATE_REASON_PRINTER_STOPPED);
    case NET_IO_JOB_EVENT_COMPLETED:
        return end_job(SMJOB_STATE_COMPLETED,
                       {is_whole ? SMJOB_STATE_REASON_JOB_COMPLETED_SUCCESSFULLY
                                 : SMJOB_STATE_REASON_JOB_COMPLETED_WITH_ERRORS});
    case NET_IO_JOB_EVENT_ABORTED:
        SMJOB_LOG(LOG_INFO, "SMJOBPIF: %s - aborted with event: %s\n", __func__,
                  job_event_names[event]);
        return interrupt_or_abort_job(net_io_job_get_end_reason(channel_job));
    case NET_IO_JOB_EVENT_CANCELED:
        return end_job(SMJOB_STATE_CANCELED, {SMJOB_STATE_REASON_JOB_CANCELED_AT_DEVICE});
    case NET_IO_JOB_EVENT_SHEET_COMPLETED:
        return;
    }
}

// --- the thread

void enter(smjob_pif_state_t state)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: Transition from state %s to state %s\n",
              state_names[pif.cur_session.state], state_names[state]);
    pif.cur_session.state = state;
}

void pif_init_net_io()
{
    static constexpr net_io_func_table functions{pif_recv_CB_func, pif_notify_event_CB_func};
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: init net_io\n", pif.name);
    if (net_io_open(e_Print, &functions, nullptr, &pif.cur_session.channel) == NET_IO_OK)
        return;
    enter(SMJOB_STATE_CLOSING);
    abort_job(SMJOB_STATE_REASON_RESOURCES_ARE_NOT_READY);
}

void ask_for_data()
{
    mutex_guard guard{smjob_lock};
    const smjob_job_entry &job = *pif.cur_session.job;
    bool wants_to_be_asked = job.job_status_func && job.event_mask & SMJOB_EVENT_RECV_DATA_REQUEST;
    if (wants_to_be_asked && !pif.cur_session.data_was_announced)
        smjob_mgr_report(job, SMJOB_EVENT_RECV_DATA_REQUEST);
    else
        post(SMJOB_PIF_MSG_RECV_DATA_PENDING);
}

void start_reading()
{
    smjob_pif_session_ctxt_t &session_ctxt = pif.cur_session;
    // This fails when the data is announced before there is a channel; ask_for_data() follows.
    if (net_io_job_register_event_cb(pif_job_event_notify_CB_func, session_ctxt.channel, nullptr) !=
        NET_IO_OK)
        return;
    const smjob_doc_ticket &document = session_ctxt.job->sm_doc->doc_ticket;
    // Compressed data is known by its first bytes, so nothing may stand before it.
    if (std::string_view{document.format} == "image/jpeg" &&
        std::string_view{document.compression} != "gzip")
        session_ctxt.prefix = enter_jpeg;
    net_io_set_ticket(session_ctxt.channel, smjob_to_print_ticket(session_ctxt.job->job_ticket));
    enter(SMJOB_STATE_READY);
    net_io_ready(session_ctxt.channel);
}

void on_data_read()
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s - setting to SMJOB_STATE_CLOSING\n", __func__);
    enter(SMJOB_STATE_CLOSING);
    if (pif.cur_session.job_started)
        return;
    if (sys_job_mgr_is_shutting_down())
        return interrupt_or_abort_job(NET_IO_JOB_END_INTERRUPTED);
    SMJOB_LOG(LOG_INFO,
              "SMJOBPIF: %s %08x session goes inactive without job start, abort and indicate "
              "unsupported doc format\n",
              pif.name, pif.cur_session.channel);
    abort_job(pif.cur_session.job->receive_error ? SMJOB_STATE_REASON_DOC_TRANSFER_ERROR
                                                 : SMJOB_STATE_REASON_UNSUPPORTED_DOC_FORMAT);
}

// These jobs have no way back to their client.
void pif_handle_send_data()
{
    std::uint32_t length;
    while (void *buffer = net_io_get_send_data(pif.cur_session.channel, &length))
        mem_free(buffer);
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s - Got send data and just dumped it.\n", __func__);
}

// A job that has started ends through the channel's event, when its pages are out of the printer.
void cancel()
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s got the cancel message\n", pif.name);
    if (pif.cur_session.job->is_finished()) {
        SMJOB_LOG(LOG_DEBUG,
                  "SMJOBPIF: Received SMJOB_PIF_MSG_CANCEL_PRINT_JOB but it is too late.\n");
        return;
    }
    net_io_cancel(pif.cur_session.channel);
    enter(SMJOB_STATE_CLOSING);
    if (!pif.cur_session.job_started)
        end_job(SMJOB_STATE_CANCELED, {SMJOB_STATE_REASON_JOB_CANCELED_BY_USER});
}

void close()
{
    if (pif.cur_session.channel)
        net_io_close(pif.cur_session.channel);
    {
        mutex_guard guard{smjob_lock};
        smjob_job_entry &job = *pif.cur_session.job;
        const bool is_interrupted = pif.cur_session.is_interrupted;
        pif.cur_session = {};
        if (is_interrupted && job.cancel_requested)
            smjob_mgr_set_status(job, SMJOB_STATE_CANCELED,
                                 {SMJOB_STATE_REASON_JOB_CANCELED_BY_USER});
        if (job.is_finished())
            smjob_mgr_job_done(job);
        else
            smjob_mgr_drop_document(job);
    }
    subject_notify(&pif.done);
}

constexpr unsigned in(smjob_pif_state_t state)
{
    return 1u << state;
}
constexpr unsigned in_any_state = ~0u;

struct transition {
    unsigned states;
    smjob_pif_msg message;
    void (*action)();
};
constexpr transition transitions[] = {
    {in(SMJOB_STATE_OPENING), SMJOB_PIF_MSG_PRINT_JOB, pif_init_net_io},
    {in(SMJOB_STATE_OPENING), SMJOB_PIF_MSG_SESSION_INACTIVE, ask_for_data},
    {in(SMJOB_STATE_OPENING), SMJOB_PIF_MSG_RECV_DATA_PENDING, start_reading},
    {in(SMJOB_STATE_READY), SMJOB_PIF_MSG_SESSION_ACTIVE, [] { enter(SMJOB_STATE_ACTIVE); }},
    {in(SMJOB_STATE_ACTIVE), SMJOB_PIF_MSG_SESSION_INACTIVE, on_data_read},
    {in_any_state, SMJOB_PIF_MSG_HAVE_SEND_DATA, pif_handle_send_data},
    {in_any_state, SMJOB_PIF_MSG_CANCEL_PRINT_JOB, cancel},
    {in_any_state, SMJOB_PIF_MSG_CLOSE, close},
};

void handle(const smjob_pif_msg_t &message)
{
    const char *name = message_names[message.type];
    if (message.job_id != smjob_pif_get_cur_job_id()) {
        SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s got stateless msg %s\n", pif.name, name);
        return;
    }
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s %08x got msg %s in state %s\n", pif.name, message.job_id,
              name, state_names[pif.cur_session.state]);
    for (const transition &row : transitions) {
        if (row.message == message.type && row.states & in(pif.cur_session.state))
            return row.action();
    }
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s %08x ignoring msg %s!\n", pif.name, message.job_id, name);
}

void pif_loop(std::uintptr_t)
{
    for (;;)
        handle(pif.queue.receive());
}

}  // namespace

void smjob_pif_init(const char *name)
{
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: type = %d, name = %s\n", __func__, e_Print, name);
    pif.name = name;
    subject_init(&pif.done, done_subject_key);
    net_check_created("SMJOBPIF", "msg_queue", pif.queue.create(name));
    net_check_created("SMJOBPIF", "thread", threads_start(pif.thread, name, pif_loop));
    SMJOB_LOG(LOG_DEBUG, "SMJOBPIF: %s: successful \n", __func__);
}

void smjob_pif_attach_done_observer(Observer_t *observer)
{
    subject_attach(&pif.done, observer);
}

std::uint32_t smjob_pif_get_cur_job_id()
{
    mutex_guard guard{smjob_lock};
    return pif.cur_session.job ? pif.cur_session.job->id() : 0;
}

bool smjob_pif_is_busy()
{
    mutex_guard guard{smjob_lock};
    return pif.cur_session.job && !pif.cur_session.job->is_finished();
}

void smjob_pif_start_job(smjob_job_entry &job)
{
    DBG_ASSERT(!pif.cur_session.job && job.job_ticket.job_type == SMJOB_TYPE_PRINT);
    pif.cur_session.job = &job;
    post(SMJOB_PIF_MSG_PRINT_JOB);
}

int smjob_pif_cancel_job()
{
    if (!smjob_pif_is_busy())
        return SMJOB_FAIL;
    smjob_job_entry &job = *pif.cur_session.job;
    if (job.cancel_requested)
        return SMJOB_OK;
    job.cancel_requested = true;
    // With "job-canceled-by-user" here, CUPS would take the cancel for its own.
    smjob_mgr_set_status(job, SMJOB_STATE_PROCESSING,
                         {SMJOB_STATE_REASON_PROCESSING_TO_STOP_POINT});
    post(SMJOB_PIF_MSG_CANCEL_PRINT_JOB);
    return SMJOB_OK;
}

int smjob_pif_notify_recv_data_ready(std::uint32_t job_id)
{
    if (job_id != smjob_pif_get_cur_job_id()) {
        SMJOB_LOG(LOG_ERR,
                  pif.cur_session.job ? "SMJOBPIF: ERROR %s - Unable to validate job_id!\n"
                                      : "SMJOBPIF: ERROR %s - cur_print_job_info is NULL!\n",
                  __func__);
        return SMJOB_FAIL;
    }
    if (pif.cur_session.data_was_announced)
        return SMJOB_OK;
    pif.cur_session.data_was_announced = true;
    post(SMJOB_PIF_MSG_RECV_DATA_PENDING);
    return SMJOB_OK;
}

void smjob_pif_wait_for_receive()
{
    mutex_guard guard{pif.receiving};
}
