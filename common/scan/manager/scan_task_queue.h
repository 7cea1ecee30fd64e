// scan_task_queue.h: the requests that wait for the scan task, or run.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_msg.h"
#include "common/scan/support/scos.h"

enum class scan_request_status { unknown = 1, running = 2, waiting = 3 };

void scan_task_queue_init();

// --- any thread

// SCANERR_OUT_OF_MEMORY: ten requests wait or run. An id is never 0.
SCANERR scan_task_queue_add_task(const scan_msg_t &message, std::uint32_t &id);
// The same, but returns SCANERR_BUSY when another thread changes the queue.
SCANERR scan_task_queue_try_add_task(const scan_msg_t &message, std::uint32_t &id);
// Removes a request that waits. SCANERR_BUSY: it runs. SCANERR_NO_ENTRY: it is unknown, or done.
SCANERR scan_task_queue_cancel_task(std::uint32_t id);
scan_request_status scan_task_queue_status(std::uint32_t id);
// Sends a message to the queue that the running request reads. SCANERR_NO_ENTRY: none runs, so the
// next one won't find it there. SCANERR_QUEUE_FULL: try again.
SCANERR scan_task_queue_tell_running(scos_mq &queue, const scan_msg_t &message);
// Runs the action, and lets no request begin meanwhile. Does nothing while one runs.
void scan_task_queue_when_idle(void (*action)());
// Writes the counts to the scan log.
void scan_task_queue_dump();

// --- the scan task alone

// Waits for a request, which runs from then on until it is released.
void scan_task_queue_get_next(scan_msg_t &message, std::uint32_t &id);
void scan_task_queue_release(std::uint32_t id);
