/*
 * Translates between PCL's symbol set numbers and the names that PJL uses, by searching one table
 * from its start. The same table serves a walk over all sets, whose position is a single shared
 * variable: HPsymsetListStart() has to come first, and two walks can't overlap.
 */
#include "interpreter/languages/pjl/pcl_lists.h"

#include <algorithm>
#include <iterator>

namespace {

struct symbolSet {
    // The number times 32 plus the letter's place in the alphabet: 8U is 8 * 32 + 21 = 277.
    int number;
    const char *name;
};
// The order counts where one name begins another. "PC8" fits both PC-8 and PC-850, and the first
// match wins, so PC-8 has to stand first.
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

const symbolSet *listed;  // where the walk over the symbol sets stands

char upper(char c)
{
    return c >= 'a' && c <= 'z' ? c + 'A' - 'a' : c;
}

bool matches(const char *name, std::string_view text)
{
    // "WIN30" fits "WIN 3.0": the blank is skipped before the 3 and the period before the 0. Names
    // may go on after the text ends, so an empty text fits the first set.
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
    // After -1 the walk must be started again before the next call, since `listed` can't move
    // beyond the end.
    return ++listed == std::end(symbolSets) ? -1 : listed->number;
}
