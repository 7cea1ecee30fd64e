#include "common/print/reports/menu/menu_layout.h"

#include <algorithm>

#include "common/print/reports/writer/chinese.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"

namespace {

constexpr int columns = 6;
constexpr int first_column_x = 307, column_pitch = 736;
constexpr int first_row_offset = 141, row_pitch = 91;  // from the rule under the column heads

// A column's head has one line, or two.
constexpr int head_y = 954;
constexpr int upper_head_y = 922, lower_head_y = 1002, lower_head_indent = 159;
constexpr std::string_view level_heads[columns] = {"First-level",  "Second-level", "Third-level",
                                                   "Fourth-level", "Fifth-level",  "Sixth-level"};

constexpr int shown_level = 2;
constexpr struct {
    int offset;
    std::string_view text;
} zoom_range[] = {{0, "25%"}, {159, "-"}, {212, "400%"}};

struct page_style {
    ipage_language language;
    int rule_y;
    float item_size;
};
constexpr page_style english = {ipage_english, 1034, ipage_9_point};
constexpr page_style chinese = {ipage_chinese, 1002, ipage_10_point};

struct canvas : page_style {
    ipage_writer &writer;
    menu_model model;
};

int column_x(int column)
{
    return first_column_x + column * column_pitch;
}

// --- the head

void draw_level_head(const canvas &page, int x, std::string_view level)
{
    if (page.language == ipage_chinese) {
        ipage_draw_label(page.writer, page.language, ipage_item_size, x, head_y, level);
        return;
    }
    ipage_draw_text(page.writer, ipage_item_size, x, upper_head_y, level);
    ipage_draw_text(page.writer, ipage_item_size, x + lower_head_indent, lower_head_y, "Menu");
}

void menu_page_head(const canvas &page, int number, menu_family family)
{
    const bool is_system = family == menu_family::system;
    ipage_draw_page_label(page.writer, number);
    ipage_draw_title(page.writer, page.language,
                     is_system ? "[ System Menu Structure ]" : "[ Function Menu ]");
    if (!is_system) {
        ipage_draw_label(page.writer, page.language, ipage_item_size, column_x(0), head_y,
                         "Function Mode");
    }
    const int first_level_column = is_system ? 0 : 1;
    for (int column = first_level_column; column < columns; ++column)
        draw_level_head(page, column_x(column), level_heads[column - first_level_column]);
    ipage_draw_rule(page.writer, ipage_left, page.rule_y);
}

// --- the tree

// "10." of "10.Custom". Empty when the label has none.
std::string_view number_of(std::string_view label)
{
    std::size_t digits = label.find_first_not_of("0123456789");
    bool is_numbered = digits > 0 && digits != label.npos && label[digits] == '.';
    return label.substr(0, is_numbered ? digits + 1 : 0);
}

void draw_label(const canvas &page, int x, int y, std::string_view label)
{
    std::string_view number = number_of(label);
    std::u16string_view text = ipage_translate(label.substr(number.size()), page.language);
    if (text.empty()) {
        ipage_draw_text(page.writer, page.item_size, x, y, label);
        return;
    }
    std::size_t line_end = std::min(text.find(u'\n'), text.size());
    int text_x = ipage_draw_text(page.writer, page.item_size, x, y, number);
    ipage_draw_chinese(page.writer, page.item_size, text_x, y, text.substr(0, line_end));
    if (line_end < text.size()) {
        ipage_draw_chinese(page.writer, page.item_size, x, y + row_pitch,
                           text.substr(line_end + 1));
    }
}

void draw_item(const canvas &page, int x, int y, const menu_item &item)
{
    switch (item.kind) {
    case menu_item_kind::text:
        draw_label(page, x, y, item.label);
        break;
    case menu_item_kind::level_icon:
        ipage_draw_level_icon(page.writer, x, y, shown_level);
        break;
    case menu_item_kind::zoom_range:
        for (const auto &piece : zoom_range)
            ipage_draw_text(page.writer, page.item_size, x + piece.offset, y, piece.text);
        break;
    }
}

// Returns the y of the first row that stays free.
int draw_items(const canvas &page, std::span<const menu_item> items, int column, int y)
{
    for (const menu_item &item : items) {
        if (!item.is_shown(page.model))
            continue;
        draw_item(page, column_x(column), y, item);
        y = std::max(draw_items(page, item.children, column + 1, y), y + row_pitch);
    }
    return y;
}

}  // namespace

bool menu_write_page(ipage_writer &writer, const menu_page &page, menu_model model,
                     std::string_view series_name)
{
    const canvas sheet{model & menu_in_chinese ? chinese : english, writer, model};
    ipage_put_job_head(writer);  // the Chinese one, for English pages too: both are A4
    const bool has_logo = ipage_draw_letterhead(writer, series_name);
    if (has_logo) {
        menu_page_head(sheet, page.number, page.family);
        draw_items(sheet, page.items, 0, sheet.rule_y + first_row_offset);
    }
    ipage_end_report_job(writer);
    return has_logo;
}
