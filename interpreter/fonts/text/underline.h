// underline.h: the run of underlining that text extends, for the sources of this folder.
//
// The run is drawn when something ends it (PDI1flushUnderline()), so that a floating underline can
// lie as deep as the deepest font in it asks.
#pragma once

// After text was printed from `start` to `end`: dots of the logical page along the print direction.
// Text without ink counts only while blanks are underlined (PDIunderspace()).
void PDI1extendUnderline(int start, int end, bool hasInk);

// To be called when the font changes. Ends the run, unless it floats.
void PDI1underlineFontChanges();

void PDI1resetUnderline();
