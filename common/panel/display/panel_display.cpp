#include "common/panel/display/panel_display.h"

#include <algorithm>
#include <array>
#include <span>

#include "common/base/text/str.h"
#include "common/panel/display/panel_font.h"
#include "kits/kernel/kernel.h"
#include "ports/fribidi/bidi.h"

namespace {

constexpr std::size_t longest_text = 64;  // in letters

struct {
    tx_mutex lock;
    bool writes_to_left = false;
} display;

// A text as letters, in the order in which they stand on the display.
class letter_row {
public:
    explicit letter_row(std::string_view text)
    {
        constexpr char32_t replacement = U'?';
        while (!text.empty() && count_ < letters_.size())
            letters_[count_++] = str_take_utf8(text).value_or(replacement);
        // Hebrew, Arabic and their neighbours, and the forms of joined letters.
        bool needs_order = std::ranges::any_of(
            get(), [](char32_t each) { return (each >= 0x590 && each < 0x900) || each >= 0xFB1D; });
        if (needs_order)
            count_ = bidi_arrange({letters_.data(), count_});
    }

    std::span<const char32_t> get() const { return {letters_.data(), count_}; }

    unsigned cells() const
    {
        unsigned sum = 0;
        for (char32_t letter : get())
            sum += panel_font_find(letter).cells;
        return sum;
    }

private:
    std::array<char32_t, longest_text> letters_;
    std::size_t count_ = 0;
};

// The font has rows, the display columns.
void draw_cell(panel_line_pixels &pixels, unsigned cell, const std::uint8_t *rows)
{
    for (unsigned y = 0; y < panel_cell_rows; ++y) {
        for (unsigned x = 0; x < panel_cell_width; ++x) {
            std::uint8_t &column = pixels[y / 8 * panel_page_size + cell * panel_cell_width + x];
            std::uint8_t bit = 1 << y % 8;
            column = rows[y] & 0x80 >> x ? column | bit : column & ~bit;
        }
    }
}

// Stops before the first letter that doesn't fit.
void draw_letters(panel_line_pixels &pixels, unsigned cell, std::span<const char32_t> letters,
                  unsigned end = panel_cells)
{
    for (char32_t letter : letters) {
        panel_glyph glyph = panel_font_find(letter);
        if (cell + glyph.cells > end)
            return;
        for (unsigned i = 0; i < glyph.cells; ++i)
            draw_cell(pixels, cell++, glyph.rows + i * panel_cell_rows);
    }
}

void show(const panel_line_pixels &top, const panel_line_pixels &bottom)
{
    panel_link_show(0, top);
    panel_link_show(1, bottom);
}

}  // namespace

void panel_display_init()
{
    tx_mutex_create(display.lock, "lcd_semaphore", true);
}

void lcd_lock()
{
    tx_mutex_get(display.lock, TX_WAIT_FOREVER);
}

void lcd_unlock()
{
    tx_mutex_put(display.lock);
}

void panel_gui_set_align(bool right)
{
    display.writes_to_left = right;
}

unsigned panel_text_cells(std::string_view text)
{
    return letter_row{text}.cells();
}

panel_line_pixels panel_draw_line(panel_line line)
{
    constexpr char32_t mark[] = {U'*'};
    panel_line_pixels pixels = {};
    letter_row row{line.text};
    unsigned cells = std::min(row.cells(), panel_cells);
    draw_letters(pixels, display.writes_to_left ? panel_cells - cells : 0, row.get());
    if (line.is_marked)
        draw_letters(pixels, display.writes_to_left ? 0 : panel_cells - 1, mark);
    return pixels;
}

void lcd_show_lines(panel_line top, panel_line bottom)
{
    lcd_guard guard;
    show(panel_draw_line(top), panel_draw_line(bottom));
}

void lcd_show_lines_direct(panel_line top, panel_line bottom)
{
    lcd_guard guard;
    panel_link_show_direct(panel_draw_line(top), panel_draw_line(bottom));
}

void lcd_show_fields(panel_line top, std::string_view left, std::string_view centre,
                     std::string_view right)
{
    constexpr unsigned centre_start = 5, centre_end = 12, right_start = 13, gap = 1;
    letter_row left_letters{left}, centre_letters{centre}, right_letters{right};
    unsigned centre_width = std::min(centre_letters.cells(), centre_end - centre_start);
    unsigned right_width = std::min(right_letters.cells(), panel_cells - right_start);
    panel_line_pixels bottom = {};
    draw_letters(bottom, 0, left_letters.get(), centre_start);
    unsigned margin = std::max(gap, (centre_end - centre_start - centre_width) / 2);
    draw_letters(bottom, centre_start + margin, centre_letters.get(), centre_end);
    draw_letters(bottom, panel_cells - right_width, right_letters.get());
    lcd_guard guard;
    show(panel_draw_line(top), bottom);
}
