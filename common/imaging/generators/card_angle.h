// card_angle.h: by how many degrees a card lies askew.
#pragma once

#include "common/imaging/generators/dots.h"

// `angle` becomes 0 to 89: turned back by that, the card's edges are straight. Without an edge it
// is 0. Returns false when memory is short.
bool find_card_angle(const dots &region, std::uint32_t &angle);
