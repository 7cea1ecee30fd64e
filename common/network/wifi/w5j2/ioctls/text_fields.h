// text_fields.h: texts that private commands take: fields between delimiters, numbers, addresses.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

// Takes the text up to the next delimiter away from `text`, and the delimiter too. Returns it
// without its escapes: "//" stands for "/", and with "/" before it a delimiter belongs to the text.
// Nothing when `text` is empty.
std::optional<std::string> take_field(std::string_view &text, char delimiter);

// Decimal digits, or "0x" and hexadecimal ones. An empty text is 0. Nothing when something follows
// the decimal digits; behind hexadecimal ones it is ignored.
std::optional<std::uint32_t> parse_number(std::string_view text);
// The leading hexadecimal digits; 0 without one.
std::uint32_t parse_leading_hex(std::string_view text);
// Fills `bytes` from pairs of hexadecimal digits. Any other character ends them, and the rest
// becomes 0.
void parse_hex_bytes(std::string_view text, std::span<std::uint8_t> bytes);
// Reads an address as "00:1b:...". A missing field leaves its byte alone.
void parse_mac(std::string_view text, std::span<std::uint8_t> six_bytes);
// Reads an address as "192.168.0.20", which ends with the text or before a colon or a blank.
// Returns false for any other text, and leaves the bytes alone.
bool parse_ipv4(std::string_view text, std::span<std::uint8_t> four_bytes);
