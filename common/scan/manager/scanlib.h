// scanlib.h: runs one scan, on the scan task's thread.
//
// scanlib2_setup_and_run() is a whole scan. Calibration passes and tests use its inner steps,
// between their own scanmech_prepare() and scanmech_done(), with their scanvar on the
// scan task's own stack (scanvar_push()):
//
//     scanlib2_setup();  scanlib2_run(flags);  scanlib2_done();
//
// A setup that fails cleans up by itself. After any other, scanlib2_done() must follow.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_msg.h"

struct scanvar;

// Clears the pointer when the client got its scanvar back with SMSG_SCAN_END. Otherwise the caller
// keeps it. An error may also come after that message, from the mechanism on its way back.
SCANERR scanlib2_setup_and_run(scanvar *&sv);

SCANERR scanlib2_setup();
// Takes the flags of pipe.h. SCANERR_CANCELLED when somebody has stopped it.
SCANERR scanlib2_run(std::uint32_t pipe_flags);
void scanlib2_done();

// Whether a scan, or a pass for calibration, runs. Any thread may ask.
bool scanlib_is_scanning();

// Cancels the running scan. For its own parts, on the scan task.
void scanlib_cancel_self();

// --- what the client of the running scan gets. A `page_side` is 0, or 1 for the back of a sheet.

struct scan_page_size;
struct scan_rows;

// Hands a message over, with what it points to. Halts when the scan has no client.
SCANERR scanlib_send_client_msg(const scan_msg_t &message);
void scanlib_msg_scan_size(const scan_page_size &size);
void scanlib_msg_page_start(std::uint8_t page_side);
// Takes the data over, and clears the pointer.
void scanlib_msg_plane_data(scan_rows &rows);
void scanlib_msg_page_end(std::uint8_t page_side);
