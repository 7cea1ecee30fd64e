// countries.h: where the machine is sold.
#pragma once

#include <cstdint>

// Media size codes.
constexpr std::uint16_t media_letter = 1;
constexpr std::uint16_t media_a4 = 9;

struct country {
    std::uint8_t code;
    std::uint16_t media_size;  // of the usual paper
};

// Null for a code that isn't in the table.
const country *country_find(std::uint8_t code);
