// panel_display.h: writes on the display: two lines of 16 cells.
//
// Texts are UTF-8. Letters take one cell, ideographs two. Arabic is joined, and begins at the
// right.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/panel/link/panel_link.h"

constexpr unsigned panel_cells = 16;

struct panel_line {
    constexpr panel_line() = default;
    constexpr panel_line(const char *shown) : text{shown} {}
    constexpr panel_line(std::string_view shown, bool marked = false)
        : text{shown}, is_marked{marked}
    {
    }

    std::string_view text;
    bool is_marked = false;  // "*" in the last cell, or in Arabic in the first: the present choice
};

// Several threads draw, and each of these functions takes the lock. Whoever changes more than one
// thing that drawing depends on, as the language does, holds it meanwhile. It nests.
void lcd_lock();
void lcd_unlock();

class lcd_guard {
public:
    lcd_guard() { lcd_lock(); }
    ~lcd_guard() { lcd_unlock(); }
    lcd_guard(const lcd_guard &) = delete;
    lcd_guard &operator=(const lcd_guard &) = delete;
};

void lcd_show_lines(panel_line top, panel_line bottom);
// The lower line in three fields: at the left, in the middle and at the right.
void lcd_show_fields(panel_line top, std::string_view left, std::string_view centre,
                     std::string_view right);
// For messages while the link rests for an update: returns when the display has taken them.
void lcd_show_lines_direct(panel_line top, panel_line bottom);

// The cells that a text takes.
unsigned panel_text_cells(std::string_view text);

// Right-to-left writing, for Arabic.
void panel_gui_set_align(bool right);

// The pixels of a line, as panel_link_show() takes them.
panel_line_pixels panel_draw_line(panel_line line);

void panel_display_init();
