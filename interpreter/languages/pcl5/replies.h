// replies.h: what the inquiries of status readback share.
//
// An answer is lines that end with CR LF, from "PCL" to a form feed.
#pragma once

#include <span>

enum HPlocation {
    LOCATION_INVALID,
    LOCATION_SELECTED,
    LOCATION_ALL,
    LOCATION_INTERNAL,
    LOCATION_DOWNLOADED,
    LOCATION_CARTRIDGE,
    LOCATION_UNDEFINED,
    LOCATION_ROM,
};

enum HPlocationUnit { UNIT_ALL, UNIT_TEMPORARY, UNIT_PERMANENT };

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
