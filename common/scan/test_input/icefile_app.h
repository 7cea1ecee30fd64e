// icefile_app.h: scans pictures that come from a host, or are made up, in place of what the sensor
// sees. For tests of the scan pipeline; see icefile_input.h.
#pragma once

// Starts the thread that serves the hosts.
void icefileapp_onetime_init();

// Has the running scan take a test pattern. Returns at once.
void icefile_run_internal_page_request();

// Registers the debug command "scan icefile".
void scan_icefile_commands_init();
