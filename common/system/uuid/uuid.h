// uuid.h: the printer's UUID, the same for as long as it keeps its serial number and its network
// address; and unique ones, which differ from tick to tick (10 ms) and from start to start.
#pragma once

#include <cstdint>

// Store up to 16 bytes, at most `*length`, and in `*length` how many. Return 0, or -1 without an
// output or room.
int uuid_generate(std::uint8_t *output, std::uint32_t *length);
int uuid_generate_unique(std::uint8_t *output, std::uint32_t *length);

constexpr std::uint32_t uuid_text_size = 37;

// The same as text, which is cut to `size` bytes: with fewer than uuid_text_size it has no NUL.
int uuid_to_string(char *output, std::uint32_t size);
int uuid_unique_to_string(char *output, std::uint32_t size);
