// The build makes the file PANEL_FONT: see make_font.py. It has
//
//     number of letters (4) | their codes in rising order (4 each) | 32 rows (1) for each letter
//
// The highest bit of a code marks a letter of two cells.
#include "common/panel/display/panel_font.h"

#include <algorithm>
#include <span>

asm(".pushsection .rodata\n"
    ".balign 4\n"
    "panel_font_start: .incbin \"" PANEL_FONT "\"\n"
    ".popsection");
extern "C" const std::uint32_t panel_font_start[];

namespace {

constexpr std::uint32_t wide_mark = 1u << 31;
constexpr char32_t solid_block = 0x2588;

}  // namespace

panel_glyph panel_font_find(char32_t letter)
{
    std::span codes{panel_font_start + 1, panel_font_start[0]};
    auto without_mark = [](std::uint32_t code) { return code & ~wide_mark; };
    auto found = std::ranges::lower_bound(codes, letter, {}, without_mark);
    if (found == codes.end() || without_mark(*found) != letter)
        return panel_font_find(solid_block);
    auto *glyphs = reinterpret_cast<const std::uint8_t *>(codes.data() + codes.size());
    return {.cells = *found & wide_mark ? 2u : 1u,
            .rows = glyphs + (found - codes.begin()) * 2 * panel_cell_rows};
}
