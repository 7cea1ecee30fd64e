// pietest.h: self-tests of PIE, which run on the scan task. A fault of the hardware halts.
// Afterwards the block is reset, and the next scan programs it.
#pragma once

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// Reset values, and the memories of the colour statistics. Always returns SCANERR_NONE.
SCANERR pie_run_tests();

// --- no command starts these

// The tables of bit depth enhancement (BDE), colour spaces (CSC) and tones (TCNS) hold what is
// written.
void pie_bde_test_memory();
void pie_csc_test_memory();
void pie_tcns_test_memory();
// Rows through the read and write channels, with all stages in bypass. Samples of 8 or 16 bits go
// in, pixels of the format `pieout` come out. SCANERR_OUT_OF_MEMORY when memory is short.
SCANERR pie_dma_test(scan_cmode cmode, std::uint32_t bits_per_pixel, scan_pieout pieout);
