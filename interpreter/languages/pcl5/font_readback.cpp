// The answer to an inquiry about fonts: for each font, the escape sequences that select it.
#include <algorithm>
#include <array>
#include <optional>
#include <tuple>

#include "interpreter/languages/pcl5/font_numbers.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/pool_array.h"
#include "interpreter/languages/pcl5/replies.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

// The room for the symbol sets of one font. HPSymSetsThatMachFont fills arrays of this size, and
// the count it returns cuts them down to the filled part.
constexpr std::size_t most_sets = 100;

// True for an inquiry about the selected font alone. Size, symbol set and opening bracket then
// come from the active request, because a scalable font has no size of its own.
bool reports_selection()
{
    return parse.locationType == LOCATION_SELECTED;
}

// The host fills in the size of a scalable font, unless that is the selected one.
void send_size(const FONT &font)
{
    const HPFontDesc &request = HPActiveRequest();
    // A fixed bitmap font reports both pitch and height, a proportional one its height. A scalable
    // font reports just the one that decides its size: pitch when fixed, height when proportional.
    if (!font.scalable) {
        if (font.spacingFixed)
            PCLMsgOut("%.2fh", HPCharactersPerInch(HPConvertedPitch(font)));
        PCLMsgOut("%.1fv", HPPoints(HPConvertedHeight(font)));
    } else if (!reports_selection()) {
        PCLMsgOut("__%c", font.spacingFixed ? 'h' : 'v');
    } else if (font.spacingFixed) {
        PCLMsgOut("%.2fh", HPCharactersPerInch(request.pitch));
    } else {
        PCLMsgOut("%.1fv", HPPoints(request.height));
    }
}

// Without a `set` the symbol set sequence is left out, which suits an unbound font whose sets
// follow in a list of their own.
void send_select_line(const FONT &font, std::optional<int> set)
{
    // The closing bracket addresses the secondary font. It is used only when the selected font is
    // asked for and the secondary request is active.
    char opening = reports_selection() && !options.primaryActive ? ')' : '(';
    PCLMsgOut("SELECT=\"");
    if (set)
        PCLMsgOut("<Esc>%c%d%c", opening, PDIsymbolSetNumber(*set), PDIsymbolSetLetter(*set));
    // The parameters share one sequence: small letters continue it and the capital T ends it, so
    // the typeface must come last. An upright fixed bitmap font of medium weight, 10 pitch and 12
    // points gives <Esc>(s0p10.00h12.0v0s0b, then the typeface and T.
    PCLMsgOut("<Esc>%cs%dp", opening, !font.spacingFixed);
    send_size(font);
    PCLMsgOut("%ds%db%dT", font.style, font.weight, font.typeface);
    if (font.isSoft() && !font.originalStringID)
        PCLMsgOut("<Esc>%c%dX", opening, font.FontID.name.numericID);
    PCLMsgOut("\"\r\n");
}

// `offset` counts the symbol sets of the resident bitmap font.
void MakeFontExtLines(const FONT &font, int offset)
{
    // A resident font gets its number, moved on by `offset` so that each set of the bitmap font
    // has its own. Temporary downloads have no number, hence NONE.
    if (font.Origin == OrgRomSys)
        PCLMsgOut("DEFID=\"I %d\"\r\n", offset + HPFontNumberOfIndex(font.ID, OrgRomSys));
    else if (!font.isSoft() || font.Temporary)
        PCLMsgOut("DEFID=NONE\r\n");
    else
        PCLMsgOut("DEFID=\"S %d\"\r\n", HPFontNumberOfIndex(font.ID, font.Origin));
    PCLMsgOut("NAME=\"%.*s\"\r\n", int(font.name.size()), font.name.data());
}

void report_scalable(const FONT &font, bool extended)
{
    // A bound font can print only its own set, and a selected font is reported with the requested
    // one. In both cases one complete line is enough.
    if (font.bound || reports_selection()) {
        send_select_line(font, font.bound ? font.symbolSet : HPActiveRequest().symSet);
    } else {
        std::array<int, most_sets> sets;
        send_select_line(font, {});
        HPSendSymbolSets("SYMBOLSETS", std::span(sets).first(HPSymSetsThatMachFont(sets, font)));
    }
    if (extended)
        MakeFontExtLines(font, 0);
}

void report_bitmap(const FONT &font, bool extended)
{
    std::array<int, most_sets> own;
    std::span<const int> sets = std::span(own).first(HPSymSetsThatMachFont(own, font));
    // One line is sent for each set: the requested one for the selected font, the fixed list for
    // the resident font, and the matching sets for a download.
    if (reports_selection())
        sets = {&HPActiveRequest().symSet, 1};
    else if (font.Origin == OrgRomSys)
        sets = HPbitmapFontSets;

    for (int set : sets) {
        send_select_line(font, set);
        // The row in the list is the offset of the font number: 10U is in row 0 and 8U in row 1. A
        // set that isn't listed counts as row 0, and downloads ignore the offset.
        auto row = std::ranges::find(HPbitmapFontSets, set);
        if (extended)
            MakeFontExtLines(font,
                             row == HPbitmapFontSets.end() ? 0 : row - HPbitmapFontSets.begin());
    }
}

void HPFontInfoLines(const FONT &font, bool extended)
{
    if (font.scalable)
        report_scalable(font, extended);
    else
        report_bitmap(font, extended);
    if (reports_selection())
        PCLMsgOut("LOCTYPE=%d\r\nLOCUNIT=1\r\n",
                  font.Origin == OrgRomSys ? LOCATION_INTERNAL : LOCATION_DOWNLOADED);
}

bool is_in_location(const FONT &font)
{
    return parse.locationType == LOCATION_ALL ||
           (parse.locationType == LOCATION_INTERNAL && font.Origin == OrgRomSys) ||
           (font.Origin == OrgRamDLL && HPLocationHasDownload(!font.Temporary));
}

// Unbound before bound, fixed before proportional, and bitmaps last. Light weights follow the
// others of their typeface, whatever their style.
std::tuple<int, int, bool, int, int, int> sort_key(const FONT *font)
{
    if (!font->scalable)
        return {4, font->typeface, false, 0, 0, font->ID};
    // Gives 0 for unbound fixed, 1 for unbound proportional, 2 for bound fixed and 3 for bound
    // proportional fonts, all below the 4 of bitmaps.
    int group = (font->bound ? 2 : 0) + (font->spacingFixed ? 0 : 1);
    bool is_light = font->weight < 0;
    int style = is_light ? 0 : font->style;
    // False sorts before true, which puts light weights last within a typeface. The ID settles
    // ties, since the sort isn't stable.
    return {group, font->typeface, is_light, style, font->weight, font->ID};
}

}  // namespace

HPreplyError HPInfoFonts(bool extended)
{
    int location = parse.locationType, unit = parse.locationUnit;
    if (location == LOCATION_UNDEFINED ||
        (location == LOCATION_DOWNLOADED && unit > UNIT_PERMANENT) ||
        (location == LOCATION_INTERNAL && unit != UNIT_ALL))
        return REPLY_INVALID_LOCATION;
    if (reports_selection()) {
        // The stored font index may be out of date, so the request is validated before the index
        // is used.
        HPEnsureCurrentFont();
        HPFontInfoLines(*HPLiveFont(HPActiveRequest().fontIndex), extended);
        return REPLY_COMPLETE;
    }

    // The fonts are collected and sorted before anything is sent, so running out of room yields an
    // error and not half a list. HPLiveFont leaves out unused and derived entries.
    HPpoolArray<const FONT *> fonts;
    for (const FONT *font : PDIfonts())
        if (HPLiveFont(font->ID) && is_in_location(*font) && !fonts.append({&font, 1}))
            return REPLY_INTERNAL_ERROR;
    std::ranges::sort(fonts.items(), {}, sort_key);
    for (const FONT *font : fonts.items())
        HPFontInfoLines(*font, extended);
    return fonts.items().empty() ? REPLY_NONE : REPLY_COMPLETE;
}
