// scantest.h: the scanner's self-tests by number, and those of the image sensor. The debug command
// "scan test NAME" starts them; they run on the scan task, in place of a scan, until they pass,
// halt, or are cancelled.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

enum scan_test_id : std::uint32_t {
    SCANTEST_SENSOR = 3101,
    SCANTEST_FINGER,
    SCANTEST_SCANLIB,
    SCANTEST_SCANDS,
    SCANTEST_SCANTASK,
    SCANTEST_PIC,
    SCANTEST_SCANVARS,
    SCANTEST_CISX,
    SCANTEST_ICETEST,
    SCANTEST_PIE,
    SCANTEST_AFE,  // the front end has no test, so the number is free
};

// Modules add their tests at the start; a later one replaces that of the same id. A test returns an
// error only when it couldn't run.
using scan_test = SCANERR (*)();
void scantest_register(scan_test_id id, scan_test test);

// Registers the tests of this folder, and serves the requests for all. Always returns SCANERR_NONE.
SCANERR scantest_onetime_init();

// How long a test waits for the next rows.
constexpr std::int32_t scantest_wait_usec = 5'000'000;

// The sensor's test, and no other: four runs of 100 lines, which deliver no pixels.
SCANERR scantest_run_all_tests();
// Keeps the sensor running until it is cancelled. "fingertest_dpi" and "fingertest_cmode" in the
// scan data store choose resolution and colour mode.
SCANERR scantest_run_finger_test();
// Four runs whose pixels go to memory. No command starts them. SCANERR_TIMEDOUT: rows are missing.
SCANERR scantest_with_data();
