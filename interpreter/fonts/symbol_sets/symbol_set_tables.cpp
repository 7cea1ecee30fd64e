// The constant tables. Their characters come from symbol_set_sources.py.
#include <algorithm>

#include "interpreter/fonts/symbol_sets/symbol_sets.h"

namespace {

// The conversions at the end of the file scan these pairs from the front, so they need no sorting.
// Where a number or a character occurs in more than one pair, the earliest pair decides.
struct msl_character {
    std::uint16_t number, unicode;
};

#include "symbol_set_characters.inc"

// Which fonts can print a set. Each kind includes the ones before it.
enum printed_by { scalable, bitmaps, roman8 };

// The collections of characters that a font must have to print a set: the bits of PCL's character
// requirements. First those of fonts that are indexed by the Master Symbol List.
constexpr std::uint64_t bit(int number)
{
    // The one must have 64 bits before it is shifted: most collections lie above bit 31, which a
    // plain int can't hold. The number has to be from 0 to 63.
    return std::uint64_t{1} << number;
}

// A set's requirements are these bits joined with |. PDIhasCollections() refuses a font as soon as
// its complement shares one bit with them, so each bit added to a row narrows the choice of fonts.
constexpr std::uint64_t basic_latin = bit(63), east_european = bit(62), turkish = bit(61);
constexpr std::uint64_t mathematics = bit(34), line_drawing = bit(33), dingbats = bit(32);
// Known only in these combinations.
constexpr std::uint64_t cyrillic_or_greek = basic_latin | bit(59);
// The scripts share bits: 59 also belongs to cyrillic_or_greek, and 60 to both of these. A single
// bit therefore doesn't tell which script is meant, only the whole combination does.
constexpr std::uint64_t hebrew = bit(60) | bit(59) | bit(58), arabic = bit(60) | bit(56);
constexpr std::uint64_t no_msl_font = ~std::uint64_t{0};  // no unbound font has all of them

// Those of fonts that are indexed by Unicode, which is what bit 0 says.
constexpr std::uint64_t by_unicode = bit(0);
// Bit 0 is included, so a row that names ascii needn't add by_unicode. Rows without ascii have to
// name by_unicode themselves.
constexpr std::uint64_t ascii = bit(31) | by_unicode;
constexpr std::uint64_t latin_1 = bit(30), latin_2 = bit(29), latin_5 = bit(28);
constexpr std::uint64_t publishing = bit(27), accents = bit(26), pcl = bit(25);
constexpr std::uint64_t macintosh = bit(24), postscript = bit(23), code_pages = bit(22);
constexpr std::uint64_t no_unicode_font = ~by_unicode;

// Spreads the bits over eight bytes, the highest first, which is the order that
// PDIhasCollections() compares byte by byte. For example, basic_latin | line_drawing, bits 63 and
// 33, becomes 80 00 00 02 00 00 00 00 in hexadecimal, and ascii, bits 31 and 0, becomes 00 00 00
// 00 80 00 00 01.
constexpr PDIcollections collections(std::uint64_t bits)
{
    PDIcollections bytes{};
    // The shift falls from 56 to 0, and storing into a byte drops whatever lies above its eight
    // bits. Bit 33 thus lands in byte 3, where the shift is 32, as the value 2.
    for (int i = 0; i < 8; ++i)
        bytes[i] = bits >> (56 - 8 * i);
    return bytes;
}

// A row without an identity: its names and translation stay null, because the initializer leaves
// them out. The code that uses the table relies on that: the walk and the search by PJL name skip
// a null name, and set_for() and XLcharxlat() turn to Roman-8 for a null translation. The
// comparisons need the order of printed_by: roman8 sets both flags, bitmaps only forBitmaps, and
// scalable neither.
constexpr SymSetTab no_set(PDIfontType type, printed_by fonts, std::uint64_t msl,
                           std::uint64_t unicode)
{
    return {.value = CSET_NEVERMIND,
            .type = type,
            .fromRoman8 = fonts == roman8,
            .forBitmaps = fonts >= bitmaps,
            .mslRequirements = collections(msl),
            .unicodeRequirements = collections(unicode)};
}

// Builds the row of a real set on top of no_set(), so flags and requirements are worked out in one
// place. The row's position in SymSetTabs is its CHARSET: inserting or moving one shifts all that
// follow, and CSET_ROMAN8 (3), CSET_PC8 (8), CSET_ASCII (26) and DownloadIdx (63) must still point
// at their rows. PJL names must be in capitals, since only the text compared with them is
// converted.
constexpr SymSetTab row(std::string_view id, const char *pjl_name, const char *name,
                        PDIfontType type, printed_by fonts, std::uint64_t msl,
                        std::uint64_t unicode, const PDItranslation &translation)
{
    SymSetTab set = no_set(type, fonts, msl, unicode);
    // The ID is digits and one final letter. "10U" gives 10 * 32 + 85 - 64 = 341, and "579L" gives
    // 579 * 32 + 76 - 64 = 18540.
    set.value = PDIparseSymbolSet(id);
    set.pjlName = pjl_name;
    set.name = name;
    // Only the address is kept, so the translation must be a constant that lives as long as the
    // table, not a temporary.
    set.translation = &translation;
    return set;
}

// Both ends belong to the range; a single number such as 1015 has it as first and last.
struct msl_range {
    int first, last;
};

// Numbers in the gaps, such as 489 to 499, are refused. This list is separate from msl_characters:
// a change to one doesn't reach the other, so a number that is valid here need not have a Unicode
// character there.
constexpr msl_range valid_msl[] = {
    {0, 488},     {500, 669},   {683, 685},   {1000, 1006}, {1009, 1013}, {1015, 1015},
    {1017, 1021}, {1023, 1023}, {1028, 1028}, {1030, 1031}, {1034, 1034}, {1036, 1036},
    {1040, 1045}, {1047, 1047}, {1060, 1069}, {1084, 1116}, {1400, 1427}, {1450, 1454},
    {2000, 2524}, {2612, 2635}, {2643, 2667}, {2680, 2682}, {3000, 3221}, {3300, 3490},
    {3812, 3812}, {4017, 4017},
};

}  // namespace

// Each row ends with what it needs of fonts by the Master Symbol List, and of fonts by Unicode.
//
// clang-format off
constexpr std::array<SymSetTab, 65> SymSetTabs = {
    no_set(FONT_7BIT, bitmaps, no_msl_font, no_unicode_font),  // CSET_NONE
    no_set(FONT_PC, bitmaps, 0, by_unicode),  // not used, like the next and the last
    no_set(FONT_PC, bitmaps, 0, by_unicode),
    row("8U", "ROMAN-8", "Roman 8", FONT_8BIT, bitmaps, basic_latin, ascii | latin_1 | pcl, set_8U),
    row("0E", nullptr, "RomanExt", FONT_7BIT, roman8, no_msl_font, no_unicode_font, set_0E),
    row("0N", "ISO-L1", "ECMA Latin 1", FONT_8BIT, bitmaps,
        basic_latin, ascii | latin_1 | accents, set_0N),
    row("2N", "ISO-L2", "Latin 2", FONT_8BIT, bitmaps,
        basic_latin | east_european, ascii | latin_2, set_2N),
    row("5N", "ISO-L5", "Latin 5", FONT_8BIT, bitmaps,
        basic_latin | turkish, ascii | latin_5 | accents, set_5N),
    row("10U", "PC-8", "PC-8", FONT_PC, bitmaps,
        basic_latin | line_drawing, ascii | latin_1 | code_pages, set_10U),
    row("11U", "PC-8 DN", "PC-8 D/N", FONT_PC, bitmaps,
        basic_latin | line_drawing, ascii | latin_1 | code_pages, set_11U),
    row("12U", "PC-850", "IBM 850", FONT_PC, bitmaps,
        basic_latin | line_drawing, ascii | latin_1 | accents | code_pages, set_12U),
    row("17U", "PC-852", "PC 852", FONT_PC, scalable,
        basic_latin | east_european | line_drawing, ascii | latin_2 | code_pages, set_17U),
    row("9T", "PC-8 TK", "PC Turk", FONT_PC, scalable,
        basic_latin | turkish | line_drawing, ascii | latin_5 | code_pages, set_9T),
    row("19U", "WIN L1", "Win 3.1 L1", FONT_PC, scalable,
        basic_latin, ascii | latin_1 | publishing, set_19U),
    row("9E", "WIN L2", "Win 3.1 L2", FONT_PC, scalable,
        basic_latin | east_european, ascii | latin_2 | publishing, set_9E),
    row("5T", "WIN L5", "Win 3.1 L5", FONT_PC, scalable,
        basic_latin | turkish, ascii | latin_5 | publishing, set_5T),
    row("7J", "DESKTOP", "DeskTop", FONT_8BIT, scalable,
        basic_latin | line_drawing, ascii | latin_1 | publishing | accents | pcl, set_7J),
    row("12J", "MC TEXT", "MC Text", FONT_PC, scalable,
        basic_latin | mathematics | line_drawing,
        ascii | latin_1 | publishing | macintosh, set_12J),
    row("10J", "PS TEXT", "PS Text", FONT_8BIT, scalable,
        basic_latin, ascii | latin_1 | publishing | accents | postscript, set_10J),
    row("6J", "MS PUBL", "MS Pubs", FONT_PC, scalable,
        basic_latin | mathematics | line_drawing, ascii, set_6J),
    row("4N", "ISO-L4", "Latin 4", FONT_8BIT, bitmaps, basic_latin, ascii | latin_1 | pcl, set_4N),
    row("8M", "MATH-8", "Math-8", FONT_8BIT, scalable,
        mathematics | line_drawing, by_unicode, set_8M),
    row("5M", "PS MATH", "PS Math", FONT_8BIT, scalable, mathematics, by_unicode, set_5M),
    row("15U", "PI FONT", "Pi", FONT_PC, scalable, basic_latin, ascii, set_15U),
    row("1U", "LEGAL", "Legal", FONT_7BIT, bitmaps, basic_latin, ascii | pcl, set_1U),
    row("1E", "ISO-4", "ISO-4 U.K.", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_1E),
    row("0U", "ISO-6", "ASCII", FONT_7BIT, roman8, 0, ascii, set_0U),
    row("0S", "ISO-11", "ISO-11 Swed", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_0S),
    row("0I", "ISO-15", "ISO-15 Ital", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_0I),
    row("2S", "ISO-17", "ISO-17 Span", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_2S),
    row("1G", "ISO-21", "ISO-21 Ger", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_1G),
    row("0D", "ISO-60", "ISO-60 Norw", FONT_7BIT, roman8,
        basic_latin, ascii | latin_1 | pcl, set_0D),
    row("1F", "ISO-69", "ISO-69 Fr", FONT_7BIT, roman8, basic_latin, ascii | latin_1, set_1F),
    row("9U", "WIN 3.0", "Windows 3.0", FONT_PC, scalable,
        basic_latin, ascii | latin_1 | accents, set_9U),
    row("19M", nullptr, "Symbol", FONT_PC, scalable, no_msl_font, no_unicode_font, set_19M),
    row("579L", nullptr, "Wingdings", FONT_PC, scalable, no_msl_font, no_unicode_font, set_579L),
    row("14L", nullptr, "ZapDingBats", FONT_PC, scalable, dingbats, no_unicode_font, set_14L),
    row("6N", "ISO-L6", "ISOL6", FONT_8BIT, bitmaps, basic_latin, ascii | latin_1 | pcl, set_6N),
    row("9J", "PC-1004", "PC1004", FONT_PC, scalable, basic_latin, ascii | latin_1 | pcl, set_9J),
    row("26U", "PC-775", "PC775", FONT_PC, scalable, basic_latin, ascii | latin_1 | pcl, set_26U),
    row("19L", "WINBALT", "WBALT", FONT_PC, scalable, basic_latin, ascii | latin_1 | pcl, set_19L),
    row("13U", "PC-858", "PC-858", FONT_PC, bitmaps,
        basic_latin | line_drawing, ascii | latin_1 | accents | code_pages, set_13U),
    row("9N", "ISO-L9", "ISO Latin 9", FONT_8BIT, bitmaps,
        basic_latin, ascii | latin_1 | accents, set_9N),
    row("4U", "ROMAN-9", "Roman 9", FONT_8BIT, bitmaps, basic_latin, ascii | latin_1 | pcl, set_4U),
    row("3R", "PC-866", "PC Cyrillic", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_3R),
    row("14R", "PC-866U", "PC Ukranian", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_14R),
    row("10N", "ISO-CYR", "ISO Lat Cyr", FONT_PC, bitmaps, cyrillic_or_greek, by_unicode, set_10N),
    row("9R", "WIN-CYR", "W L Cyrillic", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_9R),
    row("12N", "ISO-GRK", "ISO Lat Grk", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_12N),
    row("8G", "GREEK-8", "Greek 8", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_8G),
    row("12G", "PC8-GR", "PC 8 Greek", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_12G),
    row("10G", "PC-851", "PC Lat Grk", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_10G),
    row("9G", "WIN-GRK", "W L Greek", FONT_PC, scalable, cyrillic_or_greek, by_unicode, set_9G),
    row("7H", "ISO-HEB", "ISO_LHebrew", FONT_PC, scalable, hebrew, by_unicode, set_7H),
    row("0H", "HEBREW 7", "HP_Hebrew7", FONT_7BIT, scalable, hebrew, by_unicode, set_0H),
    row("8H", "HEBREW 8", "HP_Hebrew8", FONT_PC, scalable, hebrew, by_unicode, set_8H),
    row("15H", "PC-862", "PC_LHebrew", FONT_PC, scalable, hebrew, by_unicode, set_15H),
    row("15Q", "PC-LHBRW2", "PC_LHebrew2", FONT_PC, scalable, hebrew, by_unicode, set_15Q),
    row("8V", "ARABIC-8", "HP_Arabic_8", FONT_PC, scalable, arabic, by_unicode, set_8V),
    row("9V", "WIN-ARB", "W_Arabic", FONT_PC, scalable, arabic, by_unicode, set_9V),
    row("10V", "PC-864", "PC864LArabic", FONT_PC, scalable, arabic, by_unicode, set_10V),
    row("11N", "ISO-ARB", "ISO_LArabic", FONT_PC, scalable, arabic, by_unicode, set_11N),
    row("18N", "UCS-2", "UCS-2", SYMSET_16BIT, scalable, 0, ascii | latin_1 | pcl, set_18N),
    no_set(FONT_7BIT, scalable, 0, by_unicode),  // DownloadIdx
    no_set(FONT_7BIT, scalable, 0, by_unicode),
};
// clang-format on

constexpr std::array<std::uint16_t, CsetSize> PDIinternalSet = internal_set;

// A binary search, which works only while PDIinternalSet is in ascending order; an entry out of
// place could hide others. The result is an index below CsetSize (419), so it can't be mistaken
// for a marker, and these start at 0xffff.
std::int32_t PDI1unicodeToInternal(std::int32_t unicode)
{
    // This finds the first entry that isn't less than the character, which may be a larger one, or
    // the end when the character lies beyond the last. Hence both tests below, the one for the end
    // first, before the entry is read.
    auto found = std::ranges::lower_bound(PDIinternalSet, unicode);
    bool is_there = found != PDIinternalSet.end() && *found == unicode;
    return is_there ? found - PDIinternalSet.begin() : CHAR_UNMAPPED;
}

// Tests the ranges one by one, so their order doesn't matter to the result. Negative numbers are
// in none of them and are refused.
bool PDI1validMSL(int number)
{
    return std::ranges::any_of(
        valid_msl, [&](msl_range range) { return number >= range.first && number <= range.last; });
}

// A linear search by character. Values that don't fit in 16 bits, negative ones and CHAR_UNDEFINED
// among them, match no pair. CHAR_UNDEFINED is itself too large for 16 bits, so it can't be
// confused with a number from the table.
std::int32_t PDI1unicodeToMSL(std::int32_t unicode)
{
    auto found = std::ranges::find(msl_characters, unicode, &msl_character::unicode);
    return found == std::end(msl_characters) ? CHAR_UNDEFINED : found->number;
}

// The reverse search, by number. If several numbers share a character, each leads to it, but
// PDI1unicodeToMSL() leads back only to the first, so a round trip may end at another number.
std::int32_t PDI1mslToUnicode(std::int32_t number)
{
    auto found = std::ranges::find(msl_characters, number, &msl_character::number);
    return found == std::end(msl_characters) ? CHAR_UNDEFINED : found->unicode;
}
