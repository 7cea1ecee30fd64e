// scan_msg.h: the messages inside the scanner: interrupt handlers, pipeline, mechanism, scan task
// and scan manager exchange them. What clients get is in common/scan/manager/scan_messages.h.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"
#include "common/system/router/router.h"

using scan_msg_t = MESSAGE;

// Receives the messages of one scan, and owns what they point to.
using scan_callback = SCANERR (*)(const scan_msg_t &message);

// Behind a message stands what it brings: numbers in param1 and param2, a pointer in param3. The
// stages of the pipeline and the front end declare the numbers of their own data messages, up to
// 801.
enum scan_msg_type : std::uint32_t {
    // To the scan task's queue, which the running scan reads.
    SMSG_CMDQ_DONE = 201,        // the last row that was expected is there
    SMSG_ADF_END_OF_PAGE = 202,  // nothing sends it
    SMSG_SCAN_STOPPED = 204,     // the lines have stopped
    SMSG_MECH_STATUS = 205,      // the new status
    SMSG_MECH_FAULT = 206,       // from the mechanism to itself: see scanmech_fault_msg()
    SMSG_CANCEL = 1010,

    // Requests, which the scan task serves one after another.
    SMSG_DEBUG = 203,  // the request and what it needs: see scandbg.h
    SMSG_POWER_UP = 207,
    SMSG_POWER_SAVE = 208,
    SMSG_MECH_IOCTL = 210,   // the device request; the answer is the same message
    SMSG_SCAN_START = 1004,  // the scanvar
    SMSG_POLL = 1011,        // the task calls scanmech_poll()

    // To the scan manager.
    SMSG_ADF_EVENT = 209,  // event, value; page positions go to the scan task's queue
    SMSG_CAL_START = 701,
    SMSG_CAL_DONE = 702,
    SMSG_SCAN_INIT = 1001,  // the hardware error, 0 when the scanner is ready
    SMSG_SCAN_READY = 1002,
    SMSG_SCAN_FAILED = 1003,  // the error
    SMSG_SCAN_END = 1005,     // the scanvar, which goes back to its owner

    // To the scan manager, which passes them on to the client: see scan_messages.h.
    SMSG_SCAN_SIZE = 1006,
    SMSG_PAGE_START = 1007,
    SMSG_PLANE_DATA = 1008,
    SMSG_PAGE_END = 1009,
    SMSG_DATA_BLOB = 1012,
};

// Marks those that go to the scan manager's mailbox, among the router's messages.
constexpr std::uint32_t from_scan_task = 0x80000000;
