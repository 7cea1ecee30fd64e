// countries.h: the countries where the machine is sold, and their usual paper.
#pragma once

#include <cstdint>

#include "common/system/platform/platform.h"

struct country {
    plat_country code;
    std::uint16_t media_size;  // of the usual paper, a media_size_t
};

// Null for a code that isn't in the table.
const country *country_find(std::uint8_t code);
