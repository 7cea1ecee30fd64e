// scanlibtest.h: scans for tests, on the scan task itself.
#pragma once

#include "common/scan/support/scan_errors.h"

// Grey and colour at each resolution: a small area as a whole scan, and a strip step by step.
// Returns the first error.
SCANERR scanlib2_test();
// Starts one scan through the scan task's queue, and returns SCANERR_NONE at once.
SCANERR scantask_test_start();
