#include "common/print/reports/pages/list_layout.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"

namespace {

constexpr int rule_y = 989;

// "[ Page 10 ]": unlike that of ipage_draw_page_label(), it has room for two digits.
void draw_page_label(ipage_writer &writer, int page_number)
{
    char number[12];
    dbg_snprintf(number, sizeof number, "%d", page_number);
    const struct {
        int x;
        std::string_view text;
    } pieces[] = {{3949, "[ Page "}, {4366, number}, {4505, "]"}};
    for (const auto &piece : pieces)
        ipage_draw_text(writer, ipage_heading_size, piece.x, ipage_title_y, piece.text);
}

}  // namespace

ipage_list::ipage_list(ipage_writer &writer, ipage_language language,
                       const ipage_list_layout &layout)
    : writer_{writer}, language_{language}, layout_{layout}
{
    begin_page();
}

void ipage_list::begin_page()
{
    has_body_ = ipage_report_head(writer_, language_, layout_.title, std::nullopt);
    if (!has_body_)
        return;
    draw_page_label(writer_, ++page_number_);
    for (const ipage_column &column : layout_.columns) {
        bool is_moved = column.english_head_x != 0 && language_ != ipage_chinese;
        ipage_draw_label(writer_, language_, layout_.head_size,
                         is_moved ? column.english_head_x : column.x, ipage_column_heads_y,
                         column.head);
    }
    ipage_draw_rule(writer_, ipage_left, rule_y);
    y_ = ipage_first_entry_y;
}

void ipage_list::draw_line(line texts)
{
    for (std::size_t i = 0; i < std::min(texts.size(), layout_.columns.size()); ++i) {
        const ipage_column &column = layout_.columns[i];
        ipage_draw_label(writer_, column.holds_words ? language_ : ipage_english,
                         column.entry_size != 0 ? column.entry_size : layout_.entry_size, column.x,
                         y_, ui_mask_multibyte_chars(texts.begin()[i]));
    }
}

void ipage_list::note(std::string_view sentence)
{
    if (has_body_)
        ipage_draw_label(writer_, language_, ipage_item_size, ipage_text_left, ipage_list_note_y,
                         sentence);
}

void ipage_list::add(line first, line second)
{
    if (has_body_ && y_ > layout_.last_entry_y) {
        ipage_report_tail(writer_);
        begin_page();
    }
    if (!has_body_)
        return;
    draw_line(first);
    if (second.size() != 0) {
        y_ += ipage_second_line_offset;
        draw_line(second);
    }
    y_ += ipage_row_pitch;
}

int ipage_list::finish()
{
    return ipage_report_tail(writer_);
}
