// scanlib_parts.h: for the sources of the scan library alone.
#pragma once

#include "common/scan/pipeline/pipe.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scan_msg.h"

// Between these two a scan runs, for scanlib_is_scanning() too, and `client` gets its messages. It
// may be null.
void scanlib_begin_run(scan_callback client);
void scanlib_end_run();

// Makes the area as high as the pipeline needs it. Returns the rows that the sensor delivers, and
// those that PIE uses.
pipe_rows wrangle_pixel_area(scanvar &sv);

// The flags of scan_config.h that put something else in place of the sensor.
constexpr std::uint32_t scanlib_test_sources =
    SCAN_CONFIG_ICEFILE | SCAN_CONFIG_PIPENET | SCAN_CONFIG_FAKESCAN;
// Runs the whole scan from the source that the flags name.
SCANERR scanlib_run_test_source(std::uint32_t flags);
