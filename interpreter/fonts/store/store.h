// store.h: the inside of the font store, for the sources of store, characters and text.
#pragma once

#include <cstdint>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/store/font.h"
#include "interpreter/fonts/trace.h"

// A new record in the table, with its ID and StatUsed: under the numeric ID, whose font is deleted,
// or with NO_NUMERIC_ID under the lowest free ID. Null without memory or a free ID.
FONT *PDIfcreate(std::uint16_t numericID = NO_NUMERIC_ID);
void PDIfdestroy(FONT *font);                         // frees it, whatever refers to it
void PDIfsetName(FONT *font, std::string_view name);  // cut off, and without leading blanks

// New fonts, or null like PDIfcreate(). A scalable font takes over the handle, also on failure.
FONT *PDIfaddBitmap(const PDIbitmapHeader &header, FontOrigin origin,
                    std::uint16_t numericID = NO_NUMERIC_ID);
FONT *PDIsfadd(FRSfonthandle handle, const FRSfontinfo &info, FontOrigin origin,
               std::uint16_t numericID = NO_NUMERIC_ID);
FONT *PDIsfclone(const FONT &source);

// The selection traits and the metrics, without characters, IDs and handles.
void PDIfcopyTraits(const FONT &source, FONT &copy);

// The initials of a font's name, then `size`, then the angle where there is room for it.
PDIfontName PDIfshortName(const PDIfontName &name, const char *size, PDIrotation rotation);

// The fonts that are neither resident nor under a numeric ID. All derived fonts and copies are
// among them.
inline PDIfonts PDIunnumberedFonts()
{
    return {PDIfirstSoftID(), NUMERIC_BASE_ID};
}

// The font that a derived font was made from; any other font itself.
FONT *PDIfbase(FONT *font);

// The bitmap font (or its base) as it lies in this layout: the base itself, or a derived font,
// which is made if necessary. Null without memory. The caller makes it current before it allocates
// again.
FONT *PDIfderive(FONT *font, PDIbitmapLayout layout);

// The instance of a scalable font for the direction and for PDI1's size, text path, oblique flag
// and weight. Null without memory. The caller makes it current before it allocates again.
SFONT *PDIsfderive(FONT *font, PDIrotation direction);

// Makes a rendered character ready for a cache: gives it a record if it is blank, its set width,
// and the offsets of a bitmap font whose text runs in `direction`. Null without memory, and for a
// set width that is too large.
RefPtr<DLCharacter> PDIsfbuildchar(FRSchar character, PDIrotation direction);

// How the scaler renders the current scalable font: by PDIsf, or by the matrix of PDIsfmake() while
// PDIsf is null.
const FRSsetting &PDIsfsetting();

// These return whether they have freed anything.
bool PDIfdelunused();      // the derived fonts but the current one
bool PDIsfdelunused();     // the instances but PDIsf; when there are none, the characters of PDIsf
bool PDIsfdelallunused();  // the current instance too; PDIsf becomes null

struct PDIdiscarded {
    int instances, characters;
};

// Frees the font's instances but `spared`. PDIsf becomes null if it is among them.
PDIdiscarded PDIsfdiscard(FONT *font, const SFONT *spared = nullptr);

void PDI1resetSymbolSet();  // to ASCII

// Print to the console. For developers, who call them from a debugger.
void PDIfdump(const FONT *font);
void PDIfdumpCache(const FONT *font, bool headerOnly);
void PDIfdumpAll();
void PDIfdumpCurrent();
void PDIfdumpID(int id);
void PDIfdumpKind();
void PDIsfdumpInstance(const SFONT *instance);
void PDIsfdumpCurrent();
