// pcl_lists.h: the symbol sets, resident fonts and paper sizes that PJL names for PCL.
//
// PCL 5 knows symbol sets and fonts by number; PJL shows and takes them as here.
#pragma once

#include <string_view>

// Font sources: the fonts of the printer are source 1, "I". No cartridge or downloaded fonts exist
// until a font store keeps them.
constexpr int fontSources = 6;
const char *HPFontSourceName(int source);
// The number of fonts of a source, with the first and last of their numbers.
int HPCountFontsOfSource(int source, int &first, int &last);
// The source of a letter; -1 when it has no fonts, -2 when there is no such source.
int HPParseFontSource(std::string_view text);
// Between the font numbers of a source and the font store's indexes; -1 when there is none.
int HPFontIndexOfNumber(int number, int source);
int HPFontNumberOfIndex(int index, int source);

// Symbol sets by the number that PCL gives them; null or -1 when unknown.
const char *PDI1symsetPJLName(int symbolSet);
// Case, and one blank, period or hyphen before a letter of the name, don't count. The beginning of
// a name will do.
int PDI1symsetByPJLName(std::string_view text);
int PDI1symsetCount();
// Walks the sets that have a name; -1 at the end.
int HPsymsetListStart();
int HPsymsetListNext();

// Width and length of a paper in dots at 300 per inch; those of Letter for one without a size.
struct PJLpaperSize {
    int width, length;
};
PJLpaperSize PJLfindPaper(int paper);
