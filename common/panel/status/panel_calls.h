// panel_calls.h: what the panel's status, lamps and timers ask of its screens and of the system
// interface, which define these.
#pragma once

#include "common/pages/status/panel_notices.h"

// What the printer last told of the tray.
tray_paper_change ui_tray_paper_sts_get();

// Whether a computer scans with WSD.
bool ui_sys_scan_wsd_running();

// Whether a copy waits for more originals by itself: of an ID card, or several pages on one sheet.
bool panel_copy_needs_sides();
// Shows for which side the copy waits, or how many pages it has.
void panel_copy_show_prompt();

// The engine has been warm since the start.
bool ui_sys_warmup_flag_get();

// The user's answer to a registration with the cloud print service.
int gcpp_oem_registration_confirm();
int gcpp_registration_cancel();
