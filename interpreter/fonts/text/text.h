// text.h: prints PCL 5's text at the cursor: spacing, the right margin and underlining.
//
// Lengths are in piu (1/7200 inch).
#pragma once

#include <optional>

#include "interpreter/graphics/page/page_state.h"

// What a character that is centred in a fixed cell underlines, along the print direction.
struct PDItextCell {
    int start, width;
};

// Prints a code of the current font, or CHAR_BLANK, and advances. A character that the font lacks
// advances like a blank, or with `ignoreMissing` not at all. Beyond the right margin nothing is
// drawn, but the cursor advances. True when something was drawn.
bool PDIprintchar(int code, bool ignoreMissing = false, std::optional<PDItextCell> cell = {});

// How far a character reaches: not at all for a blank in a proportional font, and by the HMI (the
// advance of a blank) when the font lacks it. With `hmiForFixed`, all characters of a fixed-pitch
// font are as wide as the HMI.
int PDIcharwidth(int code, bool hmiForFixed);

// Moves in the print direction as a blank would, underlining included.
void PDIfatspace(int amount);

// Sets the cursor and prints; missing characters are ignored. At most 299 characters.
void PDIprintfAt(int x, int y, const char *format, ...) __attribute__((format(printf, 3, 4)));

// PDI_FIXEDSPACE sets the HMI to `spacing`. With another mode, or a negative spacing, the font
// gives the HMI.
void PDIspacingmode(PDIspacing mode, float spacing = -1);
void PDI1spacingFromFont();  // takes the HMI from the current font, unless it was set

int PDI1gridHMI();      // rounded to whole PCL units, unless it was set
int PDI1gridAdvance();  // the same for the advance of the last character

// Keep the HMI and the last advance while something else is printed. There is one place for them.
void PDI1saveAdvance();
void PDI1restoreAdvance();

constexpr int PDI_NO_MARGIN = -1;
void PDIsetrmargin(int margin);  // from the edge where lines begin; 0 stands for the opposite edge

PDIrotation PDI1textDirection();  // the print direction, as it lies on the device

enum PDIunderlineKind {
    UNDERLINE_OFF,
    UNDERLINE_FIXED,
    UNDERLINE_FLOATING_DOUBLE,
    UNDERLINE_FLOATING,
    UNDERLINE_FLOATING_NOW,  // its depth is taken from the current font at once
    UNDERLINE_FIXED_DOUBLE,
    UNDERLINE_FLOATING_DOUBLE_NOW,
};

void PDIunderline(PDIunderlineKind kind);
void PDIunderspace(bool on);  // whether blanks are underlined

void PDI1resetTextState();  // forgets the open run of underlining, and the last advance

// Prints the pages that list all fonts. It resets the page environment first.
void PDIfontList();
