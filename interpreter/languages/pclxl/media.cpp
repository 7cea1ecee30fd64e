/*
 * Turns the media attributes of a page into the interpreter's own paper records and option values.
 * Paper is found by code, by name or by a custom size, and is returned for the caller to set,
 * while tray, bin and media type take effect at once. Values that aren't known mostly fall back to
 * the current option, so a job goes on with a usable setting.
 */
#include "interpreter/languages/pclxl/media.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <string_view>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/options/option_text.h"

namespace {

using enum XLattr;

constexpr int other_legal_size = 255;  // means the same as eLegalPaper

// Compared with names that have gone through name_in(), so an alias must be in upper case and
// without spaces to match.
constexpr struct {
    std::string_view alias;
    const char *name;
} paper_aliases[] = {
    {"16K", "SIXTEENK184X260"},
    {"BIG16K", "SIXTEENK195X270"},
    {"32K", "S32K"},
    {"8.5X13", "FOLIO"},
    {"B5ENV", "ENVB5"},
    {"YOUGATA2", "C6"},
    {"C6ENV", "C6"},
    {"EXEC", "EXECUTIVE"},
};

// The trays and bins for the values of MediaSource and MediaDestination. 0 is the printer's own
// setting.
constexpr int sources[] = {0,
                           0,
                           OMpaperSource::MANUALFEED,
                           OMpaperSource::TRAY1,
                           OMpaperSource::TRAY1,
                           OMpaperSource::TRAY2,
                           OMpaperSource::ENVELOPE,
                           OMpaperSource::TRAY3};
constexpr int bins[] = {0, OMoutputBin::FACEDOWNBIN, OMoutputBin::FACEUPBIN,
                        OMoutputBin::OFFSETBIN};

using option_name = std::array<char, 32>;

// The text in upper case, as the options have it. Empty when no option has such a long name, or
// such a character.
option_name name_in(const XLAttribute &text, bool drops_spaces)
{
    // Filled with zeros, so the text is ended wherever the copying stops.
    option_name name{};
    std::size_t length = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (drops_spaces && text[i] == ' ')
            continue;
        // One place is kept for the final zero, which allows 31 characters. Dropped spaces don't
        // count towards them.
        if (length + 1 == name.size() || text[i] > 0x7f)
            return {};
        name[length++] = std::toupper(static_cast<int>(text[i]));
    }
    return name;
}

int current_paper()
{
    return OMGetCurrentEnum(OMPAPERSIZE, OMPRINTER);
}

// Reports the size and carries on with the printer's current paper, so callers always get a code.
int unknown_paper()
{
    XLreportError(XLerror::IllegalMediaSize);
    return current_paper();
}

int XLmediaSizeToPaper(int size)
{
    // These two values are settled before the search, as they don't depend on the table's codes.
    if (size == eDefaultPaper)
        return current_paper();
    if (size == other_legal_size)
        return OMpaper::LEGAL;
    std::span<const PDIpaperRecord> papers = PDIbuildPaperTable(PDI1res);
    auto paper = std::ranges::find(papers, size, &PDIpaperRecord::xlCode);
    return paper != papers.end() ? paper->code : unknown_paper();
}

int paper_of_name(const XLAttribute &text)
{
    // Without its spaces, "8.5 x 13" becomes "8.5X13", which the aliases turn into FOLIO. A name
    // that has no alias is looked up as it is.
    option_name given = name_in(text, true);
    const char *name = given.data();
    for (const auto &entry : paper_aliases)
        if (entry.alias == given.data())
            name = entry.name;
    int code = OMValueOfName(OMPAPERSIZE, OMPRINTER, name);
    return code >= 0 ? code : unknown_paper();
}

// The margins are those of PCL 5's custom paper.
PDIpaperRecord custom_paper(PDIpoint inches)
{
    // Starts from a copy, so the fields that aren't set below, the margins among them, keep the
    // values of the PCL 5 paper.
    PDIpaperRecord paper = *PDIfindPaper(OMpaper::PCL5CUSTOM, PDI1res);
    // Takes the margin off both sides. It reads paper.size when it is called, so the new size must
    // be set first.
    auto inside = [&](PDIipoint margin) { return paper.size - margin - margin; };
    paper.code = OMpaper::CUSTOM;
    paper.simplexOnly = true;
    paper.points = {PDItoInt(inches.x * 72), PDItoInt(inches.y * 72)};
    // At 600 dots per inch, 5 by 7 inches gives 3000 by 4200 dots here and 360 by 504 points
    // above. A margin of 100 dots would then leave 2800 by 4000.
    paper.size = {PDItoInt(inches.x * PDI1res.x), PDItoInt(inches.y * PDI1res.y)};
    paper.printable = inside(paper.printableOrigin);
    paper.portrait = inside(paper.portraitOffset);
    paper.landscape = inside(paper.landscapeOffset);
    return paper;
}

// Returns the paper of a custom size, for the page to set. None after a report.
std::optional<PDIpaperRecord> XLsetCustomMediaSize(PDIpoint size, std::size_t units)
{
    // The unit is an index into the table of measures, so it is checked before it is used.
    if (!XLcheck(units < std::size(XL_MEASURES_PER_INCH), XLerror::IllegalAttribute))
        return std::nullopt;
    PDIpoint inches{static_cast<float>(size.x / XL_MEASURES_PER_INCH[units]),
                    static_cast<float>(size.y / XL_MEASURES_PER_INCH[units])};
    PDIpaperRecord paper = custom_paper(inches);
    bool is_too_large = PDItoInt(inches.x) > PDI_MOST_CUSTOM_INCHES.x ||
                        PDItoInt(inches.y) > PDI_MOST_CUSTOM_INCHES.y;
    // A sheet narrower than its two margins gives zero or less here: 100 dots with margins of 60
    // leave -20.
    if (!is_too_large && paper.portrait.x > 0 && paper.landscape.y > 0)
        return paper;
    XLreportError(XLerror::IllegalMediaSize);
    return std::nullopt;
}

// The entry of the table, or the option's current value.
int choose(XLattr id, std::span<const int> table, int option, XLerror warning)
{
    // Of the eight sources, value 2 gives MANUALFEED, value 1 silently takes the current option,
    // and value 8 takes it after a warning.
    std::size_t value = XLgetAttrUbyte(id);
    if (value >= table.size())
        XLreportError(warning);
    else if (table[value] != 0)
        return table[value];
    return OMGetCurrentEnum(option, OMSYSTEM);
}

}  // namespace

std::optional<PDIpaperRecord> XLgetMediaSize()
{
    // A custom size needs both of its attributes, and neither may stand beside MediaSize. Any
    // other mixture gives none, without a report from here.
    int custom_attributes = XLcountAttrs({CustomMediaSize, CustomMediaSizeUnits});
    if (XLhasAttr(MediaSize) && custom_attributes == 0) {
        XLAttribute size = XLgetAttr(MediaSize, {XL_UBYTE, XL_UBYTE_ARRAY});
        int code = size.type == XL_UBYTE ? XLmediaSizeToPaper(size[0]) : paper_of_name(size);
        return PDIgetPaperInfo(code, PDI1res);
    }
    if (XLhasAttr(MediaSize) || custom_attributes != 2)
        return std::nullopt;
    PDIpoint size = XLgetAttrUint16OrRealXY(CustomMediaSize);
    return XLsetCustomMediaSize(size, XLgetAttrUbyte(CustomMediaSizeUnits));
}

void XLsetMediaSource()
{
    if (XLhasAttr(MediaSource))
        gsSetPaperSource(pPDIstate,
                         choose(MediaSource, sources, OMPAPERSRC, XLerror::IllegalMediaSource));
}

void XLsetMediaDestination()
{
    if (XLhasAttr(MediaDestination))
        PDIsetbin(choose(MediaDestination, bins, OUTPUTDEST, XLerror::IllegalMediaDestination));
}

void XLsetMediaType()
{
    if (!XLhasAttr(MediaType))
        return;
    // Spaces are kept here, unlike in paper names, so they must match those of the option's value.
    option_name name = name_in(XLgetAttrName(MediaType), false);
    // The type goes into the option itself, where doBeginPage() reads it to decide about duplex. A
    // negative result means an unknown name and leaves the option alone.
    if (int type = OMValueOfName(PAPERTYPE, OMPRINTER, name.data()); type >= 0)
        OMSetCurrentEnum(PAPERTYPE, OMPRINTER, type);
}
