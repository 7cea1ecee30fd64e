// screen.h: halftone screens, which turn grey levels (0 white, 255 black) into device pixels.
//
// A screen is a cell of thresholds that repeats over the page. Pixel (x, y) takes the thresholds
// of cell row y mod height and cell column (x + y div height * shift) mod width. For grey level g:
//
//     scaled            1 bit    1 when g + t >= 256
//     multi-level       2 bits   t1 < g ? (t2 < g ? 3 : 2) : (t0 < g ? 1 : 0)
//     difference table  2 bits   table[g + t - 255], or 0 when that index is negative
//
// With every kind, level 0 is white and level 255 is full ink. A screen never changes. It keeps
// its own copy of the thresholds, and its tiles for as long as it lives: keep it across pages.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/render/screens/tile.h"
#include "interpreter/render/surface/result.h"

enum DLscreenKind : std::uint8_t { screenScaled = 1, screenDiffLUT, screenMultiLevel };

// The kind of screen for a page with `depth` bits a component. `multiThreshold`: its cells have
// several thresholds a position.
DLscreenKind DLScreenKindFor(int depth, bool multiThreshold);

// What a screen makes of some grey levels.
enum DLgreyClass : std::uint32_t {
    DLCLASS_SOLID0 = 0,
    DLCLASS_SOLID1 = 1,
    DLCLASS_HALFTONE = 0x40000000,  // at least one level depends on its position
    DLCLASS_MIXED = 0x80000000      // only solid levels, but of both kinds
};

enum DLscreenParam {
    DLSCREEN_ID,     // std::uint32_t
    DLSCREEN_WIDTH,  // std::int16_t, as the next two
    DLSCREEN_HEIGHT,
    DLSCREEN_SHIFT,
    DLSCREEN_THRESHOLDS,  // const std::uint8_t *
    DLSCREEN_LEVELS,      // std::uint8_t: thresholds a position, or the table's depth
    DLSCREEN_TABLE        // const std::uint8_t *, to 256 entries
};

struct DLScreen : RefCountObject {
    DLScreen();
    ~DLScreen();

    int depth() const { return kind == screenScaled ? 1 : 2; }

    // Null when the screen doesn't serve such pixels, or memory is short. The screen owns it.
    DLTileCache *getTileCache(int depth, bool subtractive);

    DLgreyClass classify(std::span<const std::uint8_t> greys) const;

    // Halftones the grey levels of `words` whole words. The first pixel is (x, y) of the page.
    void imageSpan(const std::uint8_t *greys, std::uint32_t *to, int x, int y, int words) const;

    // The same for pixels that all have one grey level.
    void flatSpan(std::uint8_t grey, std::uint32_t *to, int x, int y, int words) const;

    int compare(const DLScreen &other) const;  // 0 when both were made alike, else 1
    void print() const;                        // when screens are traced

    // `code` is a DLscreenParam. DL_UNSUPPORTED when screens of this kind don't have it.
    DLresult getParam(int code, void *value) const;

    PMspace *memSpace;
    std::uint32_t id;  // no two screens have the same
    DLscreenKind kind;
    std::int16_t width;
    std::int16_t height;
    std::int16_t shift;
    std::uint8_t levels;  // see DLSCREEN_LEVELS
    const std::uint8_t *thresholds;
    const std::uint8_t *diffTable;  // the table behind 255 zeros, so that g + t is its index
    std::uint8_t firstLevel;        // levels below it are white
    std::uint8_t solidLevel;        // levels from it on are full ink

    // The cell's rows, each repeated to `wideWidth` positions so that spans are done in long runs.
    const std::uint8_t *wideRows;
    int wideWidth;

    RefPtr<DLTileCache> tileCache;
    DLScreen *next;  // of all screens
};

// These answer null when memory is short, or a side of the cell is outside 1 to 32767. `thresholds`
// holds the cell row by row: three bytes a position for a multi-level screen, else one. A scaled
// screen takes 0 as 1. `thresholdsPerCell` is only kept as DLSCREEN_LEVELS.
RefPtr<DLScreen> DLScreenScaledCreate(PMspace *memSpace, int width, int height, int shift,
                                      const std::uint8_t *thresholds);
RefPtr<DLScreen> DLScreenMultiLevelCreate(PMspace *memSpace, int width, int height, int shift,
                                          const std::uint8_t *thresholds, int thresholdsPerCell);

// `table` has 256 entries. Null stands for the built-in table, which needs `tableDepth` 2.
RefPtr<DLScreen> DLScreenDiffLUTCreate(PMspace *memSpace, int width, int height, int shift,
                                       const std::uint8_t *thresholds, int tableDepth,
                                       const std::uint8_t *table);

// Steps of the interpreter's start and end. The start forgets the screens of a run that was
// stopped halfway.
void DLPrologue();
void DLEpilogue();

// Frees tiles that no fill is using, in all screens. Returns their bytes.
std::size_t DLScreenReclaimTiles(DLtileAmount amount);
