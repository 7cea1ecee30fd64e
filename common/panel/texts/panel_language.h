// panel_language.h: the codes of the panel's languages. They are also those of countries: see
// platform.h.
#pragma once

#include <cstdint>

enum panel_language : std::uint8_t {
    language_chinese = 14,
    language_english = 25,
    language_french = 29,
    language_german = 30,
    language_italian = 43,
    language_japanese = 44,
    language_kazakhstan = 46,  // Russian
    language_norwegian = 64,
    language_portuguese = 72,
    language_russian = 74,
    language_spanish = 82,
    language_swedish = 85,
    language_traditional_chinese = 88,
    language_turkish = 91,
    language_arabic = 92,
};
