/*
 * Turns a compact table of papers, kept at 300 dpi, into full records at the resolution that is
 * asked for. record_of() derives the printable area and the logical pages from the sheet and its
 * margins, and scaled() converts the lengths. PDIfindPaper() looks in the scaled table, or builds
 * a custom paper from the options; PDIgetPaperInfo() adds the fallbacks and returns a copy. The
 * table and the custom record are static and get overwritten, so pointers and spans into them go
 * stale at another resolution or at the next custom lookup.
 */
#include "interpreter/graphics/page/paper.h"

#include <algorithm>
#include <array>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

using namespace OMpaper;

constexpr int table_dpi = 300;
constexpr int custom_units_per_inch = 2540;  // of the options: hundredths of a millimetre

// What distinguishes one paper from another, at 300 dpi.
struct paper_traits {
    std::uint16_t code, pcl_code;
    std::uint8_t xl_code;
    bool envelope, simplex_only;
    PDIipoint points, size;
    // Each is taken off twice, once at either end. Letter's logical page is 2550 - 2 * 75 = 2400
    // dots wide in portrait, and 3300 - 2 * 60 = 3180 along the feed in landscape.
    int side_margin, top_margin;  // of the logical page: upright, and in landscape
    PDIipoint second_printable, second_printable_origin;
    PDIipoint printable = {};  // where it isn't the sheet less the origin on all sides
    PDIipoint printable_origin = {50, 50};
};

// clang-format off
constexpr paper_traits papers[] = {
    // A5L is A5 that is fed long edge first: its printable area shows that.
    // MONSTER's printable area is longer than its sheet; no page is cut to it.
    {LETTER, 2, 0, false, false, {612, 792}, {2550, 3300}, 75, 60, {2450, 3200}, {50, 50}},
    {LEGAL, 3, 1, false, false, {612, 1008}, {2550, 4200}, 75, 60, {2450, 4100}, {50, 50}},
    {EXECUTIVE, 1, 3, false, true, {522, 756}, {2175, 3150}, 75, 60, {2032, 3016}, {75, 70}},
    {A4, 26, 2, false, false, {595, 842}, {2480, 3507}, 71, 59, {2424, 3368}, {40, 78}},
    {A5, 25, 16, false, true, {420, 595}, {1748, 2480}, 75, 60, {1648, 2380}, {50, 50}},
    {A6, 24, 17, false, true, {297, 420}, {1240, 1754}, 71, 59, {1140, 1654}, {50, 50}},
    {COM10, 81, 6, true, true, {297, 684}, {1237, 2850}, 75, 60, {1137, 2750}, {75, 58}},
    {MONARCH, 80, 7, true, true, {279, 540}, {1162, 2250}, 75, 60, {1062, 2150}, {75, 52}},
    {C5, 91, 8, true, true, {459, 649}, {1913, 2704}, 71, 59, {1824, 2592}, {75, 50}},
    {C6, 92, 220, true, true, {323, 459}, {1346, 1913}, 71, 59, {1246, 1813}, {75, 50}},
    {B5, 100, 12, false, true, {499, 708}, {2078, 2952}, 71, 59, {2000, 2840}, {75, 50}},
    {DL, 90, 9, true, true, {312, 624}, {1299, 2598}, 71, 59, {1216, 2480}, {75, 54}},
    {JISB5, 45, 11, false, true, {516, 728}, {2149, 3035}, 71, 59, {2065, 2912}, {75, 50}},
    {PCL5CUSTOM, 101, PDI_NO_XL_MEDIA, false, false, {0, 0}, {2550, 4200}, 75, 60, {0, 0}, {0, 0}},
    {JPOST, 71, 14, false, true, {283, 419}, {1181, 1748}, 71, 59, {1070, 1640}, {50, 50}},
    {STATEMENT, 15, 219, false, true, {396, 612}, {1650, 2550}, 75, 59, {1550, 2450}, {50, 50}},
    {FOLIO, 10, 217, false, false, {612, 932}, {2551, 3900}, 75, 59, {2450, 3800}, {50, 50}},
    {OFICIO, 123, 218, false, false, {612, 964}, {2551, 4016}, 75, 59, {2451, 3916}, {50, 50}},
    {SIXTEENK184X260, 34, 214, false, true, {522, 737}, {2185, 3071}, 75, 59, {2074, 2971},
     {50, 50}},
    {SIXTEENK195X270, 17, 213, false, true, {553, 766}, {2303, 3189}, 75, 59, {2203, 3089},
     {50, 50}},
    {ZL, 326, 221, false, true, {340, 652}, {1417, 2717}, 71, 59, {1317, 2617}, {50, 50}},
    {B6, 328, 222, false, true, {354, 499}, {1476, 2079}, 71, 59, {1376, 1979}, {50, 50}},
    {S32K, 316, 216, false, true, {369, 524}, {1535, 2185}, 71, 59, {1435, 2085}, {50, 50}},
    {BIG32K, 317, 215, false, true, {383, 553}, {1594, 2303}, 71, 59, {1494, 2203}, {50, 50}},
    {A5L, 318, 226, false, true, {595, 420}, {1748, 2480}, 75, 60, {2380, 1648}, {50, 50},
     {2380, 1648}},
    {MONSTER, 0, PDI_NO_XL_MEDIA, false, true, {2160, 3240}, {9000, 13500}, 150, 150,
     {8900, 13400}, {50, 50}, {8850, 14000}, {75, 75}},
};
// clang-format on

PDIpaperRecord record_of(const paper_traits &paper)
{
    // Portrait loses only width and landscape only length; the other dimension stays that of the
    // sheet.
    PDIipoint side{paper.side_margin, 0}, top{0, paper.top_margin};
    // A zero area means that it follows from the sheet: Letter gets 2550 - 50 - 50 = 2450 by 3200
    // dots.
    bool has_own_area = paper.printable != PDIipoint{};
    return {.code = paper.code,
            .pclCode = paper.pcl_code,
            .xlCode = paper.xl_code,
            .envelope = paper.envelope,
            .simplexOnly = paper.simplex_only,
            .points = paper.points,
            .size = paper.size,
            .printable = has_own_area
                             ? paper.printable
                             : paper.size - paper.printable_origin - paper.printable_origin,
            .printableOrigin = paper.printable_origin,
            .portrait = paper.size - side - side,
            .portraitOffset = side,
            .landscape = paper.size - top - top,
            .landscapeOffset = top,
            .secondPrintable = paper.second_printable,
            .secondPrintableOrigin = paper.second_printable_origin};
}

// What scales with the resolution.
constexpr PDIipoint PDIpaperRecord::*lengths[] = {
    &PDIpaperRecord::size,
    &PDIpaperRecord::printable,
    &PDIpaperRecord::printableOrigin,
    &PDIpaperRecord::portrait,
    &PDIpaperRecord::portraitOffset,
    &PDIpaperRecord::landscape,
    &PDIpaperRecord::landscapeOffset,
    &PDIpaperRecord::secondPrintable,
    &PDIpaperRecord::secondPrintableOrigin,
};

// Expects lengths at 300 dpi, so a record must pass through here only once. Multiplying before
// dividing keeps the precision, and what is left of a dot is cut off. The size in points does not
// depend on the resolution and stays.
PDIpaperRecord scaled(PDIpaperRecord paper, PDIipoint resolution)
{
    for (auto length : lengths)
        paper.*length = {(paper.*length).x * resolution.x / table_dpi,
                         (paper.*length).y * resolution.y / table_dpi};
    // At 400 dpi, for example, Letter's 2450 dots become 3266, which is rounded up to 3272.
    // Multiples of 300 dpi keep the exact width.
    if (resolution.x % table_dpi != 0)
        paper.printable.x = (paper.printable.x + 7) / 8 * 8;  // rows of whole bytes
    // PDIbuildPaperTable() tells by this whether its table still fits.
    paper.resolution = resolution;
    return paper;
}

// Cuts off fractions of a dot: 21000 hundredths of a millimetre are 21000 * 300 / 2540 = 2480
// dots, the width of A4 in the table.
int custom_dots(int option)
{
    return OMGetCurrentInt(option, OMPRINTER) * table_dpi / custom_units_per_inch;
}

// The size in the options, whose margin is that of the logical page. Null when no page fits it.
const PDIpaperRecord *find_custom_paper(PDIipoint resolution)
{
    // One record serves all calls. It is overwritten even when the result is null.
    static PDIpaperRecord paper;
    PDIipoint size{custom_dots(OMCUSTOMWIDTH), custom_dots(OMCUSTOMHEIGHT)};
    int margin = custom_dots(OMCUSTOMMARGIN);
    paper = record_of({.code = CUSTOM,
                       .xl_code = PDI_NO_XL_MEDIA,
                       .simplex_only = true,
                       .points = {size.x * 72 / table_dpi, size.y * 72 / table_dpi},
                       .size = size,
                       .side_margin = margin,
                       .top_margin = margin});
    // The origin takes 50 dots from each side, so a sheet of 100 dots or less in either direction
    // has nothing to print on. A margin of half the sheet or more leaves no logical page. Both
    // limits are checked before scaling, so the verdict is the same at every resolution.
    bool is_too_small =
        std::min({paper.printable.x, paper.printable.y, paper.portrait.x, paper.landscape.y}) <= 0;
    // Whole inches are compared: a width of 3899 dots counts as 12 inches and passes, 3900 count
    // as 13 and fail.
    bool is_too_large = size.x / table_dpi > PDI_MOST_CUSTOM_INCHES.x ||
                        size.y / table_dpi > PDI_MOST_CUSTOM_INCHES.y;
    paper = scaled(paper, resolution);
    return is_too_small || is_too_large ? nullptr : &paper;
}

}  // namespace

std::span<const PDIpaperRecord> PDIbuildPaperTable(PDIipoint resolution)
{
    static std::array<PDIpaperRecord, std::size(papers)> table;
    // Must come before the comparison below. The table starts out zeroed, so a resolution of (0,
    // 0) would match it and return it unfilled.
    if (resolution == PDIipoint{})
        resolution = {table_dpi, table_dpi};
    // The entries are always scaled together, so the first one speaks for the whole table.
    if (table[0].resolution != resolution)
        for (std::size_t i = 0; i < table.size(); ++i)
            table[i] = scaled(record_of(papers[i]), resolution);
    return table;
}

const PDIpaperRecord *PDIfindPaper(int code, PDIipoint resolution)
{
    // The table has no entry for CUSTOM, whose size is read from the options at each call.
    if (code == CUSTOM)
        return find_custom_paper(resolution);
    auto table = PDIbuildPaperTable(resolution);
    auto found = std::ranges::find(table, code, &PDIpaperRecord::code);
    return found == table.end() ? nullptr : &*found;
}

// Changes both the current paper option and the graphics state, which have to agree. An unknown
// default leaves both alone. Needs pPDIstate once a default is known.
int PDIinstallDefaultPaper()
{
    int code = OMGetDefaultEnum(OMPAPERSIZE, OMPRINTER);
    if (code != UNKNOWN) {
        DBGwarn(DBGPCL, "PDIinstallDefaultPaper: installing Default paper \n");
        OMSetCurrentEnum(OMPAPERSIZE, OMPRINTER, code);
        gsSetPaperSize(pPDIstate, code);
    }
    return code;
}

PDIpaperRecord PDIgetPaperInfo(int code, PDIipoint resolution)
{
    // The installed record is returned as it is, without regard to `resolution` or to options that
    // have changed since.
    if (code == CUSTOM && PDI1page.currentPaper.code == CUSTOM)
        return PDI1page.currentPaper;
    const PDIpaperRecord *paper = PDIfindPaper(code, resolution);
    // Also reached when a custom size doesn't fit. Looking up a paper can thus change the current
    // one, but only while PCL runs.
    if (!paper && pPDIstate && PDIisPCL(pPDIstate))
        paper = PDIfindPaper(PDIinstallDefaultPaper(), resolution);
    // Letter is in the table, so this last lookup can't be null.
    return paper ? *paper : *PDIfindPaper(LETTER, resolution);
}
