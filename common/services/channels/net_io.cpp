// A channel is a pipe of the connection manager. It may outlive its session: after a close it stays
// busy, and gives no data, until the parsers have finished with it.
//
// The print path holds a lock of its own when it reports a job event, and the listener here then
// takes the module's lock. So a pipe's job record is created and destroyed without the module's
// lock.
#include "common/services/channels/net_io.h"

#include <algorithm>
#include <array>
#include <utility>

#include "common/base/lists/list.h"
#include "common/base/memory/memory.h"
#include "common/network/link/net_link.h"
#include "common/network/log/net_log.h"
#include "common/pages/job/print_job_info.h"
#include "common/services/channels/send_queue.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t longest_receive_ms = 500;
constexpr std::uint32_t most_unsent_bytes = 64 * 1024;
constexpr std::uint32_t koctet = 1024;
constexpr int end_of_data = -1;
constexpr int write_failed = -1;

struct channel {
    pipe_type type = e_Print;
    IOReg *pipe = nullptr;
    net_io_session *session = nullptr;
    bool is_connected = false;                                   // the parsers have the pipe
    tx_mutex receiving{.name = "net_io_recv", .inherit = true};  // taken before the module's lock
};

}  // namespace

struct net_io_job {
    net_io_session *session;
    PrintJobInfo_t *info = nullptr;
    bool is_open = false;       // between STARTED and its end
    bool was_canceled = false;  // one of its print jobs
    std::uint64_t octets = 0;
};

// On the list of waiting sessions until it has a channel.
struct net_io_session : ATLISTENTRY {
    pipe_type type;
    net_io_func_table functions;
    void *user;
    channel *bound = nullptr;

    bool is_ready = false;  // but not connected yet
    bool is_active = false;
    bool is_canceled = false;
    bool data_has_ended = false;
    bool read_is_interrupted = false;

    send_queue unsent;
    bool wants_send_data = true;
    bool last_write_failed = false;

    print_ticket ticket;
    net_io_job job{this};
    net_io_job_event_func job_event = nullptr;
    void *job_user = nullptr;
};

namespace {

// One for each client of the raw port and of LPD, and one for the network job that is printed. So
// it is the parsers who decide which of them has to wait.
constexpr std::size_t print_channels = 2 * net_io_most_print_clients + 1;

struct {
    tx_mutex lock{.name = "net_io", .inherit = true};
    std::array<channel, print_channels + net_io_most_scan_clients> channels;
    ATLISTENTRY waiting{&waiting, &waiting};  // sessions may be opened before the start
} io;

void notify(net_io_session &session, net_io_session_event_t event)
{
    LOG_LINE(net_log_net_io, LOG_DEBUG, "NET_IO: session %p: event %d\n", &session, event);
    session.functions.event(event, session.user);
}

// --- jobs

void notify(net_io_session &session, net_io_job_event_t event)
{
    LOG_LINE(net_log_net_io, LOG_DEBUG, "NET_IO: session %p: job event %d\n", &session, event);
    if (session.job_event)
        session.job_event(event, &session.job, session.job_user);
}

void end_job_if_done(net_io_session &session)
{
    net_io_job &job = session.job;
    if (!job.is_open || session.is_active || job.info->open_jobs > 0)
        return;
    job.is_open = false;
    if (net_io_was_canceled(&session))
        notify(session, NET_IO_JOB_EVENT_CANCELED);
    else if (job.info->end_reason != print_end_normal)
        notify(session, NET_IO_JOB_EVENT_ABORTED);
    else
        notify(session, NET_IO_JOB_EVENT_COMPLETED);
}

void on_print_job_event(print_job_event event, PrintJobInfo_t *info, void *context)
{
    mutex_guard guard{io.lock};
    net_io_session *session = static_cast<channel *>(context)->session;
    if (!session || session->job.info != info)
        return;
    net_io_job &job = session->job;
    if (event == print_job_event::started && session->is_active && !job.is_open) {
        job.is_open = true;
        return notify(*session, NET_IO_JOB_EVENT_STARTED);
    }
    if (!job.is_open)
        return;
    if (event == print_job_event::paused)
        notify(*session, NET_IO_JOB_EVENT_PAUSED);
    else if (event == print_job_event::resumed)
        notify(*session, NET_IO_JOB_EVENT_STARTED);
    else if (event == print_job_event::sheet_completed)
        notify(*session, NET_IO_JOB_EVENT_SHEET_COMPLETED);
    else if (event == print_job_event::canceled)
        job.was_canceled = true;
    end_job_if_done(*session);
}

// --- giving channels to sessions, and pipes to the parsers

// The session that has waited longest for a channel of this type, or null.
net_io_session *first_waiting(pipe_type type)
{
    ATLISTENTRY *entry = ATListHead(&io.waiting);
    while (entry && static_cast<net_io_session *>(entry)->type != type)
        entry = ATListNext(&io.waiting, entry);
    return static_cast<net_io_session *>(entry);
}

bool is_free(const channel &c)
{
    return c.pipe && !c.session && !c.is_connected;
}

void bind_waiting_sessions()
{
    mutex_guard guard{io.lock};
    for (channel &free : io.channels) {
        if (!is_free(free))
            continue;
        net_io_session *first = first_waiting(free.type);
        if (!first)
            continue;
        ATRemoveEntryList(first);
        free.session = first;
        free.session->bound = &free;
        notify(*free.session, NET_IO_SESSION_EVENT_INACTIVE);
    }
}

// Returns whether the caller is to connect the pipe, and whether a new job begins with that.
bool claim_for_connecting(channel &c, bool *needs_job)
{
    mutex_guard guard{io.lock};
    net_io_session *session = c.session;
    if (!session || !session->is_ready || c.is_connected)
        return false;
    c.is_connected = true;
    *needs_job = c.type == e_Print && !session->job.is_open;
    if (*needs_job)
        session->job = {session};
    return true;
}

void activate(channel &c)
{
    mutex_guard guard{io.lock};
    net_io_session *session = c.session;
    if (!session || !std::exchange(session->is_ready, false))
        return;
    session->job.info = c.pipe->job_info;
    if (session->job.info)
        session->job.info->ticket = session->ticket;
    // Only network jobs listen for job events, and one of them is printed at a time.
    c.pipe->holds_up_others = session->job_event != nullptr;
    // Without memory for the record nobody could follow or cancel the job, so nothing is read.
    session->data_has_ended = c.type == e_Print && !session->job.info;
    session->is_active = true;
    notify(*session, NET_IO_SESSION_EVENT_ACTIVE);
}

// Call it without the lock.
void serve_sessions()
{
    for (channel &c : io.channels) {
        if (is_free(c))
            print_job_info_destroy(c.pipe);
    }
    bind_waiting_sessions();
    for (channel &c : io.channels) {
        bool needs_job;
        if (!claim_for_connecting(c, &needs_job))
            continue;
        if (PrintJobInfo_t *info = needs_job ? print_job_info_create(c.pipe) : nullptr)
            print_job_info_listen(info, on_print_job_event, &c);
        activate(c);
        PipeConnect(c.pipe, c.type == e_Print);
    }
}

void deactivate(net_io_session &session)
{
    session.is_active = false;
    notify(session, NET_IO_SESSION_EVENT_INACTIVE);
    end_job_if_done(session);
}

// --- the operations of a pipe

net_io_session *session_with_data(channel &c)
{
    mutex_guard guard{io.lock};
    net_io_session *session = c.session;
    return session && session->is_active && !session->data_has_ended ? session : nullptr;
}

int read_channel(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout_ticks)
{
    channel &c = *static_cast<channel *>(context);
    mutex_guard keeps_the_session{c.receiving};
    net_io_session *session = session_with_data(c);
    if (!session)
        return end_of_data;
    std::uint32_t timeout_ms =
        std::min(timeout_ticks, longest_receive_ms / TX_MSEC_PER_TICK) * TX_MSEC_PER_TICK;
    int got = session->functions.receive(buffer, length, &timeout_ms, session->user);

    mutex_guard guard{io.lock};
    bool is_interrupted = std::exchange(session->read_is_interrupted, false);
    if (got > 0) {
        session->job.octets += got;
        return got;
    }
    if (got == 0 || timeout_ms != 0)
        session->data_has_ended = true;
    return session->data_has_ended || is_interrupted ? end_of_data : 0;
}

// Waits until at most `bytes_that_may_stay` are unsent, and returns whether that is so. It is when
// the session has gone or was cancelled.
bool wait_until_sent(channel &c, std::uint32_t bytes_that_may_stay, std::uint32_t timeout_ticks)
{
    auto has_too_much = [&] {
        mutex_guard guard{io.lock};
        return c.session && !c.session->is_canceled &&
               c.session->unsent.bytes() > bytes_that_may_stay;
    };
    for (std::uint32_t waited = 0; has_too_much(); ++waited) {
        if (waited >= timeout_ticks)
            return false;
        tx_thread_sleep(1);
    }
    return true;
}

// Also true when the session has gone.
bool last_write_failed(const channel &c)
{
    mutex_guard guard{io.lock};
    return !c.session || c.session->last_write_failed;
}

void drop_unsent_data(const channel &c)
{
    mutex_guard guard{io.lock};
    if (c.session)
        c.session->unsent.clear();
}

void interrupt_read(const channel &c)
{
    mutex_guard guard{io.lock};
    if (c.session)
        c.session->read_is_interrupted = true;
}

int write_channel(void *context, void *buffer, std::uint32_t length, std::uint32_t timeout_ticks)
{
    channel &c = *static_cast<channel *>(context);
    if (c.type == e_Print)  // a host that doesn't read holds the printer up only once
        timeout_ticks = last_write_failed(c) ? 0 : std::min(timeout_ticks, host_pause_ticks);
    wait_until_sent(c, most_unsent_bytes, timeout_ticks);

    mutex_guard guard{io.lock};
    net_io_session *session = c.session;
    bool is_queued = session && session->unsent.bytes() <= most_unsent_bytes &&
                     session->unsent.push(buffer, length);
    if (session)
        session->last_write_failed = !is_queued;
    if (!is_queued) {
        mem_free(buffer);
        return write_failed;
    }
    if (std::exchange(session->wants_send_data, false))
        notify(*session, NET_IO_SESSION_EVENT_HAVE_SEND_DATA);
    return static_cast<int>(length);
}

void on_pipe_finished(channel &c)
{
    {
        mutex_guard guard{io.lock};
        c.is_connected = false;
        if (c.session && c.session->is_active)
            deactivate(*c.session);
    }
    serve_sessions();
}

int control_channel(void *context, int command, void *argument)
{
    channel &c = *static_cast<channel *>(context);
    switch (command) {
    case pipe_port_id:
        return c.type == e_Print && !net_link_get_ethernet_state() ? port_wifi : port_network;
    case pipe_finished:
        on_pipe_finished(c);
        return 0;
    case pipe_wait_for_writes:
        return !wait_until_sent(c, 0,
                                reinterpret_cast<std::uintptr_t>(argument) / TX_MSEC_PER_TICK);
    case pipe_send_error:
        return last_write_failed(c);
    case e_ResetWrites:
        drop_unsent_data(c);
        return 0;
    case e_Cancel:
        interrupt_read(c);
        return 0;
    default:
        return 0;
    }
}

}  // namespace

void net_io_init()
{
    for (std::size_t i = print_channels; i < io.channels.size(); ++i)
        io.channels[i].type = e_Scan;
    for (channel &c : io.channels) {
        connmgr_port_t port{.read = read_channel,
                            .write = write_channel,
                            .write_status = write_channel,
                            .ioctl = control_channel,
                            .context = &c,
                            .type = c.type};
        c.pipe = connmgr_create_pipe(&port);
    }
    serve_sessions();
}

int net_io_open(pipe_type type, const net_io_func_table *functions, void *user,
                net_io_session **session)
{
    *session = new (mem_system) net_io_session{{}, type, *functions, user};
    if (!*session)
        return NET_IO_NO_MEMORY;
    {
        mutex_guard guard{io.lock};
        ATInsertTailList(&io.waiting, *session);
    }
    serve_sessions();
    return NET_IO_OK;
}

void net_io_set_ticket(net_io_session *session, const print_ticket &ticket)
{
    session->ticket = ticket;
}

int net_io_ready(net_io_session *session)
{
    {
        mutex_guard guard{io.lock};
        session->is_ready = !session->is_active && !session->is_canceled;
    }
    serve_sessions();
    return NET_IO_OK;
}

const host_wait *net_io_get_host(const net_io_session *session)
{
    mutex_guard guard{io.lock};
    return session->bound ? &session->bound->pipe->host : nullptr;
}

void *net_io_get_send_data(net_io_session *session, std::uint32_t *length)
{
    mutex_guard guard{io.lock};
    session->wants_send_data = session->unsent.empty();
    return session->unsent.pop(length);
}

void net_io_cancel(net_io_session *session)
{
    mutex_guard guard{io.lock};
    session->is_canceled = true;
    session->is_ready = false;
    session->data_has_ended = true;
    if (session->job.info)
        print_job_info_cancel(session->job.info);
    // Don't wait for the parsers: the pipe may be queued behind a job that is out of paper.
    if (session->is_active && !session->job.is_open)
        deactivate(*session);
}

void net_io_close(net_io_session *session)
{
    channel *released;
    {
        mutex_guard guard{io.lock};
        ATRemoveEntryList(session);
        released = session->bound;
        if (released)
            released->session = nullptr;
    }
    if (released)
        mutex_guard waits_for_the_reader{released->receiving};
    mem_delete(session);
    serve_sessions();
}

int net_io_job_register_event_cb(net_io_job_event_func function, net_io_session *session,
                                 void *user)
{
    mutex_guard guard{io.lock};
    if (session->type != e_Print || !session->bound || session->is_active)
        return NET_IO_WRONG_STATE;
    session->job_event = function;
    session->job_user = user;
    return NET_IO_OK;
}

void net_io_job_cancel(net_io_job *job)
{
    net_io_cancel(job->session);
}

bool net_io_was_canceled(net_io_session *session)
{
    mutex_guard guard{io.lock};
    return session->is_canceled || session->job.was_canceled;
}

bool net_io_was_given_up(net_io_session *session)
{
    mutex_guard guard{io.lock};
    return net_io_job_get_end_reason(&session->job) == NET_IO_JOB_END_INTERRUPTED;
}

net_io_job_end_reason_t net_io_job_get_end_reason(const net_io_job *job)
{
    switch (job && job->info ? job->info->end_reason : print_end_normal) {
    case print_end_unsupported:
        return NET_IO_JOB_END_UNSUPPORTED_FORMAT;
    case print_end_format_error:
        return NET_IO_JOB_END_FORMAT_ERROR;
    case print_end_interrupted:
        return NET_IO_JOB_END_INTERRUPTED;
    default:
        return NET_IO_JOB_END_NORMAL;
    }
}

std::uint32_t net_io_job_get_koctets(const net_io_job *job)
{
    return job ? static_cast<std::uint32_t>((job->octets + koctet - 1) / koctet) : 0;
}

std::uint32_t net_io_job_get_sheets_completed(const net_io_job *job)
{
    return job && job->info ? job->info->sheets_completed : 0;
}
