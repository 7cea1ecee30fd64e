// scanlib_parts.h: for the sources of the scan library alone.
#pragma once

#include "common/scan/pipeline/pipe.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scan_msg.h"

constexpr std::uint32_t scanlib_sensor_bitmask = 1;  // the product's one sensor

// Marks a run of the library, and gives the messages of the scan to `client`, which may be null.
void scanlib_begin_run(scan_callback client);
void scanlib_end_run();

// Makes the area as high as the pipeline needs it. Returns the rows that go in and come out.
pipe_rows wrangle_pixel_area(scanvar &sv);

// Runs the test source that the test flags name, in place of the sensor.
constexpr std::uint32_t scanlib_test_sources =
    SCAN_CONFIG_ICEFILE | SCAN_CONFIG_PIPENET | SCAN_CONFIG_FAKESCAN;
SCANERR scanlib_run_test_source(std::uint32_t flags);
