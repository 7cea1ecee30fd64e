// text.h: lines of text on the printer's own pages: Courier, and Chinese in the second font.
//
// Sizes and positions are in 1/600 inch, and y is the baseline. A text may have any length. Each
// function that draws returns the x at which its text ends.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

struct ipage_writer;

// The pages know two languages: simplified Chinese, and English for all others.
enum ipage_language : std::uint8_t {
    ipage_english,
    ipage_traditional_chinese,
    ipage_chinese,
    ipage_italian,
    ipage_russian,
    ipage_french,
    ipage_spanish,
    ipage_japanese,
    ipage_turkish,
    ipage_german,
};

constexpr float ipage_series_size = 183;
constexpr float ipage_heading_size = 133;
constexpr float ipage_item_size = 92;
constexpr float ipage_10_point = 83, ipage_9_point = 75, ipage_8_point = 67, ipage_7_point = 58;
// Another size needs its own row in the table of advances in text.cpp.

// --- Courier, with the characters of Latin-1

int ipage_draw_text(ipage_writer &writer, float size, int x, int y, std::string_view text);
// One advance for each character.
void ipage_text_advances(std::string_view text, std::span<std::uint8_t> advances, float size);
int ipage_text_width(std::string_view text, float size);

// --- the second font, which the Chinese job head downloads. See chinese.h for its codes.

// The name ends with "FangSong" in GBK.
constexpr std::string_view ipage_second_font_name = "0TT\xB7\xC2\xCB\xCE";
constexpr std::uint16_t ipage_second_font_symbol_set = 2;

int ipage_draw_text_in_font(ipage_writer &writer, float size, int x, int y,
                            std::span<const std::uint8_t> codes);
int ipage_draw_text16_in_font(ipage_writer &writer, float size, int x, int y,
                              std::span<const std::uint16_t> codes);

// A text of the Chinese table. Its Latin words are drawn in Courier.
int ipage_draw_chinese(ipage_writer &writer, float size, int x, int y, std::u16string_view text);

// An English label, or on a Chinese page its translation, if it has one.
int ipage_draw_label(ipage_writer &writer, ipage_language language, float size, int x, int y,
                     std::string_view label);
