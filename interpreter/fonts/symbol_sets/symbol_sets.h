// symbol_sets.h: which character each code of a symbol set stands for.
//
// A set is named by its value, number * 32 + letter - 64 (8U is 277), or by its row in SymSetTabs.
// PCL 5, PCL XL and PJL share the table. The sets that a job downloads are PCL 5's alone.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

using CHARSET = int;  // a row of SymSetTabs

// What a translation gives in place of a character.
constexpr std::int32_t CHAR_UNMAPPED = 0xffff;    // the font has nothing for this character
constexpr std::int32_t CHAR_UNDEFINED = 0x10000;  // a control code, or outside the font
constexpr std::int32_t CHAR_BLANK = 0x10020;      // only advances

constexpr bool PDIisMarker(std::int32_t translated)
{
    return translated >= CHAR_UNMAPPED;
}

constexpr int CSET_NEVERMIND = -2;  // no value, or no row
constexpr CHARSET CSET_NONE = 0, CSET_ROMAN8 = 3, CSET_PC8 = 8, CSET_ASCII = 26;
constexpr CHARSET DownloadIdx = 63;  // stands for every downloaded set

constexpr int PDIsymbolSet(int number, char letter)
{
    return number * 32 + letter - 64;
}
constexpr int PDIparseSymbolSet(std::string_view id)  // of a constant such as "8U"
{
    int number = 0;
    for (char digit : id.substr(0, id.size() - 1))
        number = 10 * number + digit - '0';
    return PDIsymbolSet(number, id.back());
}
constexpr int PDIsymbolSetNumber(int value)
{
    return value / 32;
}
constexpr char PDIsymbolSetLetter(int value)
{
    return value % 32 + 64;
}

constexpr int SYMSET_ASCII = PDIsymbolSet(0, 'U');
constexpr int SYMSET_ROMAN8 = PDIsymbolSet(8, 'U');
constexpr int SYMSET_ROMAN_EXTENSION = PDIsymbolSet(0, 'E');
constexpr int SYMSET_PC8 = PDIsymbolSet(10, 'U');
constexpr int SYMSET_SYMBOL = PDIsymbolSet(19, 'M');
constexpr int SYMSET_DINGBATS = PDIsymbolSet(14, 'L');
constexpr int SYMSET_WINGDINGS = PDIsymbolSet(579, 'L');

// Which codes a font has. The first three also say which codes of a symbol set print.
enum PDIfontType : std::uint8_t {
    FONT_7BIT,  // 0x20 to 0x7f
    FONT_8BIT,  // and 0xa0 to 0xff
    FONT_PC,    // all 256
    FONT_TWOBYTE,
    FONT_INTERNAL,          // the resident bitmap font: indexes of PDIinternalSet
    FONT_UNBOUND_MSL = 10,  // numbers of the Master Symbol List, for any symbol set
    FONT_UNBOUND_UNICODE,   // Unicode, for any symbol set
    SYMSET_16BIT,           // only of the symbol set UCS-2
};

// A bit for each collection of characters, the highest first: those that a symbol set requires, or
// those that a font lacks (its complement). symbol_set_tables.cpp lists them.
using PDIcollections = std::array<std::uint8_t, 8>;

// Whether a font with this complement has all that a symbol set requires.
constexpr bool PDIhasCollections(const PDIcollections &complement, const PDIcollections &required)
{
    for (std::size_t i = 0; i < required.size(); ++i)
        if (required[i] & complement[i])
            return false;
    return true;
}

using PDItranslation = std::array<std::int32_t, 256>;  // a character or a marker for each code

struct SymSetTab {
    int value;  // CSET_NEVERMIND in the rows that stand for no set
    const char *pjlName;
    const char *name;  // on the font list
    PDIfontType type;
    bool fromRoman8;  // a font that is bound to 8U can print it
    bool forBitmaps;  // the resident bitmap font can print it
    PDIcollections mslRequirements, unicodeRequirements;
    const PDItranslation *translation;  // to Unicode
};

extern const std::array<SymSetTab, 65> SymSetTabs;

// The row of a set. The last two give CSET_NONE for an unknown set, and PDI1symsetType() includes
// the downloaded ones; the row's field `type` is something else.
CHARSET PDI1symsetLookup(int value, bool includeDownloaded);  // CSET_NEVERMIND when unknown
CHARSET PDI1symsetBuiltIn(int value);
CHARSET PDI1symsetType(int value);
const char *PDI1symsetName(CHARSET setIdx);

// Null where the set has none of that kind.
struct PDIrequirements {
    const PDIcollections *msl, *unicode;
};
PDIrequirements PDI1symsetRequirements(CHARSET setIdx, int value);

// PJL's names. Null or -1 when unknown. Case doesn't count, a name's blanks, periods and hyphens
// may be left out, and its beginning will do.
const char *PDI1symsetPJLName(int value);
int PDI1symsetByPJLName(std::string_view text);
int PDI1symsetCount();  // of the sets that have such a name

// Walks the values of the sets that PJL names, from a value or from the first. -1 at the end.
int HPsymsetListStart(int value = -1);
int HPsymsetListNext(int direction = 1);  // -1 goes back

// The row of a set that PCL XL knows, or CSET_NONE; and its table, Roman-8 for one without.
CHARSET XLsymSetCharset(int value);
const PDItranslation &XLcharxlat(CHARSET charset);

// The characters of the resident bitmap font, in ascending order after the blank.
constexpr int CsetSize = 419;
extern const std::array<std::uint16_t, CsetSize> PDIinternalSet;
std::int32_t PDI1unicodeToInternal(std::int32_t unicode);  // CHAR_UNMAPPED when it isn't there

// Numbers of the Master Symbol List. The conversions give CHAR_UNDEFINED for what they don't know.
bool PDI1validMSL(int number);
std::int32_t PDI1unicodeToMSL(std::int32_t unicode);
std::int32_t PDI1mslToUnicode(std::int32_t number);

enum HPSymSetFormat : std::uint8_t { SSFORMMSL = 1, SSFORMUNI = 3 };

// A downloaded set.
struct HPSymSetHead {
    std::uint16_t value;
    HPSymSetFormat Format;
    std::uint8_t type;  // FONT_7BIT, FONT_8BIT or FONT_PC
    std::uint16_t firstCode, lastCode;
    PDIcollections requirements;

    // From the first code on: MSL numbers or Unicode, by the format. CHAR_UNMAPPED prints a blank.
    std::array<std::uint16_t, 256> characters;
    bool temporary;
    HPSymSetHead *next;
};

extern HPSymSetHead *PDIdlCsetList;  // in the order of their arrival

bool PDI1symsetAdd(const HPSymSetHead &set);  // replaces one of its value; false without memory
const HPSymSetHead *PDI1symsetFind(int value);
bool PDI1symsetSetTemporary(int value, bool temporary);  // false when there is none
bool PDI1symsetDelete(int value);
void PDI1symsetDeleteDownloaded(bool all);  // else the temporary ones
