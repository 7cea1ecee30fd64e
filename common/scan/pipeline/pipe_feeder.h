// pipe_feeder.h: follows the sheets through the document feeder while their rows come in.
//
// It counts the rows since the scan began. An edge that the sensor before the scan line reports
// becomes a marker for the cutter (pipe_cutter.h), some rows later. The document ends when no sheet
// has come for 7 2/3 inch and the tray is empty; a sheet that was not picked is tried again.
//
// For the pipeline's message loop. A function that returns a result ends the scan: SCANERR_NONE at
// the document's end. Without one the scan goes on.
#pragma once

#include <cstdint>
#include <optional>

#include "common/scan/support/scan_msg.h"

using pipe_end = std::optional<SCANERR>;

void pipe_feeder_start();
// For each buffer of PIC's first channel: the paper has moved on by so many rows.
pipe_end pipe_feeder_advance(std::uint32_t rows);
// Takes an SMSG_ADF_EVENT.
pipe_end pipe_feeder_event(const scan_msg_t &message);
// The mechanism stands and is ready: after a pause between two sheets, feeding goes on.
pipe_end pipe_feeder_resume();
// Whether the feeder stands between two sheets for want of memory.
bool pipe_feeder_lacks_memory();
