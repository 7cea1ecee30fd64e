/*
 * Goes through a text one UTF-8 character at a time with take_printable(), which both public
 * functions share. So a text that markup_is_printable() accepts gets no replacement character from
 * markup_escape(), only entities for the five characters that have a meaning in markup.
 */
#include "common/network/web/markup.h"

#include <utility>

#include "common/base/text/str.h"

namespace {

constexpr std::string_view replacement_character = "\xEF\xBF\xBD";

// Removes the first character and returns its bytes; none for a control character, for one that XML
// doesn't allow, and for invalid UTF-8.
std::string_view take_printable(std::string_view &text)
{
    std::string_view whole = text;
    // Invalid UTF-8 becomes NUL here, so the control test refuses it too. The callers' loops rely
    // on each call shortening the text, even at a bad byte.
    char32_t code = str_take_utf8(text).value_or('\0');
    bool is_control = code < 0x20 || (code >= 0x7F && code < 0xA0);
    bool is_noncharacter = code == 0xFFFE || code == 0xFFFF;
    if (is_control || is_noncharacter)
        return {};
    return whole.substr(0, whole.size() - text.size());
}

std::string_view escape_character(std::string_view character)
{
    constexpr std::pair<std::string_view, std::string_view> entities[] = {
        {"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&#39;"},
    };
    for (auto [plain, entity] : entities) {
        if (character == plain)
            return entity;
    }
    return character.empty() ? replacement_character : character;
}

}  // namespace

std::string markup_escape(std::string_view text)
{
    std::string escaped;
    while (!text.empty())
        escaped += escape_character(take_printable(text));
    return escaped;
}

bool markup_is_printable(std::string_view text)
{
    while (!text.empty()) {
        if (take_printable(text).empty())
            return false;
    }
    return true;
}
