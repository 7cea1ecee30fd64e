// smech.h: what the scanner asks of the product's mechanism beside scanmech.h. The product defines
// these functions.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

// Registers the product's mechanism, or the null mechanism.
void scanplat_init_mech();
// Whether scanplat_init_mech() takes the null mechanism. For tests that need no moving parts: the
// scanner then starts much faster.
void scanplat_use_null_mech(bool on);
// Makes the scanner's pins and its clock ready.
void scanplat_init_scan_gpio();

// How far the scanner's start-up has come. The mechanism moves the carriage accordingly.
enum smech_flag_state : std::uint8_t {
    smech_marks_not_found,
    smech_marks_found,       // so the place of the white strip is known
    smech_after_dummy_scan,  // the carriage stands over the white strip
    smech_analog_done,       // offsets and gains are calibrated
};
smech_flag_state smech_get_flag_state();
void smech_set_flag_state(smech_flag_state state);

// Brings the carriage to its stop, which is position 0. SCANERR_HARDWARE when it isn't found.
SCANERR smech_move_to_home();

// Lets the feeder's motor slow down, and waits until it stands.
void smech_stop_adf_motor();

// The scan ends for want of memory: what is in the feeder's tray, or just picked, stays there.
// After other failures, and when somebody cancels the scan, all documents come out.
void smech_keep_documents();

// Copy layouts place the pages after a job's first one differently on the glass, and have margins
// of their own in the feeder. The copier sets the layout, and sets it back at the end of its job.
enum smech_copy_layout : std::uint8_t {
    smech_plain,
    smech_two_in_one,    // two documents on a sheet
    smech_id_half_page,  // both sides of a card
};
void smech_set_copy_layout(smech_copy_layout layout);
