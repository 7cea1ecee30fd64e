// panel_words.h: the words of which status texts are made, as numbers.
#pragma once

#include <cstdint>
#include <string_view>

enum panel_word : std::uint16_t {
#define WORD(name, text) word_##name,
#include "common/panel/status/panel_word_list.inc"
#undef WORD
    word_unknown,
};

// Stands for the module and the state of a status that hasn't come yet: none of them is called "0".
constexpr panel_word word_none = word_digit_0;

// The number of a word. A number of up to four digits stands for itself, though a word may have the
// same: whoever reads it must know which was meant. word_unknown is the answer to anything else.
panel_word status_word_index(std::string_view word);
const char *panel_word_text(panel_word word);
