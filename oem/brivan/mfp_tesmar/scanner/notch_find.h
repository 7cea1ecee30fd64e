// notch_find.h: finds the black mark beside the glass, from which every place on the bed is
// measured.
#pragma once

#include "common/scan/support/scan_errors.h"

// The mark's edges in a scan of 600 dpi that begins at notch_scan_line (bed.h).
struct notch_place {
    unsigned upper;  // the first row with the mark
    unsigned right;  // the first pixel after the mark: left margins are counted from here
};

// Scans the bed around the mark, without calibration, and leaves the carriage where the scan ended.
// SCANERR_NO_ENTRY: the scan shows no mark.
SCANERR smech_notch_find(notch_place &place);
