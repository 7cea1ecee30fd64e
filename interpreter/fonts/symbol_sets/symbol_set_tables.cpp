// The constant tables. Their characters come from symbol_set_sources.py.
#include <algorithm>

#include "interpreter/fonts/symbol_sets/symbol_sets.h"

namespace {

struct msl_character {
    std::uint16_t number, unicode;
};

#include "symbol_set_characters.inc"

// Which fonts can print a set. Each kind includes the ones before it.
enum printed_by { scalable, bitmaps, roman8 };

constexpr std::uint64_t all = ~std::uint64_t{0};

constexpr PDIcollections collections(std::uint64_t bits)
{
    PDIcollections bytes{};
    for (int i = 0; i < 8; ++i)
        bytes[i] = bits >> (56 - 8 * i);
    return bytes;
}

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

constexpr SymSetTab row(std::string_view id, const char *pjl_name, const char *name,
                        PDIfontType type, printed_by fonts, std::uint64_t msl,
                        std::uint64_t unicode, const PDItranslation &translation)
{
    SymSetTab set = no_set(type, fonts, msl, unicode);
    set.value = PDIparseSymbolSet(id);
    set.pjlName = pjl_name;
    set.name = name;
    set.translation = &translation;
    return set;
}

struct msl_range {
    int first, last;
};

constexpr msl_range valid_msl[] = {
    {0, 488},     {500, 669},   {683, 685},   {1000, 1006}, {1009, 1013}, {1015, 1015},
    {1017, 1021}, {1023, 1023}, {1028, 1028}, {1030, 1031}, {1034, 1034}, {1036, 1036},
    {1040, 1045}, {1047, 1047}, {1060, 1069}, {1084, 1116}, {1400, 1427}, {1450, 1454},
    {2000, 2524}, {2612, 2635}, {2643, 2667}, {2680, 2682}, {3000, 3221}, {3300, 3490},
    {3812, 3812}, {4017, 4017},
};

}  // namespace

// Each row ends with the collections of characters that a font must have to print the set, in the
// bits of PCL's character requirements. The first mask is for fonts that are indexed by the Master
// Symbol List, the second for those that are indexed by Unicode:
//
//     MSL       63 basic Latin   62 East European   61 Turkish   34 mathematics   33 line drawing
//               32 dingbats   60 to 56 in combinations: Cyrillic and Greek, Hebrew, Arabic
//     Unicode   31 ASCII   30, 29, 28 Latin 1, 2, 5   27 desktop publishing   26 accents   25 PCL
//               24 Macintosh   23 PostScript   22 code pages   0 says that the mask is for Unicode
//
// Where both have all bits (but the second one's bit 0), no unbound scalable font prints the set.
//
// clang-format off
constexpr std::array<SymSetTab, 65> SymSetTabs = {
    no_set(FONT_7BIT, bitmaps, all, all - 1),  // CSET_NONE
    no_set(FONT_PC, bitmaps, 0, 1),            // not used, like the next and the last
    no_set(FONT_PC, bitmaps, 0, 1),
    row("8U", "ROMAN-8", "Roman 8", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc2000001, set_8U),
    row("0E", nullptr, "RomanExt", FONT_7BIT, roman8, all, all - 1, set_0E),
    row("0N", "ISO-L1", "ECMA Latin 1", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc4000001, set_0N),
    row("2N", "ISO-L2", "Latin 2", FONT_8BIT, bitmaps, 0xc000000000000000, 0xa0000001, set_2N),
    row("5N", "ISO-L5", "Latin 5", FONT_8BIT, bitmaps, 0xa000000000000000, 0x94000001, set_5N),
    row("10U", "PC-8", "PC-8", FONT_PC, bitmaps, 0x8000000200000000, 0xc0400001, set_10U),
    row("11U", "PC-8 DN", "PC-8 D/N", FONT_PC, bitmaps, 0x8000000200000000, 0xc0400001, set_11U),
    row("12U", "PC-850", "IBM 850", FONT_PC, bitmaps, 0x8000000200000000, 0xc4400001, set_12U),
    row("17U", "PC-852", "PC 852", FONT_PC, scalable, 0xc000000200000000, 0xa0400001, set_17U),
    row("9T", "PC-8 TK", "PC Turk", FONT_PC, scalable, 0xa000000200000000, 0x90400001, set_9T),
    row("19U", "WIN L1", "Win 3.1 L1", FONT_PC, scalable, 0x8000000000000000, 0xc8000001, set_19U),
    row("9E", "WIN L2", "Win 3.1 L2", FONT_PC, scalable, 0xc000000000000000, 0xa8000001, set_9E),
    row("5T", "WIN L5", "Win 3.1 L5", FONT_PC, scalable, 0xa000000000000000, 0x98000001, set_5T),
    row("7J", "DESKTOP", "DeskTop", FONT_8BIT, scalable, 0x8000000200000000, 0xce000001, set_7J),
    row("12J", "MC TEXT", "MC Text", FONT_PC, scalable, 0x8000000600000000, 0xc9000001, set_12J),
    row("10J", "PS TEXT", "PS Text", FONT_8BIT, scalable, 0x8000000000000000, 0xcc800001, set_10J),
    row("6J", "MS PUBL", "MS Pubs", FONT_PC, scalable, 0x8000000600000000, 0x80000001, set_6J),
    row("4N", "ISO-L4", "Latin 4", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc2000001, set_4N),
    row("8M", "MATH-8", "Math-8", FONT_8BIT, scalable, 0x600000000, 1, set_8M),
    row("5M", "PS MATH", "PS Math", FONT_8BIT, scalable, 0x400000000, 1, set_5M),
    row("15U", "PI FONT", "Pi", FONT_PC, scalable, 0x8000000000000000, 0x80000001, set_15U),
    row("1U", "LEGAL", "Legal", FONT_7BIT, bitmaps, 0x8000000000000000, 0x82000001, set_1U),
    row("1E", "ISO-4", "ISO-4 U.K.", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_1E),
    row("0U", "ISO-6", "ASCII", FONT_7BIT, roman8, 0, 0x80000001, set_0U),
    row("0S", "ISO-11", "ISO-11 Swed", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_0S),
    row("0I", "ISO-15", "ISO-15 Ital", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_0I),
    row("2S", "ISO-17", "ISO-17 Span", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_2S),
    row("1G", "ISO-21", "ISO-21 Ger", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_1G),
    row("0D", "ISO-60", "ISO-60 Norw", FONT_7BIT, roman8, 0x8000000000000000, 0xc2000001, set_0D),
    row("1F", "ISO-69", "ISO-69 Fr", FONT_7BIT, roman8, 0x8000000000000000, 0xc0000001, set_1F),
    row("9U", "WIN 3.0", "Windows 3.0", FONT_PC, scalable, 0x8000000000000000, 0xc4000001, set_9U),
    row("19M", nullptr, "Symbol", FONT_PC, scalable, all, all - 1, set_19M),
    row("579L", nullptr, "Wingdings", FONT_PC, scalable, all, all - 1, set_579L),
    row("14L", nullptr, "ZapDingBats", FONT_PC, scalable, 0x100000000, all - 1, set_14L),
    row("6N", "ISO-L6", "ISOL6", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc2000001, set_6N),
    row("9J", "PC-1004", "PC1004", FONT_PC, scalable, 0x8000000000000000, 0xc2000001, set_9J),
    row("26U", "PC-775", "PC775", FONT_PC, scalable, 0x8000000000000000, 0xc2000001, set_26U),
    row("19L", "WINBALT", "WBALT", FONT_PC, scalable, 0x8000000000000000, 0xc2000001, set_19L),
    row("13U", "PC-858", "PC-858", FONT_PC, bitmaps, 0x8000000200000000, 0xc4400001, set_13U),
    row("9N", "ISO-L9", "ISO Latin 9", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc4000001, set_9N),
    row("4U", "ROMAN-9", "Roman 9", FONT_8BIT, bitmaps, 0x8000000000000000, 0xc2000001, set_4U),
    row("3R", "PC-866", "PC Cyrillic", FONT_PC, scalable, 0x8800000000000000, 1, set_3R),
    row("14R", "PC-866U", "PC Ukranian", FONT_PC, scalable, 0x8800000000000000, 1, set_14R),
    row("10N", "ISO-CYR", "ISO Lat Cyr", FONT_PC, bitmaps, 0x8800000000000000, 1, set_10N),
    row("9R", "WIN-CYR", "W L Cyrillic", FONT_PC, scalable, 0x8800000000000000, 1, set_9R),
    row("12N", "ISO-GRK", "ISO Lat Grk", FONT_PC, scalable, 0x8800000000000000, 1, set_12N),
    row("8G", "GREEK-8", "Greek 8", FONT_PC, scalable, 0x8800000000000000, 1, set_8G),
    row("12G", "PC8-GR", "PC 8 Greek", FONT_PC, scalable, 0x8800000000000000, 1, set_12G),
    row("10G", "PC-851", "PC Lat Grk", FONT_PC, scalable, 0x8800000000000000, 1, set_10G),
    row("9G", "WIN-GRK", "W L Greek", FONT_PC, scalable, 0x8800000000000000, 1, set_9G),
    row("7H", "ISO-HEB", "ISO_LHebrew", FONT_PC, scalable, 0x1c00000000000000, 1, set_7H),
    row("0H", "HEBREW 7", "HP_Hebrew7", FONT_7BIT, scalable, 0x1c00000000000000, 1, set_0H),
    row("8H", "HEBREW 8", "HP_Hebrew8", FONT_PC, scalable, 0x1c00000000000000, 1, set_8H),
    row("15H", "PC-862", "PC_LHebrew", FONT_PC, scalable, 0x1c00000000000000, 1, set_15H),
    row("15Q", "PC-LHBRW2", "PC_LHebrew2", FONT_PC, scalable, 0x1c00000000000000, 1, set_15Q),
    row("8V", "ARABIC-8", "HP_Arabic_8", FONT_PC, scalable, 0x1100000000000000, 1, set_8V),
    row("9V", "WIN-ARB", "W_Arabic", FONT_PC, scalable, 0x1100000000000000, 1, set_9V),
    row("10V", "PC-864", "PC864LArabic", FONT_PC, scalable, 0x1100000000000000, 1, set_10V),
    row("11N", "ISO-ARB", "ISO_LArabic", FONT_PC, scalable, 0x1100000000000000, 1, set_11N),
    row("18N", "UCS-2", "UCS-2", SYMSET_16BIT, scalable, 0, 0xc2000001, set_18N),
    no_set(FONT_7BIT, scalable, 0, 1),  // DownloadIdx
    no_set(FONT_7BIT, scalable, 0, 1),
};
// clang-format on

constexpr std::array<std::uint16_t, CsetSize> PDIinternalSet = internal_set;

std::int32_t PDI1unicodeToInternal(std::int32_t unicode)
{
    auto found = std::ranges::lower_bound(PDIinternalSet, unicode);
    bool is_there = found != PDIinternalSet.end() && *found == unicode;
    return is_there ? found - PDIinternalSet.begin() : CHAR_UNMAPPED;
}

bool PDI1validMSL(int number)
{
    return std::ranges::any_of(
        valid_msl, [&](msl_range range) { return number >= range.first && number <= range.last; });
}

std::int32_t PDI1unicodeToMSL(std::int32_t unicode)
{
    auto found = std::ranges::find(msl_characters, unicode, &msl_character::unicode);
    return found == std::end(msl_characters) ? CHAR_UNDEFINED : found->number;
}

std::int32_t PDI1mslToUnicode(std::int32_t number)
{
    auto found = std::ranges::find(msl_characters, number, &msl_character::number);
    return found == std::end(msl_characters) ? CHAR_UNDEFINED : found->unicode;
}
