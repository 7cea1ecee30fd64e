// scan_start.h: what the panel's scans ask of the scanning services. They read the choices from
// scan_choices.h.
#pragma once

// Asks the computer at the USB cable to scan. Returns false when it can't be reached.
bool panel_scan_push();
// The computer hasn't answered: it is too late now.
void panel_scan_forget_push();
// Scans to the mailbox or server that is chosen, unless STOP is pressed before that answers.
// Returns false when it can't be reached.
bool panel_scan_send();
void panel_scan_cancel();
