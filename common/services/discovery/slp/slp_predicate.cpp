#include "common/services/discovery/slp/slp_predicate.h"

#include <cctype>
#include <string>

#include "common/base/text/str.h"

namespace {

constexpr int deepest_filter = 16;

// In lower case, and without escapes.
std::string folded(std::string_view text)
{
    std::string plain;
    for (std::size_t at = 0; at < text.size(); ++at) {
        unsigned byte = static_cast<unsigned char>(text[at]);
        if (byte == '\\' && at + 2 < text.size()) {
            byte = hex_digit_value(text[at + 1]) << 4 | hex_digit_value(text[at + 2]);
            at += 2;
        }
        plain += static_cast<char>(std::tolower(static_cast<int>(byte)));
    }
    return plain;
}

std::optional<std::string_view> find_value(std::string_view attributes, std::string_view tag)
{
    while (!attributes.empty()) {
        str_take_until(attributes, "(");
        std::string_view value = str_take_until(attributes, ")");
        if (str_equal_nocase(str_take_until(value, "="), tag))
            return value;
    }
    return std::nullopt;
}

// Removes `ch` if the text begins with it.
bool take(std::string_view &text, char ch)
{
    if (!text.starts_with(ch))
        return false;
    text.remove_prefix(1);
    return true;
}

// "tag=pattern" and its like. All of the printer's attributes are texts, so none compare as
// numbers.
std::optional<bool> compare(std::string_view item, std::string_view attributes)
{
    std::size_t equals = item.find('=');
    if (equals == item.npos || equals == 0)
        return std::nullopt;
    char relation = item[equals - 1];
    bool has_relation = relation == '<' || relation == '>' || relation == '~';
    std::string_view tag = item.substr(0, has_relation ? equals - 1 : equals);
    std::optional<std::string_view> value = find_value(attributes, tag);
    std::string_view wanted = item.substr(equals + 1);
    if (!value)
        return false;
    if (relation == '<')
        return folded(*value) <= folded(wanted);
    if (relation == '>')
        return folded(*value) >= folded(wanted);
    return slp_pattern_matches(wanted, *value);
}

// Removes one filter from the text.
std::optional<bool> take_filter(std::string_view &text, std::string_view attributes, int depth)
{
    if (depth > deepest_filter || !take(text, '(') || text.find(')') == text.npos)
        return std::nullopt;
    char operation = text.front();
    if (!take(text, '&') && !take(text, '|') && !take(text, '!'))
        return compare(str_take_until(text, ")"), attributes);

    int operands = 0, holding = 0;
    do {
        std::optional<bool> holds = take_filter(text, attributes, depth + 1);
        if (!holds)
            return std::nullopt;
        ++operands;
        if (*holds)
            ++holding;
    } while (!take(text, ')'));
    if (operation == '!')
        return operands == 1 ? std::optional{holding == 0} : std::nullopt;
    return operation == '&' ? holding == operands : holding > 0;
}

}  // namespace

std::optional<bool> slp_predicate_holds(std::string_view predicate, std::string_view attributes)
{
    if (predicate.empty())
        return true;
    std::optional<bool> holds = take_filter(predicate, attributes, 0);
    return predicate.empty() ? holds : std::nullopt;
}

// The pieces between the stars must be found in order, the first at the start and the last at the
// end.
bool slp_pattern_matches(std::string_view pattern, std::string_view text)
{
    const std::string whole = folded(text);
    if (pattern.find('*') == pattern.npos)
        return folded(pattern) == whole;
    std::string_view rest = whole;
    std::string piece = folded(str_take_until(pattern, "*"));
    if (!rest.starts_with(piece))
        return false;
    rest.remove_prefix(piece.size());
    while (pattern.find('*') != pattern.npos) {
        piece = folded(str_take_until(pattern, "*"));
        std::size_t at = rest.find(piece);
        if (at == rest.npos)
            return false;
        rest.remove_prefix(at + piece.size());
    }
    return rest.ends_with(folded(pattern));
}
