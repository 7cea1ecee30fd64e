// feeder.h: moves of the document feeder outside of scans.
#pragma once

#include "common/scan/support/scan_errors.h"

void feeder_init();

// Takes out every sheet that is in the feeder or its tray. SCANERR_ADF_JAM when one gets stuck.
SCANERR smech_brivan_clear_adf();

// Takes out the sheet that is being scanned, and leaves the tray to the user, with the sheet that
// has been picked meanwhile. SCANERR_ADF_JAM when one gets stuck.
SCANERR smech_brivan_keep_tray();

// Returns a sheet to the tray that the feeder has begun to pick. If paper lies at the sensor
// before the scan line afterwards, a sheet was on its way out. That is reported as a jam, but isn't
// an error of the move.
SCANERR adf_revise_piece_back();
// The same for other threads. Does nothing while the scanner works.
void smech_adf_piece_back_request();
// Waits until such a move is over.
void smech_wait_for_piece_back();

// A sheet is stuck: sets the feeder's error, and tells the observers of the scanner.
void smech_report_jam();
