/*
 * Cuts small pieces of a request apart with views that shrink from the front: str_take_until()
 * gives what stands before a separator and removes both from the text. Forms are split before
 * their escapes are replaced, while paths are checked after it, so that an escape can neither
 * forge a separator nor hide a forbidden segment. The functions that validate give nothing for bad
 * input, rather than a repaired value.
 */
#include "common/network/http/syntax.h"

#include <algorithm>
#include <cctype>

#include "common/base/text/str.h"

namespace {

constexpr std::size_t longest_host = 255;

bool is_hex_digit(char ch)
{
    return std::isxdigit(static_cast<unsigned char>(ch));
}

// Replaces the escapes ("%20"), and each "+" by `plus`. Nothing for a malformed escape or a NUL.
std::optional<std::string> unescape(std::string_view text, char plus)
{
    std::string plain;
    for (std::size_t at = 0; at < text.size(); ++at) {
        // Looks at the raw text only, so an escaped plus, "%2B", stays a plus in a form too.
        char ch = text[at] == '+' ? plus : text[at];
        if (ch == '%') {
            // An escape cut off by the end, like "%4", gives fewer than two digits here and is
            // refused. For "%2F" the digits give 47, a slash, and `at` moves on by two, the loop
            // adding the third.
            std::string_view digits = text.substr(at + 1, 2);
            if (digits.size() < 2 || !std::ranges::all_of(digits, is_hex_digit))
                return std::nullopt;
            ch = static_cast<char>(std::stoi(std::string{digits}, nullptr, 16));
            at += 2;
        }
        // Tested after the replacement, so it catches "%00" as well as a raw NUL.
        if (ch == '\0')
            return std::nullopt;
        plain += ch;
    }
    return plain;
}

bool is_host_name(std::string_view name)
{
    // "[]" is too short for this branch, and fails below because brackets aren't allowed there.
    if (name.size() > 2 && name.starts_with('[') && name.ends_with(']'))
        return std::ranges::all_of(name.substr(1, name.size() - 2), [](char ch) {
            return is_hex_digit(ch) || ch == ':' || ch == '.';
        });
    return !name.empty() && std::ranges::all_of(name, [](unsigned char ch) {
        return std::isalnum(ch) || ch == '-' || ch == '.' || ch == '_';
    });
}

// Removes a parameter's value from the text, with the semicolon behind it.
std::string take_parameter_value(std::string_view &text)
{
    if (!text.starts_with('"'))
        return std::string{http_trim(str_take_until(text, ";"))};
    // Within quotes a semicolon belongs to the value: `"a;b"; x=1` gives `a;b` and leaves ` x=1`.
    // What stands between the closing quote and the semicolon is dropped.
    text.remove_prefix(1);
    std::string value{str_take_until(text, "\"")};
    str_take_until(text, ";");
    return value;
}

}  // namespace

std::string_view http_trim(std::string_view text)
{
    std::size_t first = text.find_first_not_of(" \t");
    // Nothing but blanks: without this, substr() would throw for a start of npos.
    if (first == text.npos)
        return text.substr(text.size());
    return text.substr(first, text.find_last_not_of(" \t") - first + 1);
}

const std::string *http_find(const http_pairs &pairs, std::string_view name)
{
    for (const http_pair &pair : pairs) {
        if (str_equal_nocase(pair.name, name))
            return &pair.value;
    }
    return nullptr;
}

std::optional<http_pairs> http_decode_form(std::string_view text)
{
    http_pairs pairs;
    while (!text.empty()) {
        std::string_view item = str_take_until(text, "&");
        // Skips the gap in "a=1&&b=2".
        if (item.empty())
            continue;
        // Only the first "=" separates: "a=b=c" gives the name "a" and the value "b=c".
        auto name = unescape(str_take_until(item, "="), ' ');
        auto value = unescape(item, ' ');
        if (!name || !value)
            return std::nullopt;
        pairs.push_back({std::move(*name), std::move(*value)});
    }
    return pairs;
}

std::optional<std::string> http_decode_path(std::string_view text)
{
    auto path = unescape(text, '+');
    auto is_unsafe = [](unsigned char ch) { return std::iscntrl(ch) || ch == '\\'; };
    if (!path || std::ranges::any_of(*path, is_unsafe))
        return std::nullopt;
    // Works on the decoded path, so "/a/%2e%2e/b" is refused like "/a/../b". A name such as "..."
    // passes.
    for (std::string_view rest = *path; !rest.empty();) {
        std::string_view segment = str_take_until(rest, "/");
        if (segment == "." || segment == "..")
            return std::nullopt;
    }
    return path;
}

std::optional<http_host> http_parse_host(std::string_view text)
{
    // A closing bracket at the end means an IPv6 address without a port, whose colons must not be
    // taken for the port's. "[::1]:631" is split at its last colon, into "[::1]" and 631.
    std::size_t colon = text.ends_with(']') ? text.npos : text.rfind(':');
    http_host host{.name = std::string{text.substr(0, colon)}};
    if (host.name.size() > longest_host || !is_host_name(host.name))
        return std::nullopt;
    if (colon == text.npos)
        return host;
    host.port = str_to_number<std::uint16_t>(text.substr(colon + 1));
    if (!host.port || *host.port == 0)
        return std::nullopt;
    return host;
}

std::string_view http_main_value(std::string_view field)
{
    return http_trim(str_take_until(field, ";"));
}

std::optional<std::string> http_parameter(std::string_view field, std::string_view name)
{
    // Drops the main value. From here on each round takes a name and its value with the semicolon
    // behind it, so the next round starts at the next parameter.
    str_take_until(field, ";");
    while (!field.empty()) {
        std::string_view found = http_trim(str_take_until(field, "="));
        std::string value = take_parameter_value(field);
        if (str_equal_nocase(found, name))
            return value;
    }
    return std::nullopt;
}
