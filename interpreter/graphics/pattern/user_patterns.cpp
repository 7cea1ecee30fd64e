#include "interpreter/graphics/pattern/user_patterns.h"

#include <array>
#include <utility>

#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/pattern/clustered_dot.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/dl_pattern.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/table.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

constexpr std::size_t largest_bitmap = 4 << 20;  // bytes

bool has_byte_pixels(UDFPkind kind)
{
    return kind == UDFP_INDEXED8 || kind == UDFP_TWO_PENS;
}

struct UDFPentry {
    bool inUse() const { return bitmap != nullptr; }
    bool hasBytePixels() const { return has_byte_pixels(kind); }
    std::size_t rowBytes() const { return hasBytePixels() ? size.x : DLrowBytes(size.x, 1); }
    std::span<std::uint8_t> bytes() const { return {bitmap.get(), rowBytes() * size.y}; }

    std::uint8_t pixel(PDIipoint p) const
    {
        const std::uint8_t *row = &bitmap[p.y * rowBytes()];
        return hasBytePixels() ? row[p.x] : row[p.x / 8] >> (7 - p.x % 8) & 1;
    }

    PDIipoint size;
    UDFPkind kind;
    UDFPclass origin;
    std::uint16_t checksum;  // 0 until the definition has ended
    std::int32_t usecount;
    PDIowned<std::uint8_t[]> bitmap;
    RefPtr<DLpatternDesc> pattern;
    PDIpatternLook look;
};

struct builtin_entry {
    bool inUse() const { return static_cast<bool>(pattern); }

    int number;
    PDIpatternLook look;
    RefPtr<DLpatternDesc> pattern;
};

PDItable<UDFPentry, 128, 32, UDFP_IDS> pUDFP_table;
PDItable<builtin_entry, 128, 32> builtinPatternCache;

std::uint8_t reclaimer_id;

struct pattern_counts {
    int allocated, duplicated;
} pcl_counts, hpgl_counts;

pattern_counts &counts_of(UDFPclass origin)
{
    return origin == UDFP_FROM_PCL ? pcl_counts : hpgl_counts;
}

UDFPentry &entry_of(int ID)
{
    DBGassert(ID >= UDFP_MIN && ID <= UDFP_TOP);
    return pUDFP_table[ID - UDFP_MIN];
}

int take_entry()
{
    int index = pUDFP_table.take();
    if (index != PDI1_NO_ENTRY)
        return index;
    DBGwarn(DBGPDI1, pUDFP_table.size() < UDFP_IDS
                         ? "Can not realloc memory for UDFP\n"
                         : "PDIallocbitmap out of IDs - trying the usual tricks\n");
    PDI1discardUDPatterns(UDFP_DISCARD_UNUSED);
    index = pUDFP_table.take();  // the table may have shrunk
    if (index == PDI1_NO_ENTRY)
        DBGwarn(DBGPDI1, "Maximum UDFP count exceeded!\n");
    return index;
}

int ReclaimPCLUD(int)
{
    int freed = PDI1discardUDPatterns(UDFP_DISCARD_UNUSED);
    PDItraceReclaim("ReclaimPCLUD", freed);
    return freed;
}

void drop_objects()
{
    for (UDFPentry &entry : pUDFP_table)
        entry.pattern = nullptr;
    builtinPatternCache.freeIf([](const builtin_entry &) { return true; });
}

// The ink of each pixel value that the pattern can hold.
std::array<std::uint8_t, 256> inks_of(const UDFPentry &entry)
{
    std::array<std::uint8_t, 256> inks{INK_WHITE, PDI1.color[0]};
    if (entry.kind == UDFP_BITONAL)
        return inks;

    bool current_pen = PDI1.patternPenMode == PDI_USE_CURRENT_PEN;
    if (!entry.hasBytePixels()) {
        // While the current pen draws, the bits are pens too.
        for (int bit : {0, 1})
            inks[bit] = HPgetPalInk(bit, current_pen);
        return inks;
    }
    bool are_pens = entry.origin == UDFP_FROM_HPGL;
    inks[0] = HPgetPalInk(0, are_pens);
    for (int value = 1; value < 256; ++value)
        inks[value] = current_pen ? PDI1.color[0] : HPgetPalInk(value, are_pens);
    return inks;
}

RefPtr<DLpatternDesc> PDI1buildPatternColors(const UDFPentry &entry, bool mask_only)
{
    std::array inks = inks_of(entry);
    if (mask_only)
        inks[1] = INK_BLACK;
    // The pattern is turned back by the user rotation.
    PDIrotation rotation = PDI1global.userRotation;
    return PDI1ApplyPattern(PDIturnSize(entry.size, rotation), mask_only, [&](PDIipoint p) {
        return inks[entry.pixel(PDIturnPixel(p, rotation, entry.size))];
    });
}

RefPtr<DLpatternDesc> getBuiltinPattern(int number)
{
    bool mask_only = PDI1maskSuffices();
    PDIpatternLook look{.ink = mask_only ? INK_BLACK : PDI1.color[0], .maskOnly = mask_only};
    int index = builtinPatternCache.find([&](const builtin_entry &entry) {
        return entry.inUse() && entry.number == number && entry.look == look;
    });
    if (index != PDI1_NO_ENTRY)
        return builtinPatternCache[index].pattern;

    PDIbuiltinPattern rows = PDI1builtinPattern(number, PDI1res);
    RefPtr<DLpatternDesc> pattern = PDI1ApplyPattern({32, 32}, mask_only, [&](PDIipoint p) {
        return DLbitAt(&rows[p.y], p.x) ? look.ink : INK_WHITE;
    });
    if (!pattern)
        DBGwarn(DBGPDI1, "getBuiltinPattern(): no built-in pattern created\n");
    else if (index = builtinPatternCache.take(); index != PDI1_NO_ENTRY)
        builtinPatternCache[index] = {number, look, pattern};
    return pattern;
}

}  // namespace

UDFPbitmap PDIallocbitmap(PDIipoint size, UDFPkind kind, UDFPclass origin)
{
    DBGassert(pUDFP_table.exists());
    UDFPentry entry{.size = size, .kind = kind, .origin = origin, .usecount = 1};
    if (std::min(size.x, size.y) <= 0 || std::max(size.x, size.y) > DEVCOORD_MAX ||
        entry.rowBytes() * size.y > largest_bitmap) {
        DBGwarn(DBGPDI1, "PDIallocbitmap refuses to handle %d x %d UDFP!\n", size.x, size.y);
        return {};
    }
    entry.bitmap = PDInewArray<std::uint8_t>(entry.rowBytes() * size.y);
    if (!entry.bitmap) {
        DBGwarn(DBGPDI1, "No memory for UDFP!\n");
        return {};
    }
    int index = take_entry();
    if (index == PDI1_NO_ENTRY)
        return {};

    UDFPbitmap bitmap{index + UDFP_MIN, static_cast<int>(entry.rowBytes()), entry.bytes()};
    pUDFP_table[index] = std::move(entry);
    ++counts_of(origin).allocated;
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDIallocbitmap: %d x %d UDFP has ID %d\n", size.x, size.y,
             bitmap.id);
    return bitmap;
}

int PDI1findDuplicateUDFP(int ID)
{
    UDFPentry &fresh = entry_of(ID);
    fresh.checksum = PDI1patternChecksum(fresh.bytes());
    int index = pUDFP_table.find([&](const UDFPentry &entry) {
        return &entry != &fresh && entry.usecount > 0 && entry.checksum == fresh.checksum &&
               entry.size == fresh.size && entry.kind == fresh.kind &&
               entry.origin == fresh.origin && std::ranges::equal(entry.bytes(), fresh.bytes());
    });
    if (index == PDI1_NO_ENTRY)
        return ID;
    ++counts_of(fresh.origin).duplicated;
    ++pUDFP_table[index].usecount;
    fresh = {};
    return index + UDFP_MIN;
}

UDFPkind PDI1getUDFPKind(int ID)
{
    return entry_of(ID).kind;
}

void PDI1setUDFPKind(int ID, UDFPkind kind)
{
    DBGassert(entry_of(ID).hasBytePixels() == has_byte_pixels(kind));
    entry_of(ID).kind = kind;
}

void PDI1deleteUDFP(int ID)
{
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1deleteUDFP(%d)\n", ID);
    // The fills change first: pending underlining is then still drawn with the pattern.
    if (PDI1.areaFill == ID)
        PDIsetfill(FILLblack);
    if (PDI1.characterFill == ID)
        PDI1setCharFill(FILLblack);
    if (PDI1isUDFPDefined(ID))
        --entry_of(ID).usecount;
}

int PDI1discardUDPatterns(UDFPdiscard mode)
{
    if (pPDIstate->interpreter != PDI_PCL || PDItablesBusy::now())
        return 0;
    bool all = mode == UDFP_DISCARD_ALL;
    int freed = pUDFP_table.freeIf([&](const UDFPentry &entry) { return all || !entry.usecount; });
    if (mode != UDFP_DISCARD_UNUSED)
        drop_objects();
    PDI1releaseUDDMatrices(all);
    pUDFP_table.shrink();
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "PDI1discardUDPatterns(%d) freed %d\n", mode, freed);
    return freed;
}

void PDI1releasePagePatterns()
{
    drop_objects();
}

void PDI1registerUDReclaim()
{
    if (reclaimer_id == PM_NO_RID)
        reclaimer_id = PMRegisterReclaimSimple("ReclaimPCLUD", &PMGlobalSpace,
                                               PM_STEP_USER_PATTERNS, ReclaimPCLUD);
}

void PDI1unregisterUDReclaim()
{
    if (reclaimer_id != PM_NO_RID)
        PMUnregisterReclaim(&PMGlobalSpace, std::exchange(reclaimer_id, PM_NO_RID));
}

bool PDI1setupUDFPTables()
{
    return pUDFP_table.create() && builtinPatternCache.create();
}

void PDI1freeUDFPTables()
{
    for (UDFPclass origin : {UDFP_FROM_PCL, UDFP_FROM_HPGL})
        if (auto [allocated, duplicated] = counts_of(origin); allocated)
            DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "%s patterns: %d allocated, %d duplicated\n",
                     origin == UDFP_FROM_PCL ? "PCL" : "HP-GL/2", allocated, duplicated);
    pUDFP_table.destroy();
    builtinPatternCache.destroy();
}

void PDI1resetUDFPCounters()
{
    pcl_counts = hpgl_counts = {};
}

bool PDI1isUDFPDefined(int ID)
{
    return pUDFP_table.has(ID - UDFP_MIN) && entry_of(ID).usecount > 0;
}

DLresult PDI1installBuiltinPattern(int pattern)
{
    return PDI1setFillPattern(getBuiltinPattern(pattern), PDI1maskSuffices());
}

DLresult PDI1installUDFP(int ID)
{
    if (entry_of(ID).kind != UDFP_BITONAL)
        HPsetRendAlg();

    PDItablesBusy busy;
    UDFPentry &entry = entry_of(ID);
    bool mask_only = entry.kind == UDFP_BITONAL && PDI1maskSuffices();
    PDIpatternLook look{PDI1.color[0], mask_only, PDI1global.userRotation, PDI1.patternPenMode,
                        PDI1global.colorGeneration};
    if (!entry.pattern || entry.look != look) {
        entry.pattern = nullptr;  // makes room for the new one
        entry.pattern = PDI1buildPatternColors(entry, mask_only);
        entry.look = look;
    }
    if (!entry.pattern)
        DBGwarn(DBGPDI1, "GetFillPat(): no pattern created\n");
    return PDI1setFillPattern(entry.pattern, mask_only);
}
