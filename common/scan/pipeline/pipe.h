// pipe.h: the scan pipeline: it carries the rows of one scan from the sensor through the blocks of
// the chip to the scan's client, as the scanvar on top of the stack asks for.
//
//     pipe_start(), then launch the command queue, then pipe_wait(), and in the end pipe_close()
//
// After a start that failed, pipe_cancel() takes the place of the steps between. All runs on the
// scan task. The client gets its messages from here (see scanlib.h).
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"
#include "common/scan/support/scan_errors.h"

enum pipe_flag : std::uint32_t {
    PIPE_FLAG_NONE = 0,
    PIPE_FLAG_HOLD_PIC_BUFFERS = 0x02,  // for calibration: see pipe_get_held_buffers()
    PIPE_FLAG_ONE_BUFFER = 0x04,        // a buffer takes all rows
    PIPE_FLAG_NETREAD = 0x10,           // rows come from the network
    PIPE_FLAG_NO_CMDQ = 0x20,           // rows don't come from the sensor
};

SCANERR pipe_onetime_init();

// For `expected_rows` rows of the scan's area: the rows that the sensor has to deliver, and those
// that PIE uses of them. For scans with PIE.
struct pipe_rows {
    std::uint32_t scanner, pie;
};
pipe_rows pipe_calc_rows(std::uint32_t expected_rows);

// Opens the stages, and tells the client the size of the pages. `flags` has bits of pipe_flag.
SCANERR pipe_start(std::uint32_t pixels_per_row, const pipe_rows &rows, std::uint32_t flags);
// Returns when the page or, from the feeder, the last sheet is scanned. SCANERR_CANCELLED: a cancel
// ended it. After any error the stages have stopped.
SCANERR pipe_wait();
// Stops the stages, and frees the buffers that are on their way.
void pipe_cancel();
void pipe_close();

// Whether a scan from the feeder goes on only for the last rows of its last sheet. An open cover
// does it no harm then. Any thread may ask.
bool pipe_has_all_sheets();

// The raw rows of a pass with PIPE_FLAG_HOLD_PIC_BUFFERS, as icebufs. pipe_close() frees them.
ATLISTENTRY &pipe_get_held_buffers();

// Chooses the stage whose rows also go to a host in the network, for developers. HP is the halftone
// stage. Returns the previous one.
enum pipe_tap : std::uint8_t { PIPETAP_NONE, PIPETAP_PIC, PIPETAP_PIE, PIPETAP_HP, PIPETAP_CUTTER };
pipe_tap pipe_set_pipetap(pipe_tap tap);
