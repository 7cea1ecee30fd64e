// replies.h: what the inquiries of status readback share.
//
// An answer is lines that end with CR LF, from "PCL" to a form feed.
#pragma once

#include <span>

// Values of ESC * s # T, which LOCTYPE in an answer has, too.
enum HPlocation {
    LOCATION_INVALID = 0,
    LOCATION_SELECTED = 1,
    LOCATION_ALL = 2,
    LOCATION_INTERNAL = 3,
    LOCATION_DOWNLOADED = 4,
    LOCATION_CARTRIDGE = 5,
    LOCATION_UNDEFINED = 6,
    LOCATION_ROM = 7,
};

// Values of ESC * s # U, and of LOCUNIT.
enum HPlocationUnit { UNIT_ALL = 0, UNIT_TEMPORARY = 1, UNIT_PERMANENT = 2 };

// How an inquiry ends, once it has sent the lines that it has.
enum HPreplyError {
    REPLY_COMPLETE = -1,
    REPLY_NONE,  // there is nothing to report
    REPLY_INTERNAL_ERROR,
    REPLY_INVALID_LOCATION,
    REPLY_INVALID_ENTITY,
    REPLY_INVALID_UNIT,
};

// Sends a piece of an answer, of at most 127 characters, and waits until the channel has taken it.
void PCLMsgOut(const char *format, ...) __attribute__((format(printf, 1, 2)));

// Whether the location and unit that the job has set include what was downloaded as permanent, or
// else as temporary.
bool HPLocationHasDownload(bool permanent);

// Sorts the list, and sends it as the line KEY="8U,10U".
void HPSendSymbolSets(const char *key, std::span<int> sets);

// Sends the lines that select the fonts in the location. With `extended`, also their names, and the
// numbers that PJL has for them.
HPreplyError HPInfoFonts(bool extended);
