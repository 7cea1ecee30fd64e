// pipenet.h: lets PIE read its rows from the network in place of PIC. A pipeline that is started
// with PIPE_FLAG_NETREAD does so, which no command asks for.
//
// The printer listens on port 50420 for PIE's read channel 0, and on the next two for the others.
// A host connects to each, and sends the rows of its plane, with 16 or 8 bits a pixel and nothing
// between them. A thread receives them, and reports each full buffer to the scan task.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/scan_msg.h"

// Listens, and returns at once. SCANERR_NO_ENTRY: a port can't be opened. SCANERR_OUT_OF_MEMORY: a
// channel has no buffer. pipenet_close() follows in any case.
SCANERR pipenet_open(std::span<const std::uint8_t> channels, std::uint32_t rows,
                     std::uint32_t rows_per_buffer, std::uint32_t bytes_per_row);
// Ends the thread: no more messages come.
void pipenet_stop();
// Ends the thread and the connections.
void pipenet_close();
// For the pipeline's message loop: returns whether the message was from here, and hands its rows to
// PIE. A host that ends its stream early cancels the scan.
bool pipenet_handle(const scan_msg_t &message);
// The same after a cancel, but frees the rows.
bool pipenet_discard(const scan_msg_t &message);
// Takes a buffer that PIE has read, to fill it again.
void pipenet_return(icebuf *&buffer);
