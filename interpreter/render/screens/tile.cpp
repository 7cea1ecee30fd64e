/*
 * Draws the repeating pattern of one grey level into a tile and keeps such tiles for a screen. The
 * cache first works out a period in whole words and which levels share a tile. A request then
 * fills its slot if that is empty and stamps the tile, and reclaiming goes by the stamps to drop
 * the longest unused.
 */
#include "interpreter/render/screens/tile.h"

#include <algorithm>
#include <numeric>

#include "interpreter/render/screens/screen.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

// The fills of a screen with a longer period are halftoned row by row.
constexpr std::int64_t max_tile_pixels = 256 * 1024;

bool is_idle(const RefPtr<DLTile> &tile)
{
    // The one reference is the cache's own.
    return tile && tile->refCount == 1;
}

RefPtr<DLTile> buildTile(const DLScreen &screen, const DLperiod &period, std::uint8_t grey)
{
    int words = DLpixelLayout(screen.depth()).wordsFor(static_cast<int>(period.width));
    RefPtr<DLTile> tile = DLTileCreate(screen.memSpace, words, static_cast<int>(period.height));
    if (!tile)
        return nullptr;
    for (int y = 0; y < tile->height; ++y)
        screen.flatSpan(grey, tile->row(y), 0, y, words);
    return tile;
}

}  // namespace

RefPtr<DLTile> DLTileCreate(PMspace *memSpace, int rowWords, int height)
{
    std::size_t size = sizeof(DLTile) + sizeof(std::uint32_t) * rowWords * height;
    auto tile = DLConstruct<DLTile>(
        DLAllocatorAlloc(memSpace, size, DLALLOC_RESOURCE | MIH_INHIBIT_RECLAIM));
    if (tile) {
        tile->rowWords = rowWords;
        tile->height = height;
    }
    return tile;
}

DLperiod DLperiod::ofCell(int width, int height, int shift)
{
    // The columns move by `shift` with each cell downwards, so with width 6 and shift 4 they are
    // back after 6 / 2 = 3 cells: 4, 2, 0. A shift of 0 gives one cell, since gcd(width, 0) is the
    // width.
    return {width, std::int64_t{height} * (width / std::gcd(width, shift))};
}

DLperiod DLperiod::with(const DLperiod &other) const
{
    return {std::lcm(width, other.width), std::lcm(height, other.height)};
}

bool DLperiod::isAreaBelow(std::int64_t pixels) const
{
    // Testing the sides first keeps the product from overflowing.
    return width < pixels && height < pixels && width * height < pixels;
}

DLTileCache::DLTileCache(const DLScreen &screen)
    : period(DLperiod::ofCell(screen.width, screen.height, screen.shift)
                 .with({DLpixelLayout(screen.depth()).pixelsPerWord(), 1}))
{
    std::iota(std::begin(thresholdMap), std::end(thresholdMap), 0);
    if (screen.kind != screenScaled)
        return;
    bool switches_on[256] = {};
    // Thresholds 30, 20 and 10 switch pixels on at 226, 236 and 246, so levels 0 to 225 get tile
    // 0, 226 to 235 tile 1, and so on.
    for (int i = 0; i < screen.width * screen.height; ++i)
        switches_on[256 - screen.thresholds[i]] = true;
    std::uint8_t tile = 0;
    for (int level = 0; level < 256; ++level) {
        if (switches_on[level])
            ++tile;
        thresholdMap[level] = tile;
    }
}

RefPtr<DLTile> DLTileCache::getTile(const DLScreen &screen, std::uint8_t grey)
{
    RefPtr<DLTile> &tile = tileArray[thresholdMap[grey]];
    if (!tile && period.isAreaBelow(max_tile_pixels))
        tile = buildTile(screen, period, grey);
    if (tile)
        tile->stamp = tileClock++;
    return tile;
}

std::size_t DLTileCache::reclaim(DLtileAmount amount)
{
    auto count = std::ranges::count_if(tileArray, is_idle);
    if (amount == DLTILES_HALF)
        count /= 2;
    // An idle tile's age is at least 1, because the clock moves on after each stamp. Empty slots
    // and tiles in use count as 0, so they aren't picked while idle ones remain.
    auto age = [this](const RefPtr<DLTile> &tile) {
        return is_idle(tile) ? tileClock - tile->stamp : 0;
    };
    std::size_t bytes = 0;
    for (; count > 0; --count) {
        RefPtr<DLTile> &oldest = *std::ranges::max_element(tileArray, {}, age);
        bytes += oldest->bytes();
        oldest = nullptr;
    }
    return bytes;
}
