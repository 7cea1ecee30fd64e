// panel_font.h: the letters of the display.
#pragma once

#include <cstdint>

constexpr unsigned panel_cell_rows = 16;

struct panel_glyph {
    unsigned cells;            // 1 or 2
    const std::uint8_t *rows;  // 16 bytes for each cell, with the leftmost pixel in the highest bit
};

// A solid block for a letter that the font doesn't have.
panel_glyph panel_font_find(char32_t letter);
