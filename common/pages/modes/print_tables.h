// print_tables.h: the colour table and the tone curves of the print modes. A service command can
// put others in their place until the printer is switched off.
#pragma once

#include <cstdint>

#include "common/base/bytes/byte_reader.h"

// The weights of JPEG: 0.299, 0.587 and 0.114.
constexpr std::uint8_t luminance_of(std::uint32_t red, std::uint32_t green, std::uint32_t blue)
{
    return static_cast<std::uint8_t>((77 * red + 150 * green + 29 * blue + 128) >> 8);
}

// The tables are laid out as print_mode_t says (print_mode.h).
const std::uint32_t *print_tables_color_table();

// Copied paper is never quite white, and would print as scattered dots. Copies of text turn grey
// paper white, too.
enum tone_use : std::uint8_t { tone_document, tone_copy, tone_text_copy, tone_use_count };
const std::uint8_t *print_tables_tone_curves(tone_use use, bool toner_save);

enum print_table_slot : std::uint8_t {
    table_slot_color,       // 4913 big-endian words
    table_slot_tone,        // 256 bytes
    table_slot_toner_save,  // 256 bytes
};

// How many bytes the slot takes; 0 when there is no such slot.
std::uint32_t print_tables_slot_size(std::uint32_t slot);
// Returns 0, or -1 when the table doesn't have the slot's size.
int print_tables_download(std::uint32_t slot, byte_span table);
// Back to the built-in tables.
void print_tables_discard();
