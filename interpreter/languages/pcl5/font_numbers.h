// font_numbers.h: how the settings and PJL name a font: by the letter of its source and a number.
//
// A source is a FontOrigin. The resident bitmap font has a number for each of its symbol sets;
// these numbers stand for pseudo-indexes, which no font has as its ID.
#pragma once

#include <span>
#include <string_view>

constexpr int fontSources = 6;

const char *HPFontSourceName(int source);

// The number of fonts of a source, with the first and last of their numbers.
int HPCountFontsOfSource(int source, int &first, int &last);

// The source of a letter; -1 when it has no fonts, -2 when there is no such source.
int HPParseFontSource(std::string_view text);

// Between the font numbers of a source and the font store's IDs; -1 when there is none.
int HPFontIndexOfNumber(int number, int source);
int HPFontNumberOfIndex(int index, int source);

struct HPnumberedFont {
    int index;
    int symbolSet;  // of a pseudo-index, else 0
};
HPnumberedFont HPMapDefaultFontNumber(int index);

extern const std::span<const int> HPbitmapFontSets;  // in the order of the pseudo-indexes
