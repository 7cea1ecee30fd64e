// panel_reader.h: reads what stands on the panel's display, as a person does.
#pragma once

#include <string>

namespace machine {

class panel_controller;

// Line 0 or 1 as UTF-8, without the blanks at its end. A sign that the font doesn't have is "?".
std::string read_panel_line(const panel_controller &panel, unsigned line);

// For letters below U+10000.
void append_utf8(std::string &text, char32_t letter);

}  // namespace machine
