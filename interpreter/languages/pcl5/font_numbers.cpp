#include "interpreter/languages/pcl5/font_numbers.h"

#include <algorithm>
#include <iterator>

#include "interpreter/fonts/store/font.h"

namespace {

// The index of each resident font number.
constexpr int residentFonts[] = {
    23, 0,  2,  1,    3,    15,   17,   16,   18,   33,   32,   4,    6,    5,   7,  8,  10, 9,
    11, 12, 14, 13,   19,   21,   20,   22,   34,   30,   31,   91,   92,   82,  84, 83, 80, 81,
    85, 86, 35, 37,   36,   38,   39,   41,   40,   42,   57,   59,   58,   60,  61, 63, 62, 64,
    69, 71, 70, 72,   45,   47,   46,   48,   49,   51,   50,   52,   65,   67,  66, 68, 74, 76,
    75, 77, 78, 43,   73,   44,   79,   25,   24,   26,   27,   28,   29,   87,  88, 89, 90, 53,
    55, 54, 56, 1093, 1094, 1095, 1096, 1097, 1098, 1099, 1100, 1101, 1102, 1103};

constexpr int pseudo_index_base = 1000;  // the font number is added to it
constexpr int first_pseudo_index = pseudo_index_base + FALLBACK_FONT;

// By pseudo-index. The font numbers above end before the last one.
constexpr int bitmap_font_sets[] = {
    PDIsymbolSet(10, 'U'), PDIsymbolSet(8, 'U'), PDIsymbolSet(0, 'N'),  PDIsymbolSet(11, 'U'),
    PDIsymbolSet(12, 'U'), PDIsymbolSet(1, 'U'), PDIsymbolSet(2, 'N'),  PDIsymbolSet(5, 'N'),
    PDIsymbolSet(6, 'N'),  PDIsymbolSet(9, 'N'), PDIsymbolSet(10, 'N'), SYMSET_ROMAN_EXTENSION,
};

// Calls visit(number, ID) for the fonts of a source other than the resident one. Temporary
// downloads have no number.
void number_fonts(int source, auto visit)
{
    if (!PDIfontsReady())
        return;
    int number = 0;
    for (const FONT *font : PDIfonts())
        if (font->Status == StatUsed && font->Origin == source &&
            !(source == OrgRamDLL && font->Temporary))
            visit(++number, font->ID);
}

}  // namespace

constinit const std::span<const int> HPbitmapFontSets = bitmap_font_sets;

const char *HPFontSourceName(int source)
{
    static constexpr const char *names[fontSources] = {"I", "C", "?", "S", "S", "S"};
    return names[source - 1];
}

int HPCountFontsOfSource(int source, int &first, int &last)
{
    first = last = 0;
    if (source == OrgRomSys) {
        last = std::ssize(residentFonts) - 1;
        return last + 1;
    }
    number_fonts(source, [&](int number, int) { last = number; });
    first = std::min(last, 1);
    return last;
}

// I stands for the resident fonts and S for the downloaded ones. M is a known source that never has
// fonts. C, the cartridge, is unknown here: this printer takes none.
int HPParseFontSource(std::string_view text)
{
    char letter = text.empty() ? 0 : text[0] & ~0x20;
    if (letter != 'I' && letter != 'S' && letter != 'M')
        return HP_UNKNOWN_SOURCE;
    int source = letter == 'I' ? OrgRomSys : OrgRamDLL, first, last;
    bool has_fonts = text.size() == 1 && letter != 'M' && HPCountFontsOfSource(source, first, last);
    return has_fonts ? source : HP_SOURCE_WITHOUT_FONTS;
}

int HPFontIndexOfNumber(int number, int source)
{
    if (source == OrgRomSys && number >= 0)
        return number < std::ssize(residentFonts) ? residentFonts[number] : number;
    int index = -1;
    if (source != OrgRomSys)
        number_fonts(source, [&](int each, int id) {
            if (each == number)
                index = id;
        });
    return index;
}

int HPFontNumberOfIndex(int index, int source)
{
    if (source != OrgRomSys) {
        int number = -1;
        number_fonts(source, [&](int each, int id) {
            if (id == index)
                number = each;
        });
        return number;
    }
    if (index >= FALLBACK_FONT)
        return index > pseudo_index_base ? index - pseudo_index_base : index;
    return std::ranges::find(residentFonts, index) - residentFonts;
}

HPnumberedFont HPMapDefaultFontNumber(int index)
{
    int row = index - first_pseudo_index;
    if (row < 0 || row >= std::ssize(bitmap_font_sets))
        return {index, 0};
    return {FALLBACK_FONT, bitmap_font_sets[row]};
}
