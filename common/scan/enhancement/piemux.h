// piemux.h: the multiplexer that lets two sensors take turns with PIE. When the other sensor has
// rows, a turn ends after more than ten read strips, of all planes together, or when no rows are
// left. With one sensor it stays closed, and passes everything on to piems_dma.h.
//
// All of this runs in the scan task.
#pragma once

#include <cstdint>

#include "common/scan/buffers/icebuf.h"
#include "common/scan/support/scan_errors.h"

void piemux_onetime_init();
void piemux_open();
void piemux_close();
// Both sensors begin at the place in the page that the scaler was given.
void piemux_start();

// Takes over a buffer with rows for PIE. With two sensors, bit 0 of the channel that it comes from
// says whose it is.
void piemux_add_ready(std::uint8_t source_channel, icebuf *&addme);
// Answer the messages of piems_dma.h, and return what piemux_schedule() does.
SCANERR piemux_rdma_strip_done(std::uint8_t sensor_num, std::uint8_t channel);
SCANERR piemux_wdma_strip_done(std::uint8_t sensor_num, std::uint8_t channel);
// Ends the active sensor's turn when it is time. While PIE still has strips, it only keeps new ones
// back, and a later call ends the turn. SCANERR_NO_ENTRY: it isn't time.
SCANERR piemux_schedule();
// Gives the buffers that wait for their sensor's turn back to PIC's write DMA.
void piemux_flush();

void piemux_dump();
