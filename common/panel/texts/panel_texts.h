// panel_texts.h: what the panel says, in the user's language.
//
// panel_text_list.inc has the English texts. A text fits into 16 cells. Menu items have no numbers:
// the menu puts them in front.
#pragma once

#include <cstdint>

enum class panel_text : std::uint16_t {
#define TEXT(name, english) name,
#include "common/panel/texts/panel_text_list.inc"
#undef TEXT
    count,
};

// UTF-8. Where a language has no text of its own, the English one.
const char *panel_text_get(panel_text which);

// Loads the texts of a language by its code (panel_language), and aligns the display: to the right
// for Arabic. An unknown code is English.
void Language(std::uint8_t code);
