#include "interpreter/languages/pjl/pcl_lists.h"

#include <algorithm>
#include <iterator>

#include "interpreter/runtime/options/option_manager.h"

namespace {

// The font store's index of each resident font number.
constexpr int residentFonts[] = {
    23, 0,  2,  1,    3,    15,   17,   16,   18,   33,   32,   4,    6,    5,   7,  8,  10, 9,
    11, 12, 14, 13,   19,   21,   20,   22,   34,   30,   31,   91,   92,   82,  84, 83, 80, 81,
    85, 86, 35, 37,   36,   38,   39,   41,   40,   42,   57,   59,   58,   60,  61, 63, 62, 64,
    69, 71, 70, 72,   45,   47,   46,   48,   49,   51,   50,   52,   65,   67,  66, 68, 74, 76,
    75, 77, 78, 43,   73,   44,   79,   25,   24,   26,   27,   28,   29,   87,  88, 89, 90, 53,
    55, 54, 56, 1093, 1094, 1095, 1096, 1097, 1098, 1099, 1100, 1101, 1102, 1103};

constexpr int lastDirectIndex = 92;
constexpr int firstSymbolSetIndex = 1000;  // beyond: one font in several symbol sets

struct symbolSet {
    int number;
    const char *name;
};
constexpr symbolSet symbolSets[] = {
    {277, "ROMAN-8"},   {14, "ISO-L1"},    {78, "ISO-L2"},   {174, "ISO-L5"},   {341, "PC-8"},
    {373, "PC-8 DN"},   {405, "PC-850"},   {565, "PC-852"},  {308, "PC-8 TK"},  {629, "WIN L1"},
    {293, "WIN L2"},    {180, "WIN L5"},   {234, "DESKTOP"}, {394, "MC TEXT"},  {330, "PS TEXT"},
    {202, "MS PUBL"},   {142, "ISO-L4"},   {269, "MATH-8"},  {173, "PS MATH"},  {501, "PI FONT"},
    {53, "LEGAL"},      {37, "ISO-4"},     {21, "ISO-6"},    {19, "ISO-11"},    {9, "ISO-15"},
    {83, "ISO-17"},     {39, "ISO-21"},    {4, "ISO-60"},    {38, "ISO-69"},    {309, "WIN 3.0"},
    {206, "ISO-L6"},    {298, "PC-1004"},  {853, "PC-775"},  {620, "WINBALT"},  {437, "PC-858"},
    {302, "ISO-L9"},    {149, "ROMAN-9"},  {114, "PC-866"},  {466, "PC-866U"},  {334, "ISO-CYR"},
    {306, "WIN-CYR"},   {398, "ISO-GRK"},  {263, "GREEK-8"}, {391, "PC8-GR"},   {327, "PC-851"},
    {295, "WIN-GRK"},   {232, "ISO-HEB"},  {8, "HEBREW 7"},  {264, "HEBREW 8"}, {488, "PC-862"},
    {497, "PC-LHBRW2"}, {278, "ARABIC-8"}, {310, "WIN-ARB"}, {342, "PC-864"},   {366, "ISO-ARB"},
    {590, "UCS-2"},
};

struct paperSize {
    int paper;
    PJLpaperSize size;
};
constexpr paperSize papers[] = {
    {OMpaper::LETTER, {2550, 3300}},
    {OMpaper::LEGAL, {2550, 4200}},
    {OMpaper::EXECUTIVE, {2175, 3150}},
    {OMpaper::A4, {2480, 3507}},
    {OMpaper::A5, {1748, 2480}},
    {OMpaper::A6, {1240, 1754}},
    {OMpaper::COM10, {1237, 2850}},
    {OMpaper::MONARCH, {1162, 2250}},
    {OMpaper::C5, {1913, 2704}},
    {OMpaper::C6, {1346, 1913}},
    {OMpaper::B5, {2078, 2952}},
    {OMpaper::DL, {1299, 2598}},
    {OMpaper::JISB5, {2149, 3035}},
    {OMpaper::PCL5CUSTOM, {2550, 4200}},
    {OMpaper::JPOST, {1181, 1748}},
    {OMpaper::STATEMENT, {1650, 2550}},
    {OMpaper::FOLIO, {2551, 3900}},
    {OMpaper::OFICIO, {2551, 4016}},
    {OMpaper::SIXTEENK184X260, {2185, 3071}},
    {OMpaper::SIXTEENK195X270, {2303, 3189}},
    {OMpaper::ZL, {1417, 2717}},
    {OMpaper::B6, {1476, 2079}},
    {OMpaper::S32K, {1535, 2185}},
    {OMpaper::BIG32K, {1594, 2303}},
    {OMpaper::A5L, {1748, 2480}},
    {OMpaper::MONSTER, {9000, 13500}},
};

constexpr int dotsPerInch = 300;
constexpr int customUnitsPerInch = 2540;  // hundredths of a millimetre

const symbolSet *listed;  // where the walk over the symbol sets stands

char upper(char c)
{
    return c >= 'a' && c <= 'z' ? c + 'A' - 'a' : c;
}

bool matches(const char *name, std::string_view text)
{
    for (char c : text) {
        if (*name == ' ' || *name == '.' || *name == '-')
            ++name;
        if (!*name || upper(c) != upper(*name))
            return false;
        ++name;
    }
    return true;
}

}  // namespace

const char *HPFontSourceName(int source)
{
    static constexpr const char *names[fontSources] = {"I", "C", "?", "S", "S", "S"};
    return names[source - 1];
}

int HPCountFontsOfSource(int source, int &first, int &last)
{
    first = 0;
    last = source == 1 ? static_cast<int>(std::size(residentFonts)) - 1 : 0;
    return source == 1 ? static_cast<int>(std::size(residentFonts)) : 0;
}

int HPParseFontSource(std::string_view text)
{
    if (text == "I")
        return 1;
    bool isSource = text.starts_with('I') || text.starts_with('S') || text.starts_with('M');
    return isSource ? -1 : -2;
}

int HPFontIndexOfNumber(int number, int source)
{
    if (source != 1 || number < 0)
        return -1;
    return number < static_cast<int>(std::size(residentFonts)) ? residentFonts[number] : number;
}

int HPFontNumberOfIndex(int index, int source)
{
    if (source != 1)
        return -1;
    if (index > firstSymbolSetIndex)
        return index - firstSymbolSetIndex;
    if (index > lastDirectIndex)
        return index;
    return static_cast<int>(std::ranges::find(residentFonts, index) - residentFonts);
}

const char *PDI1symsetPJLName(int number)
{
    auto set = std::ranges::find(symbolSets, number, &symbolSet::number);
    return set == std::end(symbolSets) ? nullptr : set->name;
}

int PDI1symsetByPJLName(std::string_view text)
{
    for (const symbolSet &set : symbolSets)
        if (matches(set.name, text))
            return set.number;
    return -1;
}

int PDI1symsetCount()
{
    return static_cast<int>(std::size(symbolSets));
}

int HPsymsetListStart()
{
    listed = symbolSets;
    return listed->number;
}

int HPsymsetListNext()
{
    return ++listed == std::end(symbolSets) ? -1 : listed->number;
}

PJLpaperSize PJLfindPaper(int paper)
{
    if (paper == OMpaper::CUSTOM) {
        int width = OMGetCurrentInt(OMCUSTOMWIDTH, OMPRINTER);
        int length = OMGetCurrentInt(OMCUSTOMHEIGHT, OMPRINTER);
        return {width * dotsPerInch / customUnitsPerInch,
                length * dotsPerInch / customUnitsPerInch};
    }
    auto found = std::ranges::find(papers, paper, &paperSize::paper);
    return found == std::end(papers) ? PJLfindPaper(OMpaper::LETTER) : found->size;
}
