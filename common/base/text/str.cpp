#include "common/base/text/str.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"

namespace {

constexpr std::size_t longest_number = 10;  // as in "0xFFFFFFFF" and "4294967295"

char to_upper(char ch)
{
    return ch >= 'a' && ch <= 'z' ? static_cast<char>(ch - 'a' + 'A') : ch;
}

bool is_hex_digit(char ch)
{
    return hex_digit_value(ch) != 0 || ch == '0';
}

const char *find_nocase(std::string_view text, std::string_view word)
{
    auto found = std::search(text.begin(), text.end(), word.begin(), word.end(), char_equal_nocase);
    return word.empty() || found == text.end() ? nullptr : &*found;
}

}  // namespace

int str_to_u32(const char *text, std::uint32_t *result)
{
    *result = 0;
    if (!text || *text == '\0' || std::strlen(text) > longest_number)
        return -1;
    std::string_view digits{text};
    int base = 10;
    if (digits.size() > 2 && digits.starts_with("0x")) {
        digits.remove_prefix(2);
        base = 16;
    }
    const auto value = str_to_number<std::uint32_t>(digits, base);
    *result = value.value_or(0);
    return value ? 0 : -1;
}

int str_to_u32_in_base(const char *text, int base, std::uint32_t *result)
{
    char *end;
    unsigned long long value = std::strtoull(text, &end, base);
    bool is_number = end != text && *end == '\0' && value <= UINT32_MAX;
    *result = is_number ? static_cast<std::uint32_t>(value) : 0;
    return is_number ? 0 : -1;
}

unsigned hex_digit_value(char ch)
{
    if (ch >= '0' && ch <= '9')
        return static_cast<unsigned>(ch - '0');
    char letter = to_upper(ch);
    return letter >= 'A' && letter <= 'F' ? static_cast<unsigned>(letter - 'A' + 10) : 0;
}

int hex_to_bytes(const char *text, std::uint8_t *output, int maximum)
{
    int bytes = 0;
    bool half = false;
    for (; *text != '\0' && bytes < maximum; ++text) {
        if (!is_hex_digit(*text))
            continue;
        auto digit = static_cast<std::uint8_t>(hex_digit_value(*text));
        if (half)
            output[bytes++] |= digit;
        else
            output[bytes] = static_cast<std::uint8_t>(digit << 4);
        half = !half;
    }
    return bytes;
}

int utils_is_all_zero(const void *data, int count)
{
    auto first = static_cast<const std::uint8_t *>(data);
    return std::all_of(first, first + std::max(count, 0), [](auto byte) { return byte == 0; });
}

int str_equal_len(const char *a, const char *b, std::size_t length)
{
    if (!a || !b)
        return a == b && length == 0;
    return std::strlen(a) == length && std::strcmp(a, b) == 0;
}

bool char_equal_nocase(char a, char b)
{
    return to_upper(a) == to_upper(b);
}

const char *str_find_nocase(const char *text, const char *word)
{
    return text && word ? find_nocase(text, word) : nullptr;
}

const char *str_find_nocase_n(const char *text, const char *word, std::size_t length)
{
    DBG_ASSERT_TEXT("NULL != haystack", text);
    DBG_ASSERT_TEXT("NULL != needle", word);
    return find_nocase({text, strnlen(text, length)}, word);
}

char *str_dup(const char *text)
{
    auto size = static_cast<std::uint32_t>(std::strlen(text) + 1);
    auto copy = static_cast<char *>(mem_malloc(size));
    return copy ? static_cast<char *>(std::memcpy(copy, text, size)) : nullptr;
}

void str_copy(char *buffer, std::size_t size, std::string_view text)
{
    if (size > 0)
        buffer[text.copy(buffer, size - 1)] = '\0';
}

bool str_equal_nocase(std::string_view a, std::string_view b)
{
    return std::ranges::equal(a, b, char_equal_nocase);
}

std::string_view str_take_until(std::string_view &text, std::string_view separator)
{
    std::string_view front = text.substr(0, text.find(separator));
    text.remove_prefix(std::min(front.size() + separator.size(), text.size()));
    return front;
}

std::string_view str_cut_utf8(std::string_view text, std::size_t limit)
{
    while (limit > 0 && limit < text.size() && (text[limit] & 0xC0) == 0x80)
        --limit;
    return text.substr(0, limit);
}

// The leading ones of the first byte count the bytes of the character. Each further byte is
// 10xxxxxx. Only the shortest form of a character is valid.
std::optional<char32_t> str_take_utf8(std::string_view &text)
{
    constexpr char32_t least_by_length[] = {0, 0, 0x80, 0x800, 0x10000};
    constexpr char32_t first_surrogate = 0xD800, last_surrogate = 0xDFFF, last_code = 0x10FFFF;
    auto first = static_cast<unsigned char>(text.front());
    text.remove_prefix(1);
    std::size_t length = std::countl_one(first);
    if (length == 0)
        return first;
    if (length == 1 || length >= std::size(least_by_length) || length - 1 > text.size())
        return std::nullopt;

    char32_t code = first & (0x7F >> length);
    for (char next : text.substr(0, length - 1)) {
        if ((next & 0xC0) != 0x80)
            return std::nullopt;
        code = code << 6 | (next & 0x3F);
    }
    if (code < least_by_length[length] || code > last_code ||
        (code >= first_surrogate && code <= last_surrogate))
        return std::nullopt;
    text.remove_prefix(length - 1);
    return code;
}
