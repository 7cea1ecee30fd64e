/*
 * Checks the symbol set tables by samples and by rules that hold for whole tables. A PCL name such
 * as 8U is parsed to a value, which finds a row of SymSetTabs, whose translation maps codes to
 * Unicode or to markers. Other tests take values to charsets, or to PJL names and back. The list
 * functions keep a position between calls, so a walk begins with HPsymsetListStart().
 */
#include "interpreter/fonts/symbol_sets/symbol_sets.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

const PDItranslation &translation_of(std::string_view id)
{
    // An index outside the table makes at() throw, which fails the test. The row must have a
    // translation, since the pointer is dereferenced unchecked.
    return *SymSetTabs.at(PDI1symsetLookup(PDIparseSymbolSet(id), false)).translation;
}

TEST(SymbolSets, translate_their_codes)
{
    // One code can differ by set: 0xc5 is é in 8U but a blank in 0U. 579L takes 'A' (0x41) to
    // 0xf041, in Unicode's private use area.
    const struct {
        const char *set;
        int code;
        std::int32_t character;
    } cases[] = {
        {"8U", 'A', 'A'},      {"8U", ' ', CHAR_BLANK}, {"8U", 0x1b, CHAR_UNDEFINED},
        {"8U", 0xc5, u'é'},    {"8U", '\'', u'’'},      {"8U", 0x85, CHAR_UNDEFINED},
        {"4U", 0xba, u'€'},    {"0E", 0x45, u'é'},      {"0U", 0xc5, CHAR_BLANK},
        {"0N", 0xe9, u'é'},    {"0N", 0xad, '-'},       {"9N", 0xa4, u'€'},
        {"10U", 0x01, u'☺'},   {"10U", 0xc9, u'╔'},     {"11U", 0x9b, u'ø'},
        {"19U", 0x93, u'“'},   {"1G", '[', u'Ä'},       {"1E", '#', u'£'},
        {"7J", 0xad, u'ﬁ'},    {"10J", 0xa9, '\''},     {"8M", 'a', u'α'},
        {"5M", 0xa5, u'∞'},    {"3R", 0x80, u'А'},      {"7H", 0xe0, u'א'},
        {"579L", 'A', 0xf041},
    };
    for (auto [set, code, character] : cases)
        EXPECT_EQ(translation_of(set)[code], character) << set << " " << code;
}

TEST(SymbolSets, have_the_rows_that_the_constants_name)
{
    EXPECT_EQ(PDI1symsetType(SYMSET_ROMAN8), CSET_ROMAN8);
    EXPECT_EQ(PDI1symsetType(SYMSET_PC8), CSET_PC8);
    EXPECT_EQ(PDI1symsetType(SYMSET_ASCII), CSET_ASCII);
    // The second value is CSET_NEVERMIND as it looks after passing through 16 unsigned bits.
    for (int unknown :
         {CSET_NEVERMIND, int{std::uint16_t(CSET_NEVERMIND)}, 0, PDIsymbolSet(99, 'Z')}) {
        EXPECT_EQ(PDI1symsetType(unknown), CSET_NONE);
        EXPECT_EQ(XLsymSetCharset(unknown), CSET_NONE);
    }
    EXPECT_EQ(XLsymSetCharset(PDIsymbolSet(4, 'N')), CSET_NONE);  // only PCL 5 and PJL know it
    EXPECT_EQ(XLcharxlat(CSET_NONE), translation_of("8U"));
}

TEST(SymbolSets, are_listed_and_found_by_their_names_in_pjl)
{
    EXPECT_EQ(PDI1symsetByPJLName("roman8"), SYMSET_ROMAN8);
    EXPECT_EQ(PDI1symsetByPJLName("PC8"), SYMSET_PC8);
    EXPECT_EQ(PDI1symsetByPJLName("PC8X"), -1);

    constexpr int named_sets = 56;  // of 60: PJL can't name 0E, 14L, 19M and 579L
    int count = 0;
    for (int value = HPsymsetListStart(); value != -1; value = HPsymsetListNext()) {
        // Two listed sets with the same name would fail here, since a name leads back to one
        // value.
        EXPECT_EQ(PDI1symsetByPJLName(PDI1symsetPJLName(value)), value);
        ++count;
    }
    EXPECT_EQ(count, named_sets);
    EXPECT_EQ(PDI1symsetCount(), named_sets);
    // The loop left the list at its end. After a new start, the -1 comes from the argument.
    HPsymsetListStart();
    EXPECT_EQ(HPsymsetListNext(-1), -1);
}

TEST(SymbolSets, of_the_bitmap_font_are_complete_in_its_characters_but_for_cyrillic)
{
    EXPECT_TRUE(std::ranges::is_sorted(PDIinternalSet));
    constexpr int cyrillic = PDIsymbolSet(10, 'N');
    for (const SymSetTab &set : SymSetTabs) {
        if (!set.forBitmaps || !set.translation || set.value == cyrillic)
            continue;
        for (std::int32_t character : *set.translation)
            EXPECT_TRUE(PDIisMarker(character) || PDI1unicodeToInternal(character) < CsetSize)
                << set.name << " " << character;
    }
}

TEST(MasterSymbolList, converts_both_ways)
{
    constexpr int msl_number_of_a = 34;
    EXPECT_EQ(PDI1unicodeToMSL('A'), msl_number_of_a);
    EXPECT_EQ(PDI1mslToUnicode(msl_number_of_a), 'A');
    EXPECT_EQ(PDI1unicodeToMSL(0x4e00), CHAR_UNDEFINED);
    EXPECT_TRUE(PDI1validMSL(488));
    EXPECT_FALSE(PDI1validMSL(489));  // in the first gap of the list
}

}  // namespace
