// scan_start.h: what the panel's scans ask of the scanning services. They read the choices from
// scan_choices.h.
#pragma once

// Asks the computer at the USB cable to scan. Returns false when it can't be reached.
bool panel_scan_push();
// The computer hasn't answered. If it begins the scan later, that takes one page from the glass.
void panel_scan_forget_push();
// Scans to the mailbox or server that is chosen, and returns false when it can't be reached.
// Returns true, too, when the user has given up meanwhile with the STOP key.
bool panel_scan_send();
