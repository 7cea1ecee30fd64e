// fakescan.h: a made page in place of the sensor's, for tests of all that comes after the scanner.
//
// It has the size and the format that the current scan asks for, but at most the rows of an A4 page
// at 300 dpi. All is white (255), but for the edges and the first row of each strip of 16 rows,
// which are 0. With 24 bits a pixel the first six strips are red, green, blue, cyan, magenta and
// yellow.
#pragma once

#include "common/scan/support/scan_errors.h"

// Sends the page to the scan's client. SCANERR_CANCELLED: a cancel ended it early.
// SCANERR_INVALID_PARAM: its rows would be too long, and nothing was sent.
SCANERR fakescan_run();
