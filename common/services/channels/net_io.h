// net_io.h: the network I/O channels, which connect a protocol's connection to the parsers.
//
// A service (raw port, LPD, network jobs) opens a session for each stream of data. There are only a
// few channels of each type, so sessions wait for one in the order of opening. A session's life:
//
//   net_io_open()     INACTIVE   as soon as it has a channel, possibly before the call returns
//   net_io_ready()    ACTIVE     the receive function is being called for the data
//                     INACTIVE   the parsers have taken all of it, the host was silent for too
//                                long, or the session was cancelled
//   net_io_close()               at any stage; pages that were parsed still print
//
// Callbacks come from several threads, and never after net_io_close() has returned. The event
// functions run under the module's lock: they must not wait, and must not close the session.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/system/pipes/connect_mgr.h"

struct net_io_session;
struct net_io_job;
struct print_ticket;

// Clients that each port serves at a time.
constexpr std::size_t net_io_most_print_clients = 16, net_io_most_scan_clients = 4;

constexpr int NET_IO_OK = 0;
constexpr int NET_IO_NO_MEMORY = -12;
constexpr int NET_IO_WRONG_STATE = -13;

void net_io_init();

// --- sessions

enum net_io_session_event_t : std::uint8_t {
    NET_IO_SESSION_EVENT_INACTIVE,
    NET_IO_SESSION_EVENT_ACTIVE,
    NET_IO_SESSION_EVENT_HAVE_SEND_DATA,  // call net_io_get_send_data() until it returns null
};

struct net_io_func_table {
    // Waits at most *timeout_ms (0 to 500) for any data. Returns the number of bytes, or 0 at the
    // end of the data. A negative result with *timeout_ms set to 0 means that nothing came in time;
    // with any other value there, that the connection is broken.
    int (*receive)(void *buffer, std::uint32_t size, std::uint32_t *timeout_ms, void *user);
    void (*event)(net_io_session_event_t event, void *user);
};

// Stores the session before the first event. Returns NET_IO_OK or NET_IO_NO_MEMORY.
int net_io_open(pipe_type type, const net_io_func_table *functions, void *user,
                net_io_session **session);

// What the protocol knows about the documents of a print session. Call it before net_io_ready().
void net_io_set_ticket(net_io_session *session, const print_ticket &ticket);

// The data can be read. A session that still waits for a channel starts when it has one. May be
// called again for more data once the session is inactive. Returns NET_IO_OK.
int net_io_ready(net_io_session *session);

// For how long the parsers have waited for the session's host. The record stays when the session is
// closed. Null before the session has a channel.
const host_wait *net_io_get_host(const net_io_session *session);

// The next buffer that a parser has for the host, or null. The caller frees it with mem_free().
// What a host leaves unread beyond 64 KiB is dropped on a print channel after half a second; a scan
// channel waits longer.
void *net_io_get_send_data(net_io_session *session, std::uint32_t *length);

// Reads no more data, for good, and cancels the session's print jobs and nobody else's. An active
// session becomes inactive soon afterwards; if its job hasn't started yet, it never will.
void net_io_cancel(net_io_session *session);

// Waits for a receive call that is under way. Data that wasn't read yet counts as cut off.
void net_io_close(net_io_session *session);

// --- what becomes of a print session's data
//
// All that is printed between ACTIVE and INACTIVE is one job here. It is STARTED before INACTIVE,
// or never (no parser knew the data). It then ends with one of COMPLETED, ABORTED and CANCELED,
// when the data has ended and the last sheet is out.

enum net_io_job_event_t : std::uint8_t {
    NET_IO_JOB_EVENT_STARTED,  // again when it goes on after PAUSED
    NET_IO_JOB_EVENT_PAUSED,   // the printer needs its operator
    NET_IO_JOB_EVENT_COMPLETED,
    NET_IO_JOB_EVENT_ABORTED,
    NET_IO_JOB_EVENT_CANCELED,
    NET_IO_JOB_EVENT_SHEET_COMPLETED,
};

enum net_io_job_end_reason_t : std::uint8_t {
    NET_IO_JOB_END_NORMAL,
    NET_IO_JOB_END_UNSUPPORTED_FORMAT,
    NET_IO_JOB_END_FORMAT_ERROR,
    NET_IO_JOB_END_INTERRUPTED,  // the host has stopped sending
};

// The job stays valid until its session is closed.
using net_io_job_event_func = void (*)(net_io_job_event_t event, net_io_job *job, void *user);

// For a print session that has its channel and isn't active; NET_IO_WRONG_STATE otherwise.
int net_io_job_register_event_cb(net_io_job_event_func function, net_io_session *session,
                                 void *user);

// Like net_io_cancel() for the job's session.
void net_io_job_cancel(net_io_job *job);

// Whether somebody has cancelled what the session prints, perhaps at the panel. More jobs may
// follow in its data.
bool net_io_was_canceled(net_io_session *session);

// Whether the parsers have given up its host in the middle of a document.
bool net_io_was_given_up(net_io_session *session);

// A null job gives 0, or NET_IO_JOB_END_NORMAL.
net_io_job_end_reason_t net_io_job_get_end_reason(const net_io_job *job);
std::uint32_t net_io_job_get_koctets(const net_io_job *job);  // received KiB, rounded up
std::uint32_t net_io_job_get_sheets_completed(const net_io_job *job);
