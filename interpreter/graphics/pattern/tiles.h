// tiles.h: 1-bit tiles of PCL XL's gray levels, each made once for a dither matrix or a rotation.
//
// The tiles only describe the fill in the page state. The page itself is halftoned by the band
// renderer, with the screen of halftone.h.
//
// Rows are whole words with the leftmost pixel in bit 31, and repeat the tile to their end. A tile
// whose sides are powers of two up to 32 is repeated to 32 by 32.
#pragma once

#include <cstdint>
#include <span>
#include <utility>

#include "interpreter/graphics/pattern/table.h"

struct UDDPmapEntry {
    bool inUse() const { return bitmap != nullptr; }

    PDIipoint size;
    std::uint32_t key;  // what it was made for: a gray level
    std::uint16_t checksum;
    std::uint16_t next;  // of its chain
    PDIowned<std::uint32_t[]> bitmap;
};

// Owns a list of tiles in the tile store.
class PDItileChain {
public:
    PDItileChain() = default;
    PDItileChain(PDItileChain &&other) : head(std::exchange(other.head, PDI1_NO_ENTRY)) {}
    PDItileChain &operator=(PDItileChain other)
    {
        std::swap(head, other.head);
        return *this;
    }
    ~PDItileChain();

    // Both return the tile's index, or PDI1_NO_ENTRY.
    int find(std::uint32_t key) const;
    int add(UDDPmapEntry tile);

private:
    std::uint16_t head = PDI1_NO_ENTRY;
};

extern PDItable<UDDPmapEntry, 128, 128> pUDDPmap;

bool PDI1setupTileTables();
void PDI1freeTileTables();

// Turned copies of the built-in gray cell, by rotation.
bool PDIsetupRotTileTable();
void PDIfreeRotTileTable();

// Notes the tile of the current gray level in the page state, and makes it if need be. Without
// memory there is no tile, which is no error.
void PDIXLselectGrayTile();

// Tells patterns apart quickly. Bit 15 is always set.
std::uint16_t PDI1patternChecksum(std::span<const std::uint8_t> bytes);
