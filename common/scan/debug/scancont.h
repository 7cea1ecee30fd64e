// scancont.h: scans for tests, without a client: one, or one after another until somebody stops it.
// The rows are thrown away.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// Scans an A4 page in grey at 300 dpi, and returns when the scan is over. Not for the scan task's
// own thread. An error means that no scan could begin: one that fails is only reported on the
// console.
SCANERR scantask_test_run();

constexpr std::int32_t scan_without_end = 0;
// Scans so many times, a second apart, in a thread of its own. Ends early when a scan can't begin.
// Does nothing while such a test runs already.
void scan_continuous_start(std::int32_t iterations);
// The scan that runs is still finished.
void scan_continuous_stop();

struct scan_continuous_state {
    bool running;
    std::int32_t iterations;  // as it was started
    std::int32_t total;       // scans done
};
// All 0 while no test runs.
scan_continuous_state scan_continuous_status();
