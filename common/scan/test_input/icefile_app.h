// icefile_app.h: scans pictures that come from a host, or are made up, in place of what the sensor
// sees. For tests of the scan pipeline; see icefile_input.h.
#pragma once

void icefileapp_onetime_init();

// Gives the running scan a test pattern. Returns at once.
void icefile_run_internal_page_request();

// "scan icefile"
void scan_icefile_commands_init();
