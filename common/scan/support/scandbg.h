// scandbg.h: debug requests, which run on the scan task between scans.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// The request, in param1 of SMSG_DEBUG; what it needs is in param2 and param3.
enum scan_dbgmsg : std::uint32_t {
    SCAN_DBGMSG_AFE_DUMP = 1,
    SCAN_DBGMSG_SCIF_DUMP = 2,
    SCAN_DBGMSG_PIC = 3,         // param2: the code for pic_debug()
    SCAN_DBGMSG_NOTCHFIND = 4,   // see scanmech_notchfind()
    SCAN_DBGMSG_SET_IP = 5,      // param2: where the pipeline's debug taps send their rows
    SCAN_DBGMSG_POST = 7,        // the mechanism's self-test
    SCAN_DBGMSG_TEST = 8,        // param2: a scan_test_id
    SCAN_DBGMSG_CONFIG = 9,      // param2: the switches of scan_config.h
    SCAN_DBGMSG_USER = 0x10000,  // the first that scandbg_next_msgid() gives
};

// Calls the request's handler.
void scan_do_debug_msg(std::uint32_t request, std::uint32_t param2, void *param3);

// --- requests that modules serve: up to 32. Further handlers are dropped.

using scan_debug_handler = SCANERR (*)(std::uint32_t request, std::uint32_t param2, void *param3);
// A new request number, for a module's own request. There are a hundred.
std::uint32_t scandbg_next_msgid();
// `id` is such a number, or one of scan_dbgmsg.
void scandbg_register_user_debug(std::uint32_t id, scan_debug_handler handler);

struct scandbg_register {
    const char *name;
    std::uint32_t value;
};
// Prints registers, four to a line.
void scandbg_print_regs(const scandbg_register *registers, int count);
