/*
 * Creates, copies and resizes palettes, and turns their colours into ink for black toner. A new
 * palette gets its format first and then the default colours, which depend on that format. Ink is
 * computed late: the first fetch of an entry converts its colour and keeps the result, until the
 * entry is rewritten or all are invalidated. Palettes also share the use counts in pUDDP_table, so
 * a change of dither matrix has to go through PALETTE_SetDither(), and the destructor gives the
 * last use back.
 */
#include "interpreter/languages/pcl5/raster/palette.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "interpreter/graphics/color/color_conversion.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/render/surface/allocator.h"

namespace {

// Default colours, as three bits: the first component is the lowest.
constexpr int none = 0, all = 7;
// As RGB bits: white, black, red, green, yellow, blue, magenta, cyan.
constexpr int pen_order[] = {all, none, 1, 2, 3, 4, 5, 6};
// Black, red, green and white in RGB; white, cyan, magenta and black in CMY.
constexpr int four_colors[] = {none, 1, 2, all};

// The order of the tests matters, as pens override the rules by size. Entry 3 of eight in RGB is
// 3, yellow, but in pen order it is 2, green.
int default_primaries(const PALformat &format, int index, bool in_pen_order)
{
    int entries = PALETTE_NumEntries(format);
    bool is_cmy = format.SrcSpace == Dev_CMY;
    int black = is_cmy ? all : none;
    // Three bits name just eight colours, so every later entry is black. This also keeps the index
    // within pen_order.
    if (index >= 8)
        return black;
    if (format.Kind == PAL_PENS || (in_pen_order && !is_cmy && entries <= 8))
        return pen_order[index];
    // Entry 0 is white and entry 1 black in both colour spaces, though their bits are opposite.
    if (entries == 2)
        return index == 1 ? black : all - black;
    return entries == 4 ? four_colors[index] : index;
}

// For example, 3 gives 255, 255, 0.
PALcolor color_of_primaries(int primaries)
{
    auto level = [&](int bit) { return std::uint8_t(primaries & bit ? 255 : 0); };
    return {level(1), level(2), level(4)};
}

// An ID that the table lacks is skipped, so callers needn't check for it. The count stops at 0.
void count_dither_use(int id, int change)
{
    if (pUDDP_table.has(id))
        pUDDP_table[id].usecount = std::max(pUDDP_table[id].usecount + change, 0);
}

// Sets the format only; the colours are up to the caller. After a failure it waits for memory but
// doesn't try again, so the result is still null.
RefPtr<PALETTE> allocate_palette(const PALformat &format)
{
    auto palette =
        DLConstruct<PALETTE>(DLAllocatorAlloc(&PMGlobalSpace, sizeof(PALETTE), DLALLOC_RESOURCE));
    if (palette)
        static_cast<PALformat &>(*palette) = format;
    else
        PDI1waitForMemory();  // as PDI1alloc() does by itself
    return palette;
}

// False only if the allocation fails; a source without widths is a success. The array has full
// size from the start, so a palette can grow without a new one.
bool copy_pen_widths(const PALETTE &from, PALETTE &to)
{
    if (!from.PenWidths)
        return true;
    to.PenWidths = PDInewArray<float>(PALETTE_MAX_ENTRIES);
    if (to.PenWidths)
        std::copy_n(from.PenWidths.get(), PALETTE_MAX_ENTRIES, to.PenWidths.get());
    else
        DBGwarn(DBGPCL, "PALETTE_Copy: can't allocate penwidth table\n");
    return to.PenWidths != nullptr;
}

}  // namespace

PALETTE::~PALETTE()
{
    count_dither_use(lasting.UddID, -1);
}

RefPtr<PALETTE> PALETTE_New(const PALformat &format)
{
    RefPtr<PALETTE> palette = allocate_palette(format);
    // The end is cut to the size of the palette. Entries beyond it get their colours when
    // PALETTE_ResizeTables() adds them.
    if (palette)
        PALETTE_SetDefaultColors(*palette, 0, PALETTE_MAX_ENTRIES, false);
    else
        DBGwarn(DBGPCL, "PALETTE_New: can't allocate palette.\n");
    return palette;
}

RefPtr<PALETTE> PALETTE_Copy(const PALETTE &palette)
{
    RefPtr<PALETTE> copy = allocate_palette(palette);
    if (!copy) {
        DBGwarn(DBGPCL, "PALETTE_Copy: can't allocate palette\n");
        return nullptr;
    }
    PALETTE_CopySettings(palette, *copy);
    // Brings along the inks that are already converted.
    copy->pTable = palette.pTable;
    copy->DefaultPenWidth = palette.DefaultPenWidth;
    copy->ColorFetched = palette.ColorFetched;
    // If the widths can't be copied, the copy is destroyed, and its destructor returns the use of
    // the dither matrix counted above.
    return copy_pen_widths(palette, *copy) ? copy : nullptr;
}

void PALETTE_CopySettings(const PALETTE &from, PALETTE &to)
{
    // Must come before the assignment, which overwrites the old ID: the old matrix would otherwise
    // keep a use that nobody returns.
    PALETTE_SetDither(to, from.lasting.UddID);
    to.lasting = from.lasting;
}

void PALETTE_SetDither(PALETTE &palette, int ditherID)
{
    // The new use is counted before the old one is dropped, so setting the same ID again takes a
    // count of 1 to 2 and back, never through 0.
    count_dither_use(ditherID, 1);
    count_dither_use(std::exchange(palette.lasting.UddID, ditherID), -1);
}

// An index of 3 bits by plane takes 3 planes, and a direct colour by plane takes one for each
// channel. Data by pixel is a single plane.
int PALETTE_NumPlanes(const PALformat &format)
{
    if (format.PixelEncoding == PAL_INDEXED_BY_PLANE)
        return format.BitsPerIndex;
    return format.PixelEncoding == PAL_DIRECT_BY_PLANE ? csSpaceChannels(format.SrcSpace) : 1;
}

void PALETTE_ResizeTables(PALETTE &palette, int entries)
{
    int old_count = PALETTE_NumEntries(palette);
    // Subtracting 1 keeps exact powers of two: 8 gives 7, hence 3 bits and 8 entries, while 9
    // gives 8, hence 4 bits and 16 entries.
    palette.BitsPerIndex =
        std::bit_width(unsigned(std::clamp(entries, 2, PALETTE_MAX_ENTRIES) - 1));
    int count = PALETTE_NumEntries(palette);
    if (count <= old_count)
        return;
    // Needs the new BitsPerIndex, which both limits the range and decides the defaults. Existing
    // entries keep their colours.
    PALETTE_SetDefaultColors(palette, old_count, count - 1, false);
    if (palette.PenWidths)
        std::fill_n(&palette.PenWidths[old_count], count - old_count, palette.DefaultPenWidth);
}

void PALETTE_SetDefaultColors(PALETTE &palette, int first, int last, bool penOrder)
{
    int last_entry = PALETTE_NumEntries(palette) - 1;
    // Each assignment also clears `converted`, so an old ink can't survive the new colour.
    for (int i = std::clamp(first, 0, last_entry); i <= std::clamp(last, 0, last_entry); ++i)
        palette.pTable[i] = {color_of_primaries(default_primaries(palette, i, penOrder))};
}

int PALETTE_MapIndex(const PALformat &format, std::uint16_t index, bool isPen)
{
    int entries = PALETTE_NumEntries(format);
    // With 8 pens, 8 becomes 1, 14 becomes 7 and 15 becomes 1 again. The divisor requires at least
    // two entries.
    if (index >= entries && (isPen || format.Kind == PAL_PENS))
        return (index - entries) % (entries - 1) + 1;
    return index % entries;
}

PALcolor PALETTE_NormalizeColor(const PALformat &format, const PALcomponents &components)
{
    PALcolor color;
    for (std::size_t i = 0; i < color.size(); ++i) {
        // sRGB ignores the references and uses 0 to 255. White may be below black: with black at
        // 255 and white at 0, a component of 55 gives 200.
        auto [black, white] = format.DeviceDependent() ? format.BWRef[i] : PALrange{};
        float level = (components[i] - black) * (255 / (white - black));
        color[i] = std::clamp(PDItoInt(level + 0.5f), 0, 255);
    }
    return color;
}

std::uint8_t PALETTE_GetColor(PALETTE &palette, std::uint16_t index)
{
    palette.ColorFetched = true;
    PALENTRY &entry = palette.pTable[PALETTE_MapIndex(palette, index)];
    // Marks the entry and tests its old mark in one step, so the conversion runs once.
    if (!std::exchange(entry.converted, true))
        entry.ink = PALETTE_ConvertColor(palette.SrcSpace, entry.color);
    return entry.ink;
}

// Needed when something outside the entries changes the ink, such as the colour treatment that
// PALETTE_ConvertPixels() reads.
void PALETTE_InvalidateAll(PALETTE &palette)
{
    for (PALENTRY &entry : palette.pTable)
        entry.converted = false;
}

// `colors` must hold three bytes for each byte of `ink`, whose size sets the number of pixels.
void PALETTE_ConvertPixels(csColorSpace source, const std::uint8_t *colors,
                           std::span<std::uint8_t> ink)
{
    constexpr int unchecked = 0;
    csSetPCLSource(source);
    csSetOutputSpace(&csPCLState, Dev_MonoK, unchecked);
    // The treatment follows the type of the current object, so the same colour can give different
    // ink for another type.
    int treatment = PDI1nr.colorTreatment[PDI1nr._currObjType];
    if (treatment == RM_NoIntent)
        treatment = CS_PCL5_DEFAULT_TREATMENT;
    csConvertPCLOut(ink.size(), colors, ink.data(), RM_NoNeutralAxis, treatment, &csPCLState);

    // The weights of sRGB leave white one level of ink, which would speckle the paper.
    if (source == PCL_sRGB)
        std::ranges::replace(ink, 1, 0);
}

// Takes the same path as raster data, so an entry and a pixel of equal colour get equal ink under
// the same treatment.
std::uint8_t PALETTE_ConvertColor(csColorSpace source, const PALcolor &color)
{
    std::uint8_t ink = 0;
    PALETTE_ConvertPixels(source, color.data(), {&ink, 1});
    return ink;
}
