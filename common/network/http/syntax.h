// syntax.h: the small grammars within a request: escapes, forms, paths, hosts and parameters.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/base/text/str.h"

struct http_pair {
    std::string name;
    std::string value;

    bool operator==(const http_pair &) const = default;
};
using http_pairs = std::vector<http_pair>;

// The text without the blanks and tabs at its ends.
std::string_view http_trim(std::string_view text);

// The value of the first pair with that name, in any case; or null.
const std::string *http_find(const http_pairs &pairs, std::string_view name);

// "a=1&b=x+y", of a query or a form. Nothing for a malformed escape or a NUL.
std::optional<http_pairs> http_decode_form(std::string_view text);
// Leaves "+" as it is. Nothing for a malformed escape, a control character, a backslash, or a
// segment "." or "..".
std::optional<std::string> http_decode_path(std::string_view text);

struct http_host {
    std::string name;  // IPv6 in brackets
    std::optional<std::uint16_t> port;
};
// "printer.local:631". Nothing for a text that isn't safe to put into a URI.
std::optional<http_host> http_parse_host(std::string_view text);

// In a field like `form-data; name="key"`: what stands before the parameters, and the value of one.
std::string_view http_main_value(std::string_view field);
std::optional<std::string> http_parameter(std::string_view field, std::string_view name);
