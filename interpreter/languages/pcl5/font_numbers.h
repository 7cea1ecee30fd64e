// font_numbers.h: how the settings and PJL name a font: by the letter of its source and a number.
//
// A source is a FontOrigin. The settings store the number as an index, which is the font's ID. The
// resident bitmap font has pseudo-indexes instead: one for each of its symbol sets.
#pragma once

#include <span>
#include <string_view>

constexpr int fontSources = 6;

const char *HPFontSourceName(int source);

// The number of fonts of a source, with the first and last of their numbers: from 0 for resident
// fonts, from 1 for others.
int HPCountFontsOfSource(int source, int &first, int &last);

// The source of a letter, or one of these.
constexpr int HP_SOURCE_WITHOUT_FONTS = -1, HP_UNKNOWN_SOURCE = -2;
int HPParseFontSource(std::string_view text);

// Between the font numbers of a source and indexes; -1 when the source has no such font. A resident
// number above the last one is its own index.
int HPFontIndexOfNumber(int number, int source);
int HPFontNumberOfIndex(int index, int source);

// The font and the symbol set that an index stands for.
struct HPnumberedFont {
    int index;      // the font's ID
    int symbolSet;  // of a pseudo-index, else 0
};
HPnumberedFont HPMapDefaultFontNumber(int index);

extern const std::span<const int> HPbitmapFontSets;  // in the order of the pseudo-indexes
