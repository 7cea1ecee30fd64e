// text_fields.h: texts that private commands take: fields between delimiters, numbers, addresses.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Takes the text up to the delimiter away from `text`, and gives it without its escapes: "//"
// stands for "/", and "/" before the delimiter for that. Nothing when no text is left.
std::optional<std::string> take_field(std::string_view &text, char delimiter);

// Decimal digits, or "0x" and hexadecimal ones. An empty text is 0.
std::optional<std::uint32_t> parse_number(std::string_view text);
// The leading hexadecimal digits; 0 without one.
std::uint32_t parse_leading_hex(std::string_view text);
// As many bytes as there are pairs of hexadecimal digits; the others become 0.
void parse_hex_bytes(std::string_view text, std::span<std::uint8_t> bytes);
// "00:1b:..."; a missing field leaves its byte.
void parse_mac(std::string_view text, std::span<std::uint8_t> six_bytes);
// "192.168.0.20", to the end of the text, a colon or a blank. False leaves the bytes alone.
bool parse_ipv4(std::string_view text, std::span<std::uint8_t> four_bytes);
