/*
 * Finds symbol sets by value, by PJL name or by walking the table, and keeps the sets that a job
 * downloads. Built-in sets are rows of the constant SymSetTabs, while downloaded ones are records
 * in PDIdlCsetList. Since all downloaded sets share the row DownloadIdx, a caller needs the value
 * as well to tell them apart. The walk keeps its place in a static variable, so there can be one
 * at a time, and HPsymsetListStart() comes before HPsymsetListNext().
 */
#include "interpreter/fonts/symbol_sets/symbol_sets.h"

#include <algorithm>
#include <cctype>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/records/list.h"

HPSymSetHead *PDIdlCsetList;

namespace {

constexpr int rows = std::size(SymSetTabs);
constexpr int unknown_to_xl[] = {PDIsymbolSet(4, 'N'), PDIsymbolSet(15, 'Q'),
                                 PDIsymbolSet(11, 'N')};

CHARSET listed;  // where the walk over the named sets stands

// The text sets the length, so the beginning of a name is enough and an empty text matches every
// name. A separator in the name is skipped when the text has something else there: "pc8tk" matches
// "PC-8 TK".
bool name_matches(const char *name, std::string_view text)
{
    for (unsigned char c : text) {
        bool is_separator = *name == ' ' || *name == '.' || *name == '-';
        if (is_separator && c != *name)
            ++name;
        if (!*name || std::toupper(c) != *name)
            return false;
        ++name;
    }
    return true;
}

// Starts at `from` itself and passes over rows without a PJL name. A start outside the table gives
// -1 at once. On -1 `listed` stays where it was, so a walk that has run off one end can still turn
// back.
int walk_to_named(CHARSET from, int direction)
{
    for (CHARSET i = from; i >= 0 && i < rows; i += direction)
        if (SymSetTabs[i].pjlName) {
            listed = i;
            return SymSetTabs[i].value;
        }
    return -1;
}

HPSymSetHead *find_downloaded(int value)
{
    HPSymSetHead *set = PDIdlCsetList;
    while (set && set->value != value)
        set = set->next;
    return set;
}

void delete_set(HPSymSetHead *set)
{
    listRemove(PDIdlCsetList, set);
    PDI1free(set);
}

}  // namespace

// A downloaded set hides a built-in one of the same value.
CHARSET PDI1symsetLookup(int value, bool includeDownloaded)
{
    if (includeDownloaded && find_downloaded(value))
        return DownloadIdx;
    auto found = std::ranges::find(SymSetTabs, value, &SymSetTab::value);
    // Row 0 has CSET_NEVERMIND as its value, so a search for that would otherwise succeed.
    bool is_known = value != CSET_NEVERMIND && found != SymSetTabs.end();
    return is_known ? found - SymSetTabs.begin() : CSET_NEVERMIND;
}

CHARSET PDI1symsetBuiltIn(int value)
{
    CHARSET row = PDI1symsetLookup(value, false);
    return row == CSET_NEVERMIND ? CSET_NONE : row;
}

CHARSET PDI1symsetType(int value)
{
    return find_downloaded(value) ? DownloadIdx : PDI1symsetBuiltIn(value);
}

const char *PDI1symsetName(CHARSET setIdx)
{
    DBGassert(setIdx > 0 && setIdx < rows);
    return SymSetTabs[setIdx].name;
}

// The pointers for a downloaded set point into its record and are valid only until it is replaced
// or deleted.
PDIrequirements PDI1symsetRequirements(CHARSET setIdx, int value)
{
    DBGassert(setIdx >= 0 && setIdx < rows);
    if (setIdx != DownloadIdx)
        return {&SymSetTabs[setIdx].mslRequirements, &SymSetTabs[setIdx].unicodeRequirements};
    const HPSymSetHead *set = find_downloaded(value);
    if (!set)
        return {};
    return set->Format == SSFORMMSL ? PDIrequirements{.msl = &set->requirements}
                                    : PDIrequirements{.unicode = &set->requirements};
}

const char *PDI1symsetPJLName(int value)
{
    return SymSetTabs[PDI1symsetType(value)].pjlName;
}

// The first row that matches wins: "PC-8" gives 10U, not the later "PC-8 DN".
int PDI1symsetByPJLName(std::string_view text)
{
    for (const SymSetTab &set : SymSetTabs)
        if (set.pjlName && name_matches(set.pjlName, text))
            return set.value;
    return -1;
}

int PDI1symsetCount()
{
    return std::ranges::count_if(SymSetTabs, [](const SymSetTab &set) { return set.pjlName; });
}

// A known set without a PJL name starts the walk at the next one that has it: 0E leads to 0N.
int HPsymsetListStart(int value)
{
    int first = walk_to_named(value == -1 ? 0 : PDI1symsetLookup(value, false), 1);
    if (first == -1)
        DBGwarn(DBGPDI1, "HPsymsetListStart: Can't start symbol set list with set %d\n", value);
    return first;
}

int HPsymsetListNext(int direction)
{
    if (direction != 1 && direction != -1) {
        DBGwarn(DBGPDI1, "HPsymsetListNext: Illegal operation %d\n", direction);
        DBGstop();
    }
    return walk_to_named(listed + direction, direction);
}

CHARSET XLsymSetCharset(int value)
{
    if (std::ranges::count(unknown_to_xl, value))
        return CSET_NONE;
    return PDI1symsetBuiltIn(value);
}

const PDItranslation &XLcharxlat(CHARSET charset)
{
    DBGassert(charset >= 0 && charset < rows);
    const SymSetTab &set = SymSetTabs[charset];
    // PCL XL doesn't know the Roman Extension.
    bool has_table = set.translation && set.value != SYMSET_ROMAN_EXTENSION;
    return has_table ? *set.translation : *SymSetTabs[CSET_ROMAN8].translation;
}

// The copy is made before the old set is deleted, so a lack of memory leaves that one in place.
bool PDI1symsetAdd(const HPSymSetHead &set)
{
    DBGassert(set.Format == SSFORMMSL || set.Format == SSFORMUNI);
    PDIowned<HPSymSetHead[]> copy = PDInewArray<HPSymSetHead>(1);
    if (!copy)
        return false;
    copy[0] = set;
    PDI1symsetDelete(set.value);
    listAppend(PDIdlCsetList, copy.release());
    return true;
}

const HPSymSetHead *PDI1symsetFind(int value)
{
    return find_downloaded(value);
}

bool PDI1symsetSetTemporary(int value, bool temporary)
{
    HPSymSetHead *set = find_downloaded(value);
    if (set)
        set->temporary = temporary;
    return set != nullptr;
}

bool PDI1symsetDelete(int value)
{
    HPSymSetHead *set = find_downloaded(value);
    if (set)
        delete_set(set);
    return set != nullptr;
}

void PDI1symsetDeleteDownloaded(bool all)
{
    for (HPSymSetHead *set = PDIdlCsetList, *next; set; set = next) {
        // Read now, because delete_set() frees the record.
        next = set->next;
        if (all || set->temporary)
            delete_set(set);
    }
}
