// scan_setup.h: makes a scan's settings of those that a host has sent, in three steps:
//
//     VerifySettings(), scanapp_create_scanvar(), setup_scan_params()
//
// The host's gamma, brightness, contrast and sharpness are only carried: a computer corrects the
// picture itself.
#pragma once

#include "common/scan/support/scan_errors.h"
#include "common/scan/to_host/scan_wire.h"

struct scanvar;

// What a host gets before it has set anything.
scan_job_settings_t scanapp_default_settings();

// SCANERR_INVALID_PARAM: a value is out of its range. None is clipped.
SCANERR VerifySettings(const scan_job_settings_t &settings);

// Replaces `sv`, which is null after a failure: SCANERR_INVALID_PARAM for an unknown type of scan,
// SCANERR_OUT_OF_MEMORY also for an unknown source. `is_phone` counts for remote scans only, whose
// pictures a computer corrects and a phone doesn't.
SCANERR scanapp_create_scanvar(const scan_job_settings_t &settings, bool is_phone, scanvar *&sv);

struct scan_setup_choice {
    bool flatbed_chosen = false;    // by the host, or because there is no feeder
    bool duplexscan = false;        // the user turns the sheets for their back sides
    bool started_from_adf = false;  // the feeder had paper
};

// Puts the settings into `sv`, and fills `choice`. Returns the first refusal of a setting.
SCANERR setup_scan_params(scanvar &sv, const scan_job_settings_t &settings,
                          scan_setup_choice &choice);
