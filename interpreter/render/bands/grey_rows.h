// grey_rows.h: the grey levels of a gradient or a pattern along a row of the page.
//
// Each function writes the `count` pixels from (x, y) on.
#pragma once

#include "interpreter/render/display_list/pattern.h"

void DLgradientRow(const DLgradient &gradient, int x, int y, std::uint8_t *to, int count);

// One plane of a pattern as it lies on the page. A mask gives 0 and 255.
struct DLplacedPattern {
    const DLpatternDesc &pattern;
    const DLsurfaceData &plane;
    int originX;
    int originY;
};

void DLpatternRow(const DLplacedPattern &placed, int x, int y, std::uint8_t *to, int count);
