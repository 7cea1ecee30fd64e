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

// clang-format off
constexpr PDIpaperRecord papers[] = {
    // code, PCL, PCL XL, envelope, simplex only, points, size, printable, its origin,
    // portrait, its offset, landscape, its offset, second printable, its origin.
    // A5L is A5 that is fed long edge first: its printable area shows that.
    // MONSTER's printable area is longer than its sheet; no page is cut to it.
    {LETTER, 2, 0, false, false, {612, 792}, {2550, 3300}, {2450, 3200}, {50, 50},
     {2400, 3300}, {75, 0}, {2550, 3180}, {0, 60}, {2450, 3200}, {50, 50}},
    {LEGAL, 3, 1, false, false, {612, 1008}, {2550, 4200}, {2450, 4100}, {50, 50},
     {2400, 4200}, {75, 0}, {2550, 4080}, {0, 60}, {2450, 4100}, {50, 50}},
    {EXECUTIVE, 1, 3, false, true, {522, 756}, {2175, 3150}, {2075, 3050}, {50, 50},
     {2025, 3150}, {75, 0}, {2175, 3030}, {0, 60}, {2032, 3016}, {75, 70}},
    {A4, 26, 2, false, false, {595, 842}, {2480, 3507}, {2380, 3407}, {50, 50},
     {2338, 3507}, {71, 0}, {2480, 3389}, {0, 59}, {2424, 3368}, {40, 78}},
    {A5, 25, 16, false, true, {420, 595}, {1748, 2480}, {1648, 2380}, {50, 50},
     {1598, 2480}, {75, 0}, {1748, 2360}, {0, 60}, {1648, 2380}, {50, 50}},
    {A6, 24, 17, false, true, {297, 420}, {1240, 1754}, {1140, 1654}, {50, 50},
     {1098, 1754}, {71, 0}, {1240, 1636}, {0, 59}, {1140, 1654}, {50, 50}},
    {COM10, 81, 6, true, true, {297, 684}, {1237, 2850}, {1137, 2750}, {50, 50},
     {1087, 2850}, {75, 0}, {1237, 2730}, {0, 60}, {1137, 2750}, {75, 58}},
    {MONARCH, 80, 7, true, true, {279, 540}, {1162, 2250}, {1062, 2150}, {50, 50},
     {1012, 2250}, {75, 0}, {1162, 2130}, {0, 60}, {1062, 2150}, {75, 52}},
    {C5, 91, 8, true, true, {459, 649}, {1913, 2704}, {1813, 2604}, {50, 50},
     {1771, 2704}, {71, 0}, {1913, 2586}, {0, 59}, {1824, 2592}, {75, 50}},
    {C6, 92, 220, true, true, {323, 459}, {1346, 1913}, {1246, 1813}, {50, 50},
     {1204, 1913}, {71, 0}, {1346, 1795}, {0, 59}, {1246, 1813}, {75, 50}},
    {B5, 100, 12, false, true, {499, 708}, {2078, 2952}, {1978, 2852}, {50, 50},
     {1936, 2952}, {71, 0}, {2078, 2834}, {0, 59}, {2000, 2840}, {75, 50}},
    {DL, 90, 9, true, true, {312, 624}, {1299, 2598}, {1199, 2498}, {50, 50},
     {1157, 2598}, {71, 0}, {1299, 2480}, {0, 59}, {1216, 2480}, {75, 54}},
    {JISB5, 45, 11, false, true, {516, 728}, {2149, 3035}, {2049, 2935}, {50, 50},
     {2007, 3035}, {71, 0}, {2149, 2917}, {0, 59}, {2065, 2912}, {75, 50}},
    {PCL5CUSTOM, 101, PDI_NO_XL_MEDIA, false, false, {0, 0}, {2550, 4200}, {2450, 4100}, {50, 50},
     {2400, 4200}, {75, 0}, {2550, 4080}, {0, 60}, {0, 0}, {0, 0}},
    {JPOST, 71, 14, false, true, {283, 419}, {1181, 1748}, {1081, 1648}, {50, 50},
     {1039, 1748}, {71, 0}, {1181, 1630}, {0, 59}, {1070, 1640}, {50, 50}},
    {STATEMENT, 15, 219, false, true, {396, 612}, {1650, 2550}, {1550, 2450}, {50, 50},
     {1500, 2550}, {75, 0}, {1650, 2432}, {0, 59}, {1550, 2450}, {50, 50}},
    {FOLIO, 10, 217, false, false, {612, 932}, {2551, 3900}, {2451, 3800}, {50, 50},
     {2401, 3900}, {75, 0}, {2551, 3782}, {0, 59}, {2450, 3800}, {50, 50}},
    {OFICIO, 123, 218, false, false, {612, 964}, {2551, 4016}, {2451, 3916}, {50, 50},
     {2401, 4016}, {75, 0}, {2551, 3898}, {0, 59}, {2451, 3916}, {50, 50}},
    {SIXTEENK184X260, 34, 214, false, true, {522, 737}, {2185, 3071}, {2085, 2971}, {50, 50},
     {2035, 3071}, {75, 0}, {2185, 2953}, {0, 59}, {2074, 2971}, {50, 50}},
    {SIXTEENK195X270, 17, 213, false, true, {553, 766}, {2303, 3189}, {2203, 3089}, {50, 50},
     {2153, 3189}, {75, 0}, {2303, 3071}, {0, 59}, {2203, 3089}, {50, 50}},
    {ZL, 326, 221, false, true, {340, 652}, {1417, 2717}, {1317, 2617}, {50, 50},
     {1275, 2717}, {71, 0}, {1417, 2599}, {0, 59}, {1317, 2617}, {50, 50}},
    {B6, 328, 222, false, true, {354, 499}, {1476, 2079}, {1376, 1979}, {50, 50},
     {1334, 2079}, {71, 0}, {1476, 1961}, {0, 59}, {1376, 1979}, {50, 50}},
    {S32K, 316, 216, false, true, {369, 524}, {1535, 2185}, {1435, 2085}, {50, 50},
     {1393, 2185}, {71, 0}, {1535, 2067}, {0, 59}, {1435, 2085}, {50, 50}},
    {BIG32K, 317, 215, false, true, {383, 553}, {1594, 2303}, {1494, 2203}, {50, 50},
     {1452, 2303}, {71, 0}, {1594, 2185}, {0, 59}, {1494, 2203}, {50, 50}},
    {A5L, 318, 226, false, true, {595, 420}, {1748, 2480}, {2380, 1648}, {50, 50},
     {1598, 2480}, {75, 0}, {1748, 2360}, {0, 60}, {2380, 1648}, {50, 50}},
    {MONSTER, 0, PDI_NO_XL_MEDIA, false, true, {2160, 3240}, {9000, 13500}, {8850, 14000}, {75, 75},
     {8700, 13500}, {150, 0}, {9000, 13200}, {0, 150}, {8900, 13400}, {50, 50}},
};
// clang-format on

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

PDIpaperRecord scaled(PDIpaperRecord paper, PDIipoint resolution)
{
    for (auto length : lengths)
        paper.*length = {(paper.*length).x * resolution.x / table_dpi,
                         (paper.*length).y * resolution.y / table_dpi};
    if (resolution.x % table_dpi != 0)
        paper.printable.x = (paper.printable.x + 7) / 8 * 8;  // rows of whole bytes
    paper.resolution = resolution;
    return paper;
}

int custom_dots(int option)
{
    return OMGetCurrentInt(option, OMPRINTER) * table_dpi / custom_units_per_inch;
}

// The size in the options, whose margin is that of the logical page. Null when no page fits it.
const PDIpaperRecord *find_custom_paper(PDIipoint resolution)
{
    static PDIpaperRecord paper;
    PDIipoint size{custom_dots(OMCUSTOMWIDTH), custom_dots(OMCUSTOMHEIGHT)};
    PDIipoint printable_origin{50, 50}, side{custom_dots(OMCUSTOMMARGIN), 0}, top{0, side.x};
    paper = {.code = CUSTOM,
             .xlCode = PDI_NO_XL_MEDIA,
             .simplexOnly = true,
             .points = {size.x * 72 / table_dpi, size.y * 72 / table_dpi},
             .size = size,
             .printable = size - printable_origin - printable_origin,
             .printableOrigin = printable_origin,
             .portrait = size - side - side,
             .portraitOffset = side,
             .landscape = size - top - top,
             .landscapeOffset = top};
    bool is_too_small =
        std::min({paper.printable.x, paper.printable.y, paper.portrait.x, paper.landscape.y}) <= 0;
    bool is_too_large = size.x / table_dpi > PDI_MOST_CUSTOM_INCHES.x ||
                        size.y / table_dpi > PDI_MOST_CUSTOM_INCHES.y;
    paper = scaled(paper, resolution);
    return is_too_small || is_too_large ? nullptr : &paper;
}

}  // namespace

std::span<const PDIpaperRecord> PDIbuildPaperTable(PDIipoint resolution)
{
    static std::array<PDIpaperRecord, std::size(papers)> table;
    if (resolution == PDIipoint{})
        resolution = {table_dpi, table_dpi};
    if (table[0].resolution != resolution)
        for (std::size_t i = 0; i < table.size(); ++i)
            table[i] = scaled(papers[i], resolution);
    return table;
}

const PDIpaperRecord *PDIfindPaper(int code, PDIipoint resolution)
{
    if (code == CUSTOM)
        return find_custom_paper(resolution);
    auto table = PDIbuildPaperTable(resolution);
    auto found = std::ranges::find(table, code, &PDIpaperRecord::code);
    return found == table.end() ? nullptr : &*found;
}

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
    if (code == CUSTOM && PDI1page.currentPaper.code == CUSTOM)
        return PDI1page.currentPaper;
    const PDIpaperRecord *paper = PDIfindPaper(code, resolution);
    if (!paper && pPDIstate && PDIisPCL(pPDIstate))
        paper = PDIfindPaper(PDIinstallDefaultPaper(), resolution);
    return paper ? *paper : *PDIfindPaper(LETTER, resolution);
}
