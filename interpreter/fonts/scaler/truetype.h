// truetype.h: reads the few TrueType tables that lead to a glyph's data and metrics.
#pragma once

#include <cstdint>
#include <optional>

#include "interpreter/fonts/files/reader_at.h"

// In the font's units.
struct TTmetrics {
    int leftBearing, advance;
};

// Points into the font's data. A downloaded font has neither "loca" nor "glyf".
struct TTtables {
    int unitsPerEm = 0;
    int descender = 0;         // negative below the baseline; 0 when the font doesn't say
    int longMetrics = 0;       // how many glyphs have an advance of their own
    bool longOffsets = false;  // "loca" has 4 bytes a glyph, else 2
    byte_span hmtx, loca, glyf;

    // What the tables don't have is 0, or empty.
    TTmetrics metrics(std::uint16_t glyph) const;
    byte_span outline(std::uint16_t glyph) const;
};

// None without a sound "head". Tables that lie outside of the data count as absent.
std::optional<TTtables> TTreadTables(byte_span data);
