/*
 * Keeps the raster patterns of PCL XL and turns the selected one into a tile that lies on the page
 * as the pattern matrix asks. PDIstartRastPatEntry() opens a definition and returns room for its
 * pixels; PDIXLfindDuplicateRasterPattern() ends it and may answer with the ID of an equal
 * pattern. PDIgetRasPatTile() then works out the tile's layout at each install, and builds a tile
 * only if the entry has none with that layout. An ID is the table index plus UDFP_MIN. Entries
 * without a use stay in the table until room is needed or user data is freed.
 */
#include "interpreter/graphics/pattern/raster_patterns.h"

#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/dl_pattern.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/table.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

constexpr std::uint32_t trace_patterns = 0x4;

// Pixels of a tile; also the longest common period of tile and halftone cell, in dots of 600 dpi.
constexpr std::int64_t large_tile = 500000;
constexpr int reference_dpi = 600;

// How the pattern lies on the page.
struct tile_layout {
    PDIipoint size;
    PDIrotation rotation;
    bool has_brush_palette;

    bool operator==(const tile_layout &) const = default;
};

struct RASTERPATTERN {
    // Depends on the pixels, not on the use count: an entry with no use left still occupies its
    // place until it is freed.
    bool inUse() const { return static_cast<bool>(pixels); }
    int rowBytes() const { return DLrowBytes(format.size.x, 8); }
    std::span<std::uint8_t> bytes() const
    {
        // Treats the rows as one block that starts at the first row, with rowBytes() from each row
        // to the next.
        return {pixels->colorRow(0), std::size_t(rowBytes()) * format.size.y};
    }

    PDIrastPatFormat format;
    std::uint16_t checksum;  // 0 until the definition has ended
    std::int32_t usecount;

    // One byte a pixel: a palette index; or a gray, which becomes ink when the definition ends. A
    // page can then draw with it, once it has a mask.
    RefPtr<DLpatternDesc> pixels;

    RefPtr<DLpatternDesc> pattern;  // as it lies on the page; may be `pixels`
    // Describes `pattern`, and means nothing while that is null.
    tile_layout layout;
};

PDItable<RASTERPATTERN, 128, 32, UDFP_IDS> pRASTPAT_table;
// Shared by all patterns: each is laid out by the matrix that is set when it is installed. Its
// translation is not used.
PDImatrix pattern_matrix;
std::uint8_t reclaimer_id;

bool has_use(int ID)
{
    return pRASTPAT_table.has(ID - UDFP_MIN) && pRASTPAT_table[ID - UDFP_MIN].usecount > 0;
}

RASTERPATTERN &entry_of(int ID)
{
    // Makes no check of its own, so the ID has to belong to an entry of the table. Where that is
    // in doubt, has_use() comes first.
    return pRASTPAT_table[ID - UDFP_MIN];
}

int PDIfreeRastPatMaps(bool all)
{
    int freed =
        pRASTPAT_table.freeIf([&](const RASTERPATTERN &entry) { return all || !entry.usecount; });
    pRASTPAT_table.shrink();
    DBGprint(DBGPCLXL, trace_patterns, "PDIfreeRastPatMaps(%d) freed %d\n", all, freed);
    return freed;
}

int PDIgetRastPatEntry()
{
    int index = pRASTPAT_table.take();
    if (index != PDI1_NO_ENTRY)
        return index;
    DBGwarn(DBGPCLXL, "PDIgetRastPatEntry: out of IDs - trying some tricks\n");
    // Entries are otherwise kept after their last use, so a full table may still hold some that
    // can go.
    PDIfreeRastPatMaps(false);
    index = pRASTPAT_table.take();  // the table may have shrunk
    if (index == PDI1_NO_ENTRY)
        DBGwarn(DBGPCLXL, "PDIgetRastPatEntry: Maximum Raster Pattern count exceeded!\n");
    return index;
}

int ReclaimXLUD(int)
{
    int freed = PDIXLfreeUserData(false);
    PDItraceReclaim("ReclaimXLUD", freed);
    return freed;
}

// Whether the common period of tile and halftone cell is short enough along one axis.
bool fits_cell(int length, int cell, int dpi)
{
    // At 300 dpi the limit is 250000 dots. A tile of 1001 and a cell of 256 repeat together after
    // 256256, which is too long, but at 600 dpi they fit. If one length is a multiple of the
    // other, they fit at any resolution.
    return std::lcm<std::int64_t>(length, cell) <=
           std::max<std::int64_t>({length, cell, dpi * large_tile / reference_dpi});
}

// A tile is a whole number of pixels. Its size is rounded, but truncated when the tile is very
// large. With a screen, it is also truncated when it is a multiple of the halftone cell, and when
// the two together repeat too rarely; without one, when it would be the source's own size.
PDIipoint tile_size(PDIipoint source)
{
    PDIpoint extent = matrixTransformDistance(pattern_matrix, PDItoReal(source));
    auto whole = [&](float bias) {
        // Turned or mirrored patterns have negative extents, hence the absolute values. The
        // minimum of 1 keeps a tiny pattern from getting an empty tile.
        return PDIipoint{std::max(PDItoInt(std::abs(extent.x) + bias), 1),
                         std::max(PDItoInt(std::abs(extent.y) + bias), 1)};
    };
    // Keeps an extent such as 3.9995, which is 4 but for the arithmetic, from being cut to 3.
    constexpr float rounding_error = 0.001f;
    PDIipoint cut = whole(rounding_error), rounded = whole(0.5f);
    if (std::int64_t{rounded.x} * rounded.y > large_tile)
        return cut;
    if (!COLORFORMAT_SCREENED(pPDIstate->CurrentDevice.dlColorFormat))
        return rounded == source ? cut : rounded;

    // The size depends on the thresholds in force, so a pattern that is installed under another
    // render method may need another tile.
    PDI1ScreenDesc cell = PDI1getColorDitherThresh();
    // With a cell of 16, an extent of 63.6 both ways rounds to 64, a multiple of the cell, and is
    // therefore cut to 63.
    if (rounded.x % cell.width == 0 && rounded.y % cell.height == 0)
        return cut;
    bool fits =
        fits_cell(rounded.x, cell.width, PDI1res.x) && fits_cell(rounded.y, cell.height, PDI1res.y);
    return fits ? rounded : cut;
}

PDIrotation matrix_rotation()
{
    const PDImatrix &m = pattern_matrix;
    // Only quarter turns are told apart, by signs; mirroring and slant are dropped. For example, a
    // = 2 with d = -1 gives RotNone. The signs of b and c matter only when both a and d are 0.
    if (m.a > 0 || m.d > 0)
        return RotNone;
    if (m.a < 0 || m.d < 0)
        return Rot180;
    return m.b > 0 && m.c < 0 ? RotRight : RotLeft;
}

// The ink of each pixel value in the pattern. None when its palette lacks one.
std::optional<std::array<std::uint8_t, 256>> inks_of(const RASTERPATTERN &entry)
{
    std::array<std::uint8_t, 256> inks{};
    // Only values up to the highest index are looked up, so a short palette will do if no pixel
    // goes beyond it. Grays are ink already and map to themselves.
    int highest = entry.format.indexed ? std::ranges::max(entry.bytes()) : 255;
    for (int value = 0; value <= highest; ++value) {
        std::optional<std::uint8_t> ink = value;
        if (entry.format.indexed)
            ink = XLgetPatternInk(value, PDI1.xlPaintsWithBrush);
        if (!ink)
            return std::nullopt;
        inks[value] = *ink;
    }
    return inks;
}

// The definition itself, with a mask that leaves out white; or null without memory for that.
RefPtr<DLpatternDesc> masked_definition(const RASTERPATTERN &entry)
{
    DLpatternDesc &pixels = *entry.pixels;
    bool has_mask = pixels.patternSurface.numSurfaceData > 1;
    // The mask stays with the definition, so it is made once, even if the pattern comes back to
    // this layout later.
    if (has_mask)
        return entry.pixels;
    if (DLPatternAddMask(&pixels) != DL_SUCCESS)
        return nullptr;
    for (int y = 0; y < pixels.height; ++y)
        for (int x = 0; x < pixels.width; ++x)
            if (pixels.colorRow(y)[x] != INK_WHITE)
                DLsetBit(pixels.maskRow(y), x);
    return entry.pixels;
}

// Each pixel of the tile takes the source pixel under its centre.
DLresult PDIexpandRastPat(RASTERPATTERN &entry, const tile_layout &layout)
{
    // Dropped first, so that its memory can be used for the new tile, and so that a failure leaves
    // no outdated tile behind.
    entry.pattern = nullptr;
    std::optional inks = inks_of(entry);
    if (!inks)
        return DL_ILLEGAL_PATTERN;
    if (std::max(layout.size.x, layout.size.y) > DEVCOORD_MAX) {
        DBGwarn(DBGPCLXL, "PDIexpandRastPat: Too much memory requested for color pattern!\n");
        return DL_ALLOCFAIL;
    }
    PDIipoint source = entry.format.size;
    std::span bytes = entry.bytes();
    // The size that the tile has before it is turned. For a quarter turn, width and height change
    // places.
    PDIipoint upright = PDIturnSize(layout.size, layout.rotation);
    // Indexed pixels are palette indices, not ink, so such a definition can't be painted with
    // directly, even at its own size.
    if (!entry.format.indexed && layout.rotation == RotNone && layout.size == source)
        entry.pattern = masked_definition(entry);
    else
        entry.pattern = PDI1ApplyPattern(layout.size, false, [&](PDIipoint p) {
            p = PDIturnPixel(p, PDIturns(-layout.rotation), upright);
            // Computed in 64 bits. With 2 source pixels on 4, pixel 1 takes 3 * 2 / 8 = 0 and
            // pixel 2 takes 5 * 2 / 8 = 1. The last pixel stays below the source's width, as 2 *
            // p.x + 1 is less than twice the tile's.
            std::int64_t x = (2 * p.x + 1) * std::int64_t{source.x} / (2 * upright.x);
            std::int64_t y = (2 * p.y + 1) * std::int64_t{source.y} / (2 * upright.y);
            return (*inks)[bytes[y * entry.rowBytes() + x]];
        });
    if (!entry.pattern) {
        DBGwarn(DBGPCLXL, "PDIexpandRastPat: No memory to replicate pattern!\n");
        return DL_ALLOCFAIL;
    }
    entry.layout = layout;
    return DL_SUCCESS;
}

}  // namespace

PDIrastPatPixels PDIstartRastPatEntry(const PDIrastPatFormat &format)
{
    DBGassert(pRASTPAT_table.exists());
    RASTERPATTERN entry{.format = format, .usecount = 1};
    entry.pixels = DLPatternCreate(pPDIstate->space);
    if (entry.pixels && DLPatternAllocate(entry.pixels.get(), format.size.x, format.size.y,
                                          DLPATTERN_COLOR) != DL_SUCCESS)
        entry.pixels = nullptr;
    if (!entry.pixels) {
        DBGwarn(DBGPCLXL, "PDIgetRastpatEntry:  No memory for Raster Pattern %s!\n",
                format.indexed ? "Indexes" : "Data");
        PDI1waitForMemory();  // tells the host
    }
    // Taken after the pixels are allocated, since an allocation may run the reclaimer, which can
    // free entries and shrink the table.
    int index = entry.pixels ? PDIgetRastPatEntry() : PDI1_NO_ENTRY;
    if (index == PDI1_NO_ENTRY) {
        DBGwarn(DBGPCLXL, "PDIstartRastPatEntry: Insufficient memory for raster pattern!\n");
        return {};
    }
    DBGprint(DBGPCLXL, trace_patterns, "PDIstartRastPatEntry: %d x %d pattern has ID %d\n",
             format.size.x, format.size.y, index + UDFP_MIN);
    pRASTPAT_table[index] = std::move(entry);
    // The ID may have been that of the installed fill.
    PDIsetBrushChanged();
    // The caller writes into the pixel object itself, not into the table entry, and has to fill it
    // before the definition is ended.
    const RASTERPATTERN &defined = pRASTPAT_table[index];
    return {index + UDFP_MIN, defined.rowBytes(), defined.bytes()};
}

int PDIXLfindDuplicateRasterPattern(int ID, bool force)
{
    RASTERPATTERN &fresh = entry_of(ID);
    // An indexed pattern is left as it is unless forced. Its checksum stays 0, which equals no
    // finished one, so later definitions are not matched with it.
    if (!fresh.inUse() || (fresh.format.indexed && !force))
        return ID;
    // Inverts the grays in place, so a definition must be ended only once: a second call would
    // turn them back.
    if (!fresh.format.indexed)
        for (std::uint8_t &pixel : fresh.bytes())
            pixel = INK_BLACK - pixel;
    fresh.checksum = PDI1patternChecksum(fresh.bytes());
    // The cheap tests come first, and the pixels are compared only when the formats agree. Entries
    // without a use are passed over, as they may be freed at any time.
    int index = pRASTPAT_table.find([&](const RASTERPATTERN &entry) {
        return &entry != &fresh && entry.usecount > 0 && entry.checksum == fresh.checksum &&
               entry.format == fresh.format && std::ranges::equal(entry.bytes(), fresh.bytes());
    });
    if (index == PDI1_NO_ENTRY)
        return ID;
    ++pRASTPAT_table[index].usecount;
    // Frees the pixels and the place in the table. The ID that was passed in is no longer valid,
    // and the caller has to go on with the returned one.
    fresh = {};
    return index + UDFP_MIN;
}

PDIrastPatFormat PDIXLgetRasterPattern(int ID)
{
    return entry_of(ID).format;
}

void PDIXLmarkRasterPatternDirty(int ID)
{
    // Needed when the palette itself changes: the layout records which palette is used but not its
    // colours, so the old tile would still seem to fit.
    if (has_use(ID))
        entry_of(ID).pattern = nullptr;
    PDIsetBrushChanged();
}

void PDIXLholdRasterPattern(int ID)
{
    if (has_use(ID))
        ++entry_of(ID).usecount;
}

void PDIXLreleaseRasterPatternUse(int ID)
{
    // At 0 the entry is not freed here, but it can no longer be held or drawn with.
    if (has_use(ID))
        --entry_of(ID).usecount;
}

PDImatrix PDIXLsetPatternScale(int ID, PDIipoint destination)
{
    PDIipoint size = entry_of(ID).format.size;
    PDImatrix matrix =
        matrixConcat(pPDIstate, ctmGet(pPDIstate),
                     matrixScale(float(destination.x) / size.x, float(destination.y) / size.y));
    // Only the four factors describe the shape of a tile, and PDIXLsetPatternMatrix() compares no
    // others.
    matrix.tx = matrix.ty = 0;
    return matrix;
}

void PDIXLsetPatternMatrix(const PDImatrix &matrix)
{
    const PDImatrix &old = pattern_matrix;
    if (matrix.a != old.a || matrix.b != old.b || matrix.c != old.c || matrix.d != old.d)
        PDIsetBrushChanged();
    pattern_matrix = matrix;
}

void PDIXLselectBrushPalette(bool brush)
{
    // With another fill nothing has to be installed again, because a pattern reads the setting
    // when its own turn comes.
    if (std::exchange(PDI1.xlPaintsWithBrush, brush) != brush && PDI1.areaFill >= UDFP_MIN)
        PDIsetBrushChanged();
}

DLresult PDIgetRasPatTile(int ID)
{
    if (!has_use(ID)) {
        DBGwarn(DBGPCLXL, "PDIgetRasPatTile:  Pattern no longer valid!\n");
        return DL_ILLEGAL_PATTERN;
    }
    // Building a tile allocates memory. Without this, a reclaim could free entries or shrink the
    // table while `entry` refers to it.
    PDItablesBusy busy;
    RASTERPATTERN &entry = entry_of(ID);
    // The palette counts only for indexed patterns, so switching it doesn't rebuild the tiles of
    // gray ones.
    tile_layout layout{tile_size(entry.format.size), matrix_rotation(),
                       entry.format.indexed && PDI1.xlPaintsWithBrush};
    if (!entry.pattern || entry.layout != layout)
        if (DLresult error = PDIexpandRastPat(entry, layout))
            return error;
    return PDI1setFillPattern(entry.pattern, false);
}

int PDIXLfreeUserData(bool all)
{
    // A result of 0 also tells the reclaimer that nothing could be given back at this moment.
    if (PDItablesBusy::now())
        return 0;
    int freed = PDI1releaseUDDMatrices(all);
    if (pPDIstate->interpreter != PDI_PCLXL)
        return freed;
    // Adjusted matrices go only when everything does; an ordinary reclaim leaves even the unused
    // ones.
    if (all)
        freed += PDIfreeAdjDithMatEntries(true);
    return freed + PDIfreeRastPatMaps(all);
}

void PDIXLregisterUDReclaim()
{
    // A repeated call does nothing, so the function is registered at most once at a time.
    if (reclaimer_id == PM_NO_RID)
        reclaimer_id = PMRegisterReclaimSimple("ReclaimXLUD", &PMGlobalSpace,
                                               PM_STEP_RASTER_PATTERNS, ReclaimXLUD);
}

void PDIXLunregisterUDReclaim()
{
    if (reclaimer_id != PM_NO_RID)
        PMUnregisterReclaim(&PMGlobalSpace, std::exchange(reclaimer_id, PM_NO_RID));
}

bool PDIsetupRastPatTable()
{
    // Has to succeed before the first definition, since PDIstartRastPatEntry() asserts that the
    // table exists.
    if (pRASTPAT_table.create())
        return true;
    DBGwarn(DBGPCLXL, "PDIsetupRastPatTable: Insufficient memory for RASTERPATTERN table!\n");
    return false;
}

void PDIfreeRastPatTable()
{
    pRASTPAT_table.destroy();
}
