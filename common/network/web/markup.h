// markup.h: text on its way into HTML and XML.
#pragma once

#include <string>
#include <string_view>

// Safe as an element's text and within a quoted attribute. Control characters and invalid UTF-8
// become U+FFFD.
std::string markup_escape(std::string_view text);

// Valid UTF-8 without control characters.
bool markup_is_printable(std::string_view text);
