// scanman_parts.h: for the sources of the scan manager alone.
#pragma once

#include <deque>
#include <initializer_list>
#include <optional>
#include <span>

#include "common/scan/manager/scan_counts.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/settings/scanvar.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/router/router.h"
#include "kits/kernel/kernel.h"

struct px_queue;

// The thread "scanman" alone changes it, where nothing else is said.
struct scan_manager {
    px_queue *mailbox;
    smstate g_curr_state;
    bool cancel_reported;         // the job is being cancelled, and no longer published as running
    bool comm_error;              // the host is lost; scan to host changes it
    job_resources *grant;         // null: no job has the scanner
    scanvar *sv;                  // of the newest scan
    scanvar *cached_sv;           // of the next, until the scan task is ready
    std::uint32_t task_id;        // of the newest scan's request to the scan task
    std::uint32_t page_messages;  // see scanman_get_page_count()
    std::uint32_t failed_job;
    SCANERR failure;
    // When scanman_ask_for_job() last refused, in ticks. Any thread that asks changes it.
    std::optional<std::uint32_t> last_refusal;
    scan_page_counts new_pages;  // that the totals don't have yet
    // Messages that found the client's mailbox full. It may stay so for long: the manager goes on
    // meanwhile, and the scan task waits for room.
    std::deque<MESSAGE> for_client;
    // How many more buffers of rows may be on their way to the client. The scan task takes one for
    // each buffer, and waits while there is none.
    tx_semaphore room{.name = "scan rows", .count = 20};

    bool is_in(std::initializer_list<smstate> states) const;
};
extern scan_manager scanman;

// Adds the new pages to the totals.
void scanman_store_pages();

// Enters a state and publishes it. The log tells who did.
void scanman_state_transition(smstate state, int line = __builtin_LINE());

constexpr std::uint32_t from_task(scan_msg_type type)
{
    return from_scan_task | type;
}

struct message_handler {
    std::uint32_t type;
    void (*handle)(const MESSAGE &message);
};

// Messages that are handled in every state, also while a cancel waits for the scan task.
std::span<const message_handler> scanman_event_handlers();
// The messages of the running scan.
std::span<const message_handler> scanman_scan_handlers();

// Asks for the end of the job that has the scanner, which has failed.
void scanman_cancel_job(SCANERR failure = SCANERR_NONE);
// Give the scanner back: after a cancel, and at the end of the job. The second also ends the use of
// the job's calibration.
void scanman_return_grant();
void scanman_release_resources();
// Starts a scan of the job that has the scanner, or cancels the job when the scan task takes none.
void scanman_start_scan(scanvar *sv);

// Sends the client what it has room for.
void scanman_send_to_client();
// Frees what a message brought for a client that is gone.
void scanman_drop(const MESSAGE &message);
