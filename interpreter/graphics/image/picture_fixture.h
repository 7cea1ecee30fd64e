// picture_fixture.h: a part of a page as text, for tests of images.
#pragma once

#include <cmath>
#include <string>

#include "interpreter/graphics/device/device_fixture.h"

// A character for each square of `cell` x `cell` dots, in `squares` rows and columns from `corner`:
// '.' is white, '#' black, and a digit so many tenths of ink. Blanks part the rows, and white at
// their ends and below the last is left out.
inline std::string picture_of(const drawn_page &page, PDIipoint corner, int cell, int squares = 24)
{
    std::string text;
    for (int y = corner.y; y < corner.y + squares * cell; y += cell) {
        std::string row;
        for (int x = corner.x; x < corner.x + squares * cell; x += cell) {
            double tone = page.tone({x, y, x + cell, y + cell});
            row += tone == 0   ? '.'
                   : tone == 1 ? '#'
                               : '0' + std::min<int>(std::lround(tone * 10), 9);
        }
        text += row.substr(0, std::max<std::size_t>(row.find_last_not_of('.') + 1, 1)) + ' ';
    }
    return text.substr(0, text.find_last_not_of(". ") + 1);
}
