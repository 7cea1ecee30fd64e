// status_display.h: how errors, prompts and notices look on the display.
#pragma once

#include "common/panel/display/panel_display.h"
#include "common/panel/status/panel_status.h"

struct status_screen {
    std::array<char, 64> top = {};  // UTF-8
    const char *bottom = "";
};

// The screen of an error. One without a text of its own is shown with the number of its state.
status_screen err_stsdisp(const ui_status_rec &status);

// The screen of a prompt that waits for the user, or of a notice that passes. Empty for a status
// that is neither.
status_screen sts_prompt_get(const ui_status_rec &status);

// Shows the question "Register GCP?". cloud_prompt.h waits for the answer.
void gcp_register_prompt();
