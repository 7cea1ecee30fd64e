// From the codes of a job to those of the current font. Each code is translated when it is asked
// for, so there is no table that downloads or deletions could leave out of date.
#include <algorithm>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"

namespace {

PDIsymbolSetState requested;

// The set that codes are read in: a built-in or a downloaded one, or neither for the font's own.
struct active_set {
    const SymSetTab *built_in;
    const HPSymSetHead *downloaded;
};

bool has_own_characters(const FONT &font)
{
    return font.scalable ? !font.engineHandle.resident : font.fontType != FONT_INTERNAL;
}

// A downloaded set must be in Unicode. Unless the font is downloaded, too, the set may only need
// collections of characters that the resident text fonts have.
bool suits(const HPSymSetHead &set, const FONT &font)
{
    return set.Format == SSFORMUNI &&
           (font.Origin == OrgRamDLL || PDIhasCollections(FRS_TEXT_COMPLEMENT, set.requirements));
}

// A bound font keeps its own set, unless it is resident. Roman-8 stands in for a set that is
// unknown or doesn't suit the font, and ASCII for one that the bitmap font can't print.
active_set set_for(const FONT &font)
{
    bool keeps_its_set = font.bound && font.Origin != OrgRomSys;
    CHARSET index = keeps_its_set ? PDI1symsetBuiltIn(font.symbolSet) : requested.index;
    if (index == DownloadIdx)
        if (const HPSymSetHead *set = PDI1symsetFind(requested.value); set && suits(*set, font))
            return {nullptr, set};
    if (index == CSET_NONE && keeps_its_set && has_own_characters(font))
        return {};
    if (index == CSET_NONE || index == DownloadIdx || !SymSetTabs[index].translation)
        index = CSET_ROMAN8;
    return {&SymSetTabs[font.scalable || SymSetTabs[index].forBitmaps ? index : CSET_ASCII]};
}

// The code's Unicode character in the set, or a marker. Codes of two bytes are Unicode already.
std::int32_t unicode_of(int code, active_set set)
{
    if (code > 0xff)
        return code < CHAR_UNMAPPED ? code : CHAR_BLANK;
    if (set.built_in)
        return (*set.built_in->translation)[code];
    if (!set.downloaded)
        return CHAR_UNDEFINED;
    if (code < set.downloaded->firstCode || code > set.downloaded->lastCode)
        return CHAR_BLANK;
    std::int32_t unicode = set.downloaded->characters[code - set.downloaded->firstCode];
    return unicode == CHAR_UNMAPPED ? CHAR_BLANK : unicode;
}

// What a downloaded font lacks is taken from a resident one: the result is -u for its Unicode
// character u.
std::int32_t translate_for_soft_outlines(int code, const FONT &font)
{
    if (font.bound && PDIsclhas(font.engineHandle, code))
        return code;
    active_set set = set_for(font);
    std::int32_t unicode = unicode_of(code, set);
    if (PDIisMarker(unicode))
        return unicode;
    bool by_msl = font.fontType == FONT_UNBOUND_MSL && set.built_in;
    std::int32_t own = by_msl ? PDI1unicodeToMSL(unicode) : unicode;
    if (!font.bound && !PDIisMarker(own) && PDIsclhas(font.engineHandle, own))
        return own;
    return font.Origin == OrgRamDLL && unicode > 0 ? -unicode : CHAR_UNDEFINED;
}

}  // namespace

void PDIcharacterset(CHARSET setIdx, int symbolSet)
{
    FONT_TRACE(TRANSLATION, "PDIcharacterset(%d, %d)\n", setIdx, symbolSet);
    DBGassert(setIdx >= 0 && setIdx < std::ssize(SymSetTabs));
    requested = {setIdx, symbolSet};
}

void PDI1resetSymbolSet()
{
    requested = {};
}

const PDIsymbolSetState &PDIcurrentSymbolSet()
{
    if (!PDIf)
        return requested;
    const FONT &font = *PDIfbase(PDIf);
    active_set set = font.scalable || !has_own_characters(font) ? set_for(font) : active_set{};
    requested.type = set.built_in     ? set.built_in->type
                     : set.downloaded ? PDIfontType(set.downloaded->type)
                                      : font.fontType;
    return requested;
}

std::int32_t PDI1xlat(int code)
{
    FONT &font = *PDIfbase(PDIf);
    if (code < 0)
        return CHAR_UNDEFINED;
    if (PDIisMarker(code) || font.twoByte)
        return code;
    if (has_own_characters(font))
        return font.scalable            ? translate_for_soft_outlines(code, font)
               : font.tbheads.get(code) ? code
                                        : CHAR_UNDEFINED;

    active_set set = set_for(font);
    std::int32_t unicode = unicode_of(code, set);
    if (font.scalable || PDIisMarker(unicode))
        return unicode;
    std::int32_t index = PDI1unicodeToInternal(unicode);
    return index == CHAR_UNMAPPED && set.downloaded ? CHAR_BLANK : index;
}
