// soft_fonts.h: fonts by the IDs that the job has given them.
#pragma once

#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/state.h"

// What the alphanumeric ID command (ESC & n # W) does with the string in its data.
enum HPstringOperation {
    HP_SET_FONT_ID = 0,
    HP_ASSOCIATE_FONT = 1,
    HP_SELECT_PRIMARY = 2,
    HP_SELECT_SECONDARY = 3,
    HP_SET_MACRO_ID = 4,
    HP_ASSOCIATE_MACRO = 5,
    HP_DISSOCIATE_FONT = 20,
    HP_DISSOCIATE_MACRO = 21,
    HP_SELECT_MEDIA = 100,  // ends the page; the medium stays the same
};

// Null when there is none. `withAlias`: a font that has a name is also found by its other ID.
FONT *HPFindFontByID(const HPID &id, bool withAlias = false);

// Gives the request the font with this ID, or the one that suits it best when that font can't print
// its symbol set. Nothing changes when there is no such font.
void HPSelectFontByID(const HPID &id, HPFontDesc &request);

// Deletes the downloaded font with the current ID.
void HPDeleteFont();

// The number under which the font store is to add a font with the current ID.
std::uint16_t HPNumericFontID();

// Gives a font that was just added the current ID. False for NO_FONT, and without memory: the
// font is deleted again then.
bool HPAssignFontID(int fontIndex);

void HPDropFontAliases();  // of all named fonts
