#include "common/network/wifi/w5j2/ioctls/text_fields.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "common/base/text/str.h"

namespace {

constexpr char escape = '/';

template <typename Value>
const char *parse_digits(std::string_view text, int base, Value &value)
{
    return std::from_chars(text.data(), text.data() + text.size(), value, base).ptr;
}

}  // namespace

std::optional<std::string> take_field(std::string_view &text, char delimiter)
{
    if (text.empty())
        return std::nullopt;
    std::string field;
    std::size_t i = 0;
    for (; i < text.size() && text[i] != delimiter; ++i) {
        if (text[i] == escape && i + 1 < text.size() &&
            (text[i + 1] == escape || text[i + 1] == delimiter))
            ++i;
        field += text[i];
    }
    text.remove_prefix(std::min(i + 1, text.size()));
    return field;
}

std::optional<std::uint32_t> parse_number(std::string_view text)
{
    std::uint32_t value = 0;
    if (text.starts_with("0x") || text.starts_with("0X")) {
        parse_digits(text.substr(2), 16, value);
        return value;
    }
    bool is_number = text.empty() || parse_digits(text, 10, value) == text.data() + text.size();
    return is_number ? std::optional{value} : std::nullopt;
}

std::uint32_t parse_leading_hex(std::string_view text)
{
    std::uint32_t value = 0;
    parse_digits(text, 16, value);
    return value;
}

void parse_hex_bytes(std::string_view text, std::span<std::uint8_t> bytes)
{
    std::string_view digits = text.substr(0, text.find_first_not_of("0123456789abcdefABCDEF"));
    auto digit = [=](std::size_t i) { return i < digits.size() ? hex_digit_value(digits[i]) : 0; };
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(digit(2 * i) << 4 | digit(2 * i + 1));
}

void parse_mac(std::string_view text, std::span<std::uint8_t> six_bytes)
{
    for (std::uint8_t &byte : six_bytes)
        if (auto field = take_field(text, ':'))
            byte = static_cast<std::uint8_t>(parse_leading_hex(*field));
}

bool parse_ipv4(std::string_view text, std::span<std::uint8_t> four_bytes)
{
    std::array<std::uint8_t, 4> parts;
    text = text.substr(0, text.find_first_of(std::string_view{": \0", 3}));
    const char *at = text.data(), *end = at + text.size();
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (i > 0) {
            if (at == end || *at != '.')
                return false;
            ++at;
        }
        auto [after, error] = std::from_chars(at, end, parts[i]);
        if (error != std::errc{})
            return false;
        at = after;
    }
    if (at == end)
        std::ranges::copy(parts, four_bytes.begin());
    return at == end;
}
