/*
 * Builds halftone screens and answers questions about them. The three creators share one function,
 * which checks the size, copies the caller's thresholds and table into the screen's own block and
 * prepares longer rows for halftoning. A screen links itself into a global list when constructed
 * and leaves it when destroyed; reclaiming tiles walks that list. The tile cache is made at the
 * first valid request, because it derives its data from the finished screen.
 */
#include "interpreter/render/screens/screen.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "interpreter/render/blit/rows.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/runtime/records/list.h"

namespace {

constexpr int table_entries = 256;
// Grey plus threshold is at most 255 + 255 = 510, the last index of 255 + 256 bytes, so a lookup
// needs no bounds check. A sum of 255 reads entry 0.
constexpr int table_start = 255;  // so many zeros come before the entries

// Rows are repeated until each has the wanted width, or all together have the maximum.
constexpr int wanted_wide_width = 1024;
constexpr int max_wide_positions = 32 * 1024;

std::uint32_t screenIdCounter;
DLScreen *all_screens;
bool is_started;

int bytes_per_position(DLscreenKind kind)
{
    return kind == screenMultiLevel ? 3 : 1;
}

std::size_t cell_bytes(const DLScreen &screen)
{
    return std::size_t{1} * screen.width * screen.height * bytes_per_position(screen.kind);
}

std::uint8_t built_in_table_entry(int index)
{
    if (index >= 32)
        return 3;
    if (index >= 16)
        return 2;
    return index >= 1 ? 1 : 0;
}

void copy_table(std::uint8_t *to, const std::uint8_t *table)
{
    std::memset(to, 0, table_start);
    for (int i = 0; i < table_entries; ++i)
        to[table_start + i] = table ? table[i] : built_in_table_entry(i);
}

void widen_rows(const DLScreen &screen, std::uint8_t *to)
{
    int row_bytes = screen.width * bytes_per_position(screen.kind);
    int wide_bytes = screen.wideWidth * bytes_per_position(screen.kind);
    for (int y = 0; y < screen.height; ++y)
        byteRowRepeat(screen.thresholds + y * row_bytes, row_bytes, 0, to + y * wide_bytes,
                      wide_bytes);
}

// A scaled screen is solid outside the levels at which its pixels switch on.
void settle_scaled_thresholds(DLScreen &screen, std::span<std::uint8_t> cell)
{
    // Grey 255 plus a threshold of 0 would miss 256, so 0 becomes 1 and level 255 stays full ink.
    // Both limits then fit a byte: thresholds 10, 20 and 30 give 226 and 246, so levels 226 to 245
    // are halftones.
    std::ranges::replace(cell, 0, 1);
    auto [lowest, highest] = std::ranges::minmax(cell);
    screen.firstLevel = 256 - highest;
    screen.solidLevel = 256 - lowest;
}

// One block holds the record, the cell, its widened rows and the difference table.
RefPtr<DLScreen> create(PMspace *memSpace, DLscreenKind kind, int width, int height, int shift,
                        const std::uint8_t *thresholds, int levels, const std::uint8_t *table)
{
    constexpr int longest = std::numeric_limits<std::int16_t>::max();
    // The limit lets the sides fit their 16-bit fields and keeps width * height within an int.
    if (width <= 0 || height <= 0 || width > longest || height > longest)
        return nullptr;
    // A 16 by 16 cell gets min(64, 128) = 64 repeats, so rows of 1024. A 100 by 100 cell gets
    // min(11, 3) = 3. At 200 by 200 the result is 0, and the cell's own rows serve instead.
    int repeats =
        std::min((wanted_wide_width + width - 1) / width, max_wide_positions / (width * height));
    std::size_t cell_size = std::size_t{1} * width * height * bytes_per_position(kind);
    std::size_t wide_size = repeats > 1 ? cell_size * repeats : 0;
    std::size_t table_size = kind == screenDiffLUT ? table_start + table_entries : 0;
    auto screen = DLConstruct<DLScreen>(DLAllocatorAlloc(
        memSpace, sizeof(DLScreen) + cell_size + wide_size + table_size, DLALLOC_RESOURCE));
    if (!screen)
        return nullptr;

    auto *cell = reinterpret_cast<std::uint8_t *>(screen.get() + 1);
    std::uint8_t *wide = cell + cell_size;
    std::memcpy(cell, thresholds, cell_size);
    screen->memSpace = memSpace;
    screen->kind = kind;
    screen->width = static_cast<std::int16_t>(width);
    screen->height = static_cast<std::int16_t>(height);
    screen->shift = static_cast<std::int16_t>(shift);
    screen->levels = static_cast<std::uint8_t>(levels);
    screen->thresholds = cell;
    screen->wideRows = wide_size ? wide : cell;
    screen->wideWidth = width * std::max(repeats, 1);
    // This must come before the widening, which copies the settled thresholds.
    if (kind == screenScaled)
        settle_scaled_thresholds(*screen, {cell, cell_size});
    if (wide_size)
        widen_rows(*screen, wide);
    if (table_size) {
        copy_table(wide + wide_size, table);
        screen->diffTable = wide + wide_size;
    }
    return screen;
}

template <class T>
DLresult answer(void *to, T value)
{
    *static_cast<T *>(to) = value;
    return DL_SUCCESS;
}

}  // namespace

void DLPrologue()
{
    // The list is dropped without touching its screens. The id counter runs on, so a new run
    // doesn't start again at 1.
    all_screens = nullptr;
    is_started = true;
}

void DLEpilogue()
{
    DBGassert(is_started);
    is_started = false;
}

DLscreenKind DLScreenKindFor(int depth, bool multiThreshold)
{
    if (depth <= 1 || depth >= 8)
        return screenScaled;
    return multiThreshold && (depth == 2 || depth == 4) ? screenMultiLevel : screenDiffLUT;
}

RefPtr<DLScreen> DLScreenScaledCreate(PMspace *memSpace, int width, int height, int shift,
                                      const std::uint8_t *thresholds)
{
    return create(memSpace, screenScaled, width, height, shift, thresholds, 1, nullptr);
}

RefPtr<DLScreen> DLScreenMultiLevelCreate(PMspace *memSpace, int width, int height, int shift,
                                          const std::uint8_t *thresholds, int thresholdsPerCell)
{
    return create(memSpace, screenMultiLevel, width, height, shift, thresholds, thresholdsPerCell,
                  nullptr);
}

RefPtr<DLScreen> DLScreenDiffLUTCreate(PMspace *memSpace, int width, int height, int shift,
                                       const std::uint8_t *thresholds, int tableDepth,
                                       const std::uint8_t *table)
{
    // The built-in table yields the pixel values 0 to 3, which are 2 bits deep.
    DBGassert(table != nullptr || tableDepth == 2);
    return create(memSpace, screenDiffLUT, width, height, shift, thresholds, tableDepth, table);
}

std::size_t DLScreenReclaimTiles(DLtileAmount amount)
{
    std::size_t bytes = 0;
    for (DLScreen *screen = all_screens; screen; screen = screen->next)
        if (screen->tileCache)
            bytes += screen->tileCache->reclaim(amount);
    return bytes;
}

// The screen goes to the front of the list. The level limits set here make 1 to 254 halftones;
// creation replaces them for scaled screens, while the other kinds keep them.
DLScreen::DLScreen()
    : id(++screenIdCounter), diffTable(nullptr), firstLevel(1), solidLevel(255),
      next(std::exchange(all_screens, this))
{
}

DLScreen::~DLScreen()
{
    listRemove(all_screens, this);
}

DLTileCache *DLScreen::getTileCache(int wanted_depth, bool subtractive)
{
    if (wanted_depth != depth()) {
        DBGwarn(DBG, "Unsupported screen depth %d\n", wanted_depth);
        return nullptr;
    }
    if (!subtractive) {
        DBGwarn(DBG, "Unsupported subtractive %d at depth %d\n", subtractive, wanted_depth);
        return nullptr;
    }
    // A failed allocation leaves the field null, so the next call tries again.
    if (!tileCache)
        tileCache = DLConstruct<DLTileCache>(
            DLAllocatorAlloc(memSpace, sizeof(DLTileCache), DLALLOC_RESOURCE), *this);
    return tileCache.get();
}

DLgreyClass DLScreen::classify(std::span<const std::uint8_t> greys) const
{
    bool has_white = false;
    bool has_ink = false;
    for (std::uint8_t grey : greys) {
        // One such level settles the answer, whatever the others are. With limits 226 and 246, {0,
        // 230} is a halftone and {0, 255} is mixed. An empty span counts as white.
        if (grey >= firstLevel && grey < solidLevel)
            return DLCLASS_HALFTONE;
        if (grey < firstLevel)
            has_white = true;
        else
            has_ink = true;
    }
    if (has_white && has_ink)
        return DLCLASS_MIXED;
    return has_ink ? DLCLASS_SOLID1 : DLCLASS_SOLID0;
}

int DLScreen::compare(const DLScreen &other) const
{
    if (this == &other)
        return 0;
    // Kinds and sizes come first: once they agree, both screens have a table or neither has, and
    // both cells hold as many bytes as are compared below.
    if (kind != other.kind || width != other.width || height != other.height ||
        shift != other.shift || levels != other.levels)
        return 1;
    if (diffTable && std::memcmp(diffTable, other.diffTable, table_start + table_entries) != 0)
        return 1;
    return std::memcmp(thresholds, other.thresholds, cell_bytes(*this)) != 0;
}

// The trace's fixed form is a call that shows the levels twice, and lacks the list of thresholds
// that the bracket at its end would close.
void DLScreen::print() const
{
    if (!DLtracing(DLTRACE_SCREEN_DATA))
        return;
    if (kind == screenScaled)
        BIOSprintf("SetScreenScaled(%d, %d, %d, TRUE, \n\t", width, height, shift);
    else
        BIOSprintf("%s(%d, %d, %d, TRUE, %u, %u, \n\t",
                   kind == screenDiffLUT ? "SetScreenDiffLUT" : "SetScreenMultiLevel", width,
                   height, shift, levels, levels);
    BIOSprintf("\n\t]\n);\n");
}

DLresult DLScreen::getParam(int code, void *value) const
{
    switch (code) {
    case DLSCREEN_ID:
        return answer(value, id);
    case DLSCREEN_WIDTH:
        return answer(value, width);
    case DLSCREEN_HEIGHT:
        return answer(value, height);
    case DLSCREEN_SHIFT:
        return answer(value, shift);
    case DLSCREEN_THRESHOLDS:
        // This points into the screen's own block, so it is valid as long as the screen lives. A
        // scaled screen shows 1 where 0 was given.
        return answer(value, thresholds);
    case DLSCREEN_LEVELS:
        return kind != screenScaled ? answer(value, levels) : DL_UNSUPPORTED;
    case DLSCREEN_TABLE:
        return diffTable ? answer(value, diffTable + table_start) : DL_UNSUPPORTED;
    }
    return DL_UNSUPPORTED;
}
