// font_selection.h: the primary and the secondary font request, and the font that suits one best.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "interpreter/fonts/store/font.h"

constexpr int HP_QUARTER_POINT = FONT_UNITS_PER_POINT / 4;
constexpr int HP_BOLDEST = 7;  // stroke weights go from minus this to this

// Between font units and the units of commands and settings.
constexpr int HPWidthOfPitch(int charactersIn100Inches)
{
    return FONT_UNITS_PER_INCH * 100 / charactersIn100Inches;
}

constexpr int HPHeightOfSize(int hundredthsOfPoint)
{
    return hundredthsOfPoint * (FONT_UNITS_PER_POINT / 100);
}

constexpr double HPCharactersPerInch(int width)
{
    return double{FONT_UNITS_PER_INCH} / std::max(width, 1);
}

constexpr double HPPoints(int height)
{
    return double(height) / FONT_UNITS_PER_POINT;
}

struct HPFontTraits {
    std::int32_t symSet = SYMSET_ROMAN8;
    CHARSET symSetIndex = CSET_ROMAN8;
    std::int32_t pitch = FONT_UNITS_PER_INCH / 10;  // the width of a character, in font units
    std::int32_t height = FONT_UNITS_PER_POINT * 12;
    std::uint16_t style = 0;
    std::int32_t typeface = 0;
    bool fixed = true;
    std::int8_t weight = 0;

    void setSymbolSet(int value)
    {
        symSet = value;
        symSetIndex = PDI1symsetType(value);
    }
};

struct HPFontDesc : HPFontTraits {
    HPFontTraits saved;  // what the job asked for, while `byID` is set
    std::int32_t fontIndex = DEFAULT_FONT;
    bool reselect = false;  // `fontIndex` is out of date
    bool byID = false;      // the traits are those of a font that was selected by its ID

    HPFontTraits &traits() { return *this; }
};

struct HPFontRequests {
    HPFontDesc primary, secondary;
};

extern HPFontRequests HPfonts;

HPFontDesc &HPActiveRequest();  // by shift in and shift out

// The ID of the best font. A request for an unknown symbol set becomes one for Roman-8.
int HPSelectFont(HPFontDesc &request, bool includeBitmap = true, bool includeTwoByte = true);

// Makes the font current, with the request's symbol set and size. Returns the ID of the current
// font, which for a bitmap font may be a derived one. NO_FONT when the font doesn't exist or can't
// be used.
int HPInstallFont(const HPFontDesc &request, int fontIndex);

// Selects and installs a font. The spacing becomes the font's own.
void HPChooseFont(HPFontDesc &request);

// The request has changed, or its font is gone: before the next use, one is chosen anew.
void HPMarkReselect(HPFontDesc &request);

// Chooses a font for the request when it has changed, or when its font is gone. True if it did.
bool HPValidateFont(HPFontDesc &request);

// Validates the active request. Returns the HMI in piu.
int HPEnsureCurrentFont();

// Makes the active request's font current again, after another one was. An HMI that was set stays.
void HPReinstallFont();

// Before a font is added: it must not be chosen for a request that was made earlier.
void HPValidateBothFonts();

// Copies the font's traits. False when it can't print the request's symbol set.
bool HPDescFromFont(int fontIndex, HPFontDesc &request);

// Pitch and height of a bitmap font on this device, in font units.
int HPConvertedPitch(const FONT &font);
int HPConvertedHeight(const FONT &font);

// The nearest weight that the font has, or can be given.
int HPNearestWeight(const FONT &font, int wanted);

FONT *HPLiveFont(int fontIndex);  // null when it doesn't exist, and for a derived font

// Whether an unbound font has the characters that a symbol set requires.
bool HPCharReqMatch(PDIrequirements requirements, const FONT &font);

// Whether the set is built in or downloaded, or a font is bound to it.
bool HPSymSetKnown(int symSet);

// Fills the list with symbol sets that the font can print, and returns their number.
std::size_t HPSymSetsThatMachFont(std::span<int> list, const FONT &font);
