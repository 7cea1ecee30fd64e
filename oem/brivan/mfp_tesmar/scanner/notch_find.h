// notch_find.h: finds the black mark beside the glass, from which every place on the bed is
// measured.
#pragma once

#include "common/scan/support/scan_errors.h"

struct notch_place {
    unsigned upper;  // rows of 600 dpi from the scan's begin to the mark's upper edge
    unsigned left;   // pixels of 600 dpi to its left edge
};

// Scans the bed around the mark, without calibration. Begins with the carriage at home, and leaves
// it behind the mark.
SCANERR smech_notch_find(notch_place &place);
