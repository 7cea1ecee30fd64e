// str.h: numbers, bytes and searches in texts.
#pragma once

#include <charconv>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

// --- numbers and bytes

// Reads a whole text as a number: hexadecimal after "0x", else decimal. Returns 0, or -1 with a
// result of 0 for anything that isn't one number of 32 bits, or is longer than ten characters.
int str_to_u32(const char *text, std::uint32_t *result);
// The same for a text of any length, in any base or in C's notation, where a leading 0 means octal.
// In base 16 the "0x" may be missing.
constexpr int str_c_notation = 0;
int str_to_u32_in_base(const char *text, int base, std::uint32_t *result);

// Reads a whole text, without any "0x", as a number of that type. Nothing when it isn't one.
template <typename Number>
std::optional<Number> str_to_number(std::string_view text, int base = 10)
{
    Number number;
    const char *end = text.data() + text.size();
    auto [rest, error] = std::from_chars(text.data(), end, number, base);
    return error == std::errc{} && rest == end ? std::optional{number} : std::nullopt;
}

// 0 for what is no hexadecimal digit.
unsigned hex_digit_value(char ch);
// Reads pairs of hexadecimal digits and skips what stands between them. Returns the number of whole
// bytes. A last odd digit becomes the upper half of one more byte that isn't counted.
int hex_to_bytes(const char *text, std::uint8_t *output, int maximum);

// 1 when the first `count` bytes are all 0.
int utils_is_all_zero(const void *data, int count);

// --- comparison and search. Only the letters of ASCII have an upper case.

// 1 when both texts are equal and `length` characters long.
int str_equal_len(const char *a, const char *b, std::size_t length);
bool char_equal_nocase(char a, char b);
bool str_equal_nocase(std::string_view a, std::string_view b);
// The first occurrence of `word` in `text`, or null, also when the word is empty or one of them
// null.
const char *str_find_nocase(const char *text, const char *word);
// The same within the first `length` characters, but halts when one of them is null.
const char *str_find_nocase_n(const char *text, const char *word, std::size_t length);

// Returns what stands before the first separator, or all, and removes it and the separator from
// `text`.
std::string_view str_take_until(std::string_view &text, std::string_view separator);
// At most `limit` bytes from the front, without a part of a character.
std::string_view str_cut_utf8(std::string_view text, std::size_t limit);
// Removes the first character from a text that isn't empty, and returns it. For what isn't
// well-formed UTF-8 it removes one byte and returns nothing.
std::optional<char32_t> str_take_utf8(std::string_view &text);

// Copies what fits the buffer, and always terminates it. A size of 0 touches nothing.
void str_copy(char *buffer, std::size_t size, std::string_view text);
// A copy for mem_free(), or null when memory is short.
char *str_dup(const char *text);
