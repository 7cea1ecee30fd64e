#include "common/network/web/markup.h"

#include <bit>
#include <utility>

namespace {

constexpr std::string_view replacement_character = "\xEF\xBF\xBD";

// The length of the UTF-8 character that the text begins with; 0 for one that XML doesn't allow, or
// that is no character.
std::size_t printable_length(std::string_view text)
{
    constexpr char32_t least_by_length[] = {0, 0x20, 0xA0, 0x800, 0x10000};
    auto first = static_cast<unsigned char>(text.front());
    int ones = std::countl_one(first);
    std::size_t length = ones == 0 ? 1 : static_cast<std::size_t>(ones);
    if (ones == 1 || ones > 4 || length > text.size())
        return 0;
    char32_t code = first & (0x7F >> ones);
    for (char next : text.substr(1, length - 1)) {
        if ((next & 0xC0) != 0x80)
            return 0;
        code = code << 6 | (next & 0x3F);
    }
    bool is_surrogate = code >= 0xD800 && code <= 0xDFFF;
    bool is_excluded = code == 0x7F || code == 0xFFFE || code == 0xFFFF || code > 0x10FFFF;
    return code < least_by_length[length] || is_surrogate || is_excluded ? 0 : length;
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
    while (!text.empty()) {
        std::size_t length = printable_length(text);
        escaped += escape_character(text.substr(0, length));
        text.remove_prefix(length > 0 ? length : 1);
    }
    return escaped;
}

bool markup_is_printable(std::string_view text)
{
    while (!text.empty()) {
        std::size_t length = printable_length(text);
        if (length == 0)
            return false;
        text.remove_prefix(length);
    }
    return true;
}
