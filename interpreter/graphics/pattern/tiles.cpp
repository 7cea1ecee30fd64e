#include "interpreter/graphics/pattern/tiles.h"

#include <bit>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/halftone.h"

PDItable<UDDPmapEntry, 128, 128> pUDDPmap;

namespace {

struct ROTATED_TILES {
    bool inUse() const { return method != RM_HalftoneNum; }

    int method = RM_HalftoneNum;
    PDIrotation rotation = RotNone;
    PDItileChain tiles;
};

PDItable<ROTATED_TILES, 3, 3> pRotTile_table;

bool divides_32(int length)
{
    return length <= 32 && std::has_single_bit(static_cast<unsigned>(length));
}

// The tile has no bitmap when memory is lacking.
UDDPmapEntry make_tile(const PDI1ScreenDesc &cell, PDIrotation rotation, std::uint8_t level)
{
    PDIipoint cell_size{cell.width, cell.height};
    UDDPmapEntry tile{.size = PDIturnSize(cell_size, rotation), .key = level};
    int rows = divides_32(cell.width) && divides_32(cell.height) ? 32 : tile.size.y;
    int row_words = (tile.size.x + 31) / 32;
    tile.bitmap = PDInewArray<std::uint32_t>(std::size_t(rows) * row_words);
    if (!tile.bitmap)
        return tile;

    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < row_words * 32; ++x) {
            PDIipoint from = PDIturnPixel(PDIipoint{x, y}, PDIturns(-rotation), cell_size);
            if (PDI1getditherpixel(cell, from.x, from.y, INK_BLACK - level))
                tile.bitmap[y * row_words + x / 32] |= 0x80000000u >> x % 32;
        }
    tile.checksum = PDI1patternChecksum(
        {reinterpret_cast<std::uint8_t *>(tile.bitmap.get()), std::size_t(rows) * row_words * 4});
    return tile;
}

int PDIgetUDDitherTile(std::uint8_t level)
{
    if (!pUDDP_table.has(PDI1.udditherID) || !pUDDP_table[PDI1.udditherID].thresh[0].threshMat) {
        DBGwarn(DBGPCLXL, "PDIgetUDDitherTile: No matrix available for UDD\n");
        return PDI1_NO_ENTRY;
    }
    PDItileChain &tiles = pUDDP_table[PDI1.udditherID].tiles;
    if (int found = tiles.find(level); found != PDI1_NO_ENTRY)
        return found;
    UDDPmapEntry tile = make_tile(PDI1getCurrentDitherThresh(), RotNone, level);
    if (!tile.bitmap) {
        DBGwarn(DBGPCLXL, "PDIsolidToUDDTile(): Not enough memory for tile buffer.\n");
        PDI1waitForMemory();
    }
    return tiles.add(std::move(tile));
}

int PDIgetRotatedTile(std::uint8_t level, PDIrotation rotation)
{
    int index = pRotTile_table.find([&](const ROTATED_TILES &entry) {
        return entry.method == PDI1.renderMethod && entry.rotation == rotation;
    });
    if (index == PDI1_NO_ENTRY)
        index = pRotTile_table.take();
    if (index == PDI1_NO_ENTRY) {
        DBGwarn(DBGPCLXL, "PDIgetRotTileEntry: cannot expand RotTile table!\n");
        return index;
    }
    ROTATED_TILES &entry = pRotTile_table[index];
    entry.method = PDI1.renderMethod;
    entry.rotation = rotation;

    int tile = entry.tiles.find(level);
    if (tile == PDI1_NO_ENTRY)
        tile =
            entry.tiles.add(make_tile(PDI1getPlaneDitherThresh(entry.method, 0), rotation, level));
    if (tile == PDI1_NO_ENTRY)
        DBGwarn(DBGPCLXL, "PDIgetRotatedTile: insufficient memory to rotate tile!\n");
    return tile;
}

}  // namespace

PDItileChain::~PDItileChain()
{
    while (head != PDI1_NO_ENTRY)
        head = std::exchange(pUDDPmap[head], {}).next;
}

int PDItileChain::find(std::uint32_t key) const
{
    int index = head;
    while (index != PDI1_NO_ENTRY && pUDDPmap[index].key != key)
        index = pUDDPmap[index].next;
    return index;
}

int PDItileChain::add(UDDPmapEntry tile)
{
    if (!tile.bitmap)
        return PDI1_NO_ENTRY;
    int index = pUDDPmap.take();
    if (index == PDI1_NO_ENTRY) {
        DBGwarn(DBGPDI1, "find_next_free_tile: cannot expand tilemap table!\n");
        return index;
    }
    tile.next = std::exchange(head, index);
    pUDDPmap[index] = std::move(tile);
    return index;
}

bool PDI1setupTileTables()
{
    return pUDDPmap.create();
}

void PDI1freeTileTables()
{
    pUDDPmap.destroy();
}

bool PDIsetupRotTileTable()
{
    return pRotTile_table.create();
}

void PDIfreeRotTileTable()
{
    pRotTile_table.destroy();
}

void PDIXLselectGrayTile()
{
    PDItablesBusy busy;
    std::uint8_t level = PDI1.xlGrayLevel;
    PDI1.patternIndex = level;
    PDI1.tileRotation = RotNone;
    if (!COLORFORMAT_SCREENED(pPDIstate->CurrentDevice.deviceColorFormat))
        return;
    if (PDI1.renderMethod == RM_MonoUserHalftone) {
        PDI1.patternIndex = PDIgetUDDitherTile(level);
    } else if (PDI1page.rotation != RotNone && PDI1.renderMethod == RM_PCLGrayHalftone) {
        if (int tile = PDIgetRotatedTile(level, PDI1page.rotation); tile != PDI1_NO_ENTRY) {
            PDI1.patternIndex = tile;
            PDI1.tileRotation = PDI1page.rotation;
        }
    }
}

std::uint16_t PDI1patternChecksum(std::span<const std::uint8_t> bytes)
{
    std::uint16_t sum = 0;
    std::size_t following = bytes.size();
    for (std::uint8_t byte : bytes) {
        --following;
        sum += byte << (following + following / 8) % 8;
    }
    return sum | 0x8000;
}
