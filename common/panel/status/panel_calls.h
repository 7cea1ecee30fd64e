// panel_calls.h: what the panel's status asks of the copy screens, which define these.
#pragma once

// Whether a copy waits for more originals by itself: of an ID card, or several pages on one sheet.
bool panel_copy_needs_sides();
// Shows for which side the copy waits, or how many pages it has.
void panel_copy_show_prompt();
