// scancont.h: scans for tests, without a client: one, or one after another until somebody stops it.
// The rows are thrown away.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// Scans an A4 page in grey at 300 dpi. Not for the scan task's own thread. A scan that fails is
// only reported on the console.
SCANERR scantask_test_run();

// Scans so many times, a second apart, or without end for 0. Does nothing while such a test runs
// already.
void scan_continuous_start(std::int32_t iterations);
// The scan that runs is still finished.
void scan_continuous_stop();

struct scan_continuous_state {
    bool running;
    std::int32_t iterations;
    std::int32_t total;  // scans done
};
// All 0 while no test runs.
scan_continuous_state scan_continuous_status();
