// card_angle.h: by how many degrees a card lies askew.
#pragma once

#include "common/imaging/generators/dots.h"

// `region` is the dark part of a page, with a byte for each pixel; 0 is white. `angle` becomes 0 to
// 89: turned counterclockwise by so many degrees, the card's edges are straight. Without an edge it
// is 0. Returns false when memory is short.
bool find_card_angle(const dots &region, std::uint32_t &angle);
