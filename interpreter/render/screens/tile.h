// tile.h: a periodic fill as ready-made words, and the tiles that a screen keeps by grey level.
#pragma once

#include <cstddef>
#include <cstdint>

#include "interpreter/render/surface/allocator.h"
#include "interpreter/render/surface/geometry.h"

struct DLScreen;

// Word w of page row y is word (w mod rowWords) of row (y mod height). The words follow the record.
struct DLTile : RefCountObject {
    int rowWords;
    int height;
    std::uint32_t stamp;  // of its latest use

    std::uint32_t *row(int y)
    {
        return reinterpret_cast<std::uint32_t *>(this + 1) + DLfloorMod(y, height) * rowWords;
    }
    std::size_t bytes() const { return sizeof(std::uint32_t) * rowWords * height; }
};

// A tile with undefined words, or null. Tiles only save time, so no memory is reclaimed for one.
RefPtr<DLTile> DLTileCreate(PMspace *memSpace, int rowWords, int height);

// The size after which a cell, or several cells laid over each other, repeat.
struct DLperiod {
    std::int64_t width = 1;
    std::int64_t height = 1;

    // The period of a cell that moves sideways by `shift` with each repetition down the page.
    static DLperiod ofCell(int width, int height, int shift);
    DLperiod with(const DLperiod &other) const;
    bool isAreaBelow(std::int64_t pixels) const;
};

enum DLtileAmount { DLTILES_HALF = 1, DLTILES_ALL = 2 };

class DLTileCache : public RefCountObject {
public:
    explicit DLTileCache(const DLScreen &screen);

    // The screen's pixels for a grey level. Null when there is no room for the tile.
    RefPtr<DLTile> getTile(const DLScreen &screen, std::uint8_t grey);

    // Drops the least recently used of the tiles that nobody else holds. Returns their bytes.
    std::size_t reclaim(DLtileAmount amount);

private:
    DLperiod period;
    std::uint32_t tileClock = 0;
    // The tile of each grey level. Levels that give the same pixels share one on a scaled screen.
    std::uint8_t thresholdMap[256];
    RefPtr<DLTile> tileArray[256];
};
