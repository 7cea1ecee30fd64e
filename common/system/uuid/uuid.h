// uuid.h: the printer's identity of 128 bits, the same for as long as it keeps its serial number
// and its network address; and others that are used once.
#pragma once

#include <cstdint>

// Store at most `length` bytes, and in `length` how many. Return 0, or -1 without an output or
// room.
int uuid_generate(std::uint8_t *output, std::uint32_t *length);
int uuid_generate_unique(std::uint8_t *output, std::uint32_t *length);

constexpr std::uint32_t uuid_text_size = 37;

// The same as text, which is cut to `size` bytes: with fewer than uuid_text_size it has no NUL.
int uuid_to_string(char *output, std::uint32_t size);
int uuid_unique_to_string(char *output, std::uint32_t size);
