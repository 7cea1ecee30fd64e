// ui_sys_scan.h: turns what the scanner and the scanning services do into states of the module
// "scan", and takes the user's answers back.
#pragma once

#include <cstdint>

// The user's answer when a scan asks for the next page: "ok" or "done". Others only end the
// question. Returns 1.
int scan_process_user_feedback(const char *answer);
// The same for a scan to a file. "cancel" cancels that, or a scan with WSD. Returns 1.
int scantofile_process_user_feedback(const char *answer);

// Whether a computer scans with WSD.
bool ui_sys_scan_wsd_running();
// The scanner works, or something keeps it from working.
bool ui_sys_scan_is_busy();
// Paper lies in the document feeder.
bool ui_sys_scan_adf_paper();

void ui_sys_scan_post_idle();

void ui_sys_scan_init();
