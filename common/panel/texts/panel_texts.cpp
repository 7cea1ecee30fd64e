#include "common/panel/texts/panel_texts.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>
#include <span>

#include "common/panel/display/panel_display.h"
#include "common/panel/panel_log.h"
#include "common/panel/texts/panel_language.h"

namespace {

constexpr std::size_t text_count = static_cast<std::size_t>(panel_text::count);

constexpr std::array<const char *, text_count> english = {
#define TEXT(name, text) text,
#include "common/panel/texts/panel_text_list.inc"
#undef TEXT
};

struct translation {
    panel_text which;
    const char *text;
};

#define TEXT(name, text) {panel_text::name, text},
constexpr translation french[] = {
#include "common/panel/texts/languages/french.inc"
};
constexpr translation german[] = {
#include "common/panel/texts/languages/german.inc"
};
constexpr translation italian[] = {
#include "common/panel/texts/languages/italian.inc"
};
constexpr translation spanish[] = {
#include "common/panel/texts/languages/spanish.inc"
};
constexpr translation portuguese[] = {
#include "common/panel/texts/languages/portuguese.inc"
};
constexpr translation turkish[] = {
#include "common/panel/texts/languages/turkish.inc"
};
constexpr translation russian[] = {
#include "common/panel/texts/languages/russian.inc"
};
constexpr translation norwegian[] = {
#include "common/panel/texts/languages/norwegian.inc"
};
constexpr translation swedish[] = {
#include "common/panel/texts/languages/swedish.inc"
};
constexpr translation chinese[] = {
#include "common/panel/texts/languages/chinese.inc"
};
constexpr translation traditional_chinese[] = {
#include "common/panel/texts/languages/traditional_chinese.inc"
};
constexpr translation japanese[] = {
#include "common/panel/texts/languages/japanese.inc"
};
constexpr translation arabic[] = {
#include "common/panel/texts/languages/arabic.inc"
};
#undef TEXT

struct language_row {
    std::uint8_t code;
    std::span<const translation> texts;
};
constexpr language_row languages[] = {
    {language_chinese, chinese},     {language_french, french},
    {language_german, german},       {language_italian, italian},
    {language_japanese, japanese},   {language_kazakhstan, russian},
    {language_norwegian, norwegian}, {language_portuguese, portuguese},
    {language_russian, russian},     {language_spanish, spanish},
    {language_swedish, swedish},     {language_traditional_chinese, traditional_chinese},
    {language_turkish, turkish},     {language_arabic, arabic},
};

// The texts of the present language. Single pointers are replaced while other threads read.
std::array<const char *, text_count> texts = english;

}  // namespace

const char *panel_text_get(panel_text which)
{
    return texts[static_cast<std::size_t>(which)];
}

void Language(std::uint8_t code)
{
    // What the line calls a menu index is the number of texts.
    LOG_LINE(panel_log_id, LOG_NOTICE, "Language:%d,menu index:%d\n", code,
             static_cast<int>(text_count));
    lcd_guard guard;
    texts = english;
    const language_row *row = std::ranges::find(languages, code, &language_row::code);
    if (row != std::end(languages))
        for (const translation &each : row->texts)
            texts[static_cast<std::size_t>(each.which)] = each.text;
    panel_gui_set_align(code == language_arabic);
}
