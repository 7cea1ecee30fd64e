// eject.h: the end of a page, and the printer reset.
#pragma once

enum HPejectKind {
    EJECT_PLAIN,
    EJECT_FORM_FEED,  // the control code: the line termination mode may add a carriage return
    EJECT_RETURN,     // with a carriage return
};

// Plays the overlay, ejects the page and puts the cursor on the first line. `traced` only shows in
// the trace.
void HPFormFeed(HPejectKind kind = EJECT_PLAIN, bool traced = false);

// The same if the page has marks. True when it had.
bool HPEjectMarkedPage(HPejectKind kind = EJECT_PLAIN, bool traced = false);

// A `full` reset deletes temporary fonts, macros and symbol sets too.
void HPReset(bool full);

// ESC E: ejects a marked page and resets in full. Macros can't do that.
void HPEscapeE();
