// scantask.h: the scan task: the one thread that drives the scanner.
//
// It starts every part of the scanner, and then serves requests one after another: scans, requests
// to the mechanism, debug messages. A scan runs to its end within its request, and reads the task's
// message queue meanwhile, where interrupt handlers, mechanism and cancels report.
#pragma once

#include <cstdint>

#include "common/scan/manager/scan_task_queue.h"
#include "common/scan/support/scan_msg.h"
#include "common/scan/support/scos.h"

struct scanvar;
struct smirb;

// --- for the scan manager

// Starts the thread. The manager gets SMSG_SCAN_INIT when all parts have started or one has failed.
void scantask_start(scan_callback manager);

// The next three return SCANERR_OUT_OF_MEMORY when too many requests wait.

// Queues a scan, and borrows its settings.
SCANERR scantask_scan_start(scanvar *sv, std::uint32_t &id);
// Queues a device request, which comes back to the manager with SMSG_MECH_IOCTL.
SCANERR scantask_ioctl_request(smirb *request, std::uint32_t &id);
// Queues one of the requests of scan_msg.h.
SCANERR scantask_add_request(const scan_msg_t &message, std::uint32_t &id);

// Removes a request that waits, or tells the running scan to stop. Returns what the request was
// before: waiting, running or unknown.
scan_request_status scantask_scan_cancel(std::uint32_t id);
// Tells the running scan to stop. Without one, nothing happens.
void scantask_send_cancel();

// Has the task call scanmech_poll(). SCANERR_BUSY: the queue is in use, try again.
SCANERR scantask_poll();
// The scanner refuses scans between the two.
void scantask_power_save();
void scantask_power_up();

// --- the message queue of the running scan

// SCANERR_QUEUE_FULL: there is no room, or none came in time. Interrupt handlers use the first.
SCANERR scantask_msg_send_nowait(const scan_msg_t &message);
SCANERR scantask_msg_send(const scan_msg_t &message, std::int32_t timeout_usec);
scos_mq &scantask_get_msgq();

// --- for the parts that run on the task

// Tells the scan manager, or who else the running scan belongs to.
SCANERR scantask_msg_to_scanman(const scan_msg_t &message);
// Tells the scan manager, whoever scans. Any thread.
SCANERR scantask_event_to_scanman(const scan_msg_t &message);
// Gives the scanvar back to its client, and clears the pointer. Without a client it stays.
void scantask_send_scan_end(scanvar *&sv);

// Whether the caller is the scan task.
bool scantask_is_self();
// Whether the running scan, or else the last one, comes from the feeder.
bool scantask_is_adf_scan();
