// current_font.h: the font that PCL 5 and HP-GL/2 print with, and its characters.
#pragma once

#include <cstdint>
#include <optional>

#include "interpreter/fonts/store/font.h"

extern FONT *PDIf;    // the record of PDI1.fontNumber: for a bitmap font often a derived one
extern SFONT *PDIsf;  // its instance; null for a bitmap font, and after PDIsfmake()

// Makes the font current at the present size and direction, with the present symbol set and with
// its own spacing. False when there is no such font.
bool PDIfselect(int id);

// Activates the current font again. Without memory the page is dropped, and at last FALLBACK_FONT
// is taken. False when there isn't even that.
bool Recalc();

void PDI1scalefont(float size);  // 1/40 point; for the current font, which is scalable
void PDItrotate(PDIrotation direction);

// For two-byte scalable fonts. They take effect with the next activation.
void PDI1setTextPath(int path);  // 1 is vertical
int PDI1getTextPath();
void PDI1setObliqueWeight(bool oblique, int weight);

// Selects the symbol set of the codes that follow: its row in SymSetTabs, and its value.
void PDIcharacterset(CHARSET setIdx, int symbolSet);

// Translates a code for the current font: to its own code, to a marker (symbol_sets.h), or
// to -u for the Unicode character u of another font.
std::int32_t PDI1xlat(int code);

struct PDIsymbolSetState {
    CHARSET index = CSET_ASCII;  // as asked for
    int value = SYMSET_ASCII;
    PDIfontType type = FONT_INTERNAL;  // of the set that is in force
};
const PDIsymbolSetState &PDIcurrentSymbolSet();

struct PDIfontChar {
    RefPtr<DLCharacter> record;  // null when nothing is printed for the code
    std::int32_t mapped;         // the translated code, or a marker
};
PDIfontChar PDIfchar(int code);

// From the pixel of the cursor to the top left one of a character, along the device's axes.
PDIipoint PDIcharCorner(const DLCharacter &character);

// The rest is for HP-GL/2's labels. Vectors are in device pixels.

// The glyph's offset is from the position of the cursor. A blank may have no record.
struct PDIfoundChar {
    RefPtr<DLCharacter> record;
    PDIglyph glyph;
};
std::optional<PDIfoundChar> PDI1findchar(int code);  // none when the font lacks it

// Uses the current scalable font under any matrix, until the next activation. The matrix maps the
// em to points along the device's axes, with y upward on both sides.
void PDIsfmake(const PDImatrix &matrix);

struct PDIcharMetrics {
    PDIpoint width, leftBearing, rightBearing;
};

FRSresult PDI1metrics(int code, PDIcharMetrics &metrics);

// A character of a scalable font, as FRSoutline() and FRSripchar() give it.
FRSresult PDI1outline(int code, FRSchar &character);
FRSresult PDI1imagechar(int code, FRSchar &character);
