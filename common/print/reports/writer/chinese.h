// chinese.h: the Chinese texts of the printer's own pages, and the codes of their glyphs.
//
// The characters are numbered from 1, as they first appear in the table of texts. The build cuts
// the second font to the same list, so a new text needs nothing but its line in the table.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/print/reports/writer/text.h"

// Empty when the English text is to be drawn: the language isn't Chinese, or the table lacks it.
// Capital and small letters count as the same.
std::u16string_view ipage_translate(std::string_view english, ipage_language language);

constexpr bool ipage_is_chinese(char16_t character)
{
    return character > 0x7F;
}

// The characters of the second font, in the order of their codes.
std::u16string_view ipage_chinese_characters();
// The character's code, or 0 when no text of the table has it.
std::uint16_t ipage_glyph_code(char16_t character);
