// list_layout.h: a report that is a list with column heads, over as many pages as it takes.
// Positions and sizes are those of frame.h and text.h, in 1/600 inch.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>

#include "common/print/reports/writer/text.h"

struct ipage_writer;

constexpr int ipage_column_heads_y = 954;
constexpr int ipage_first_entry_y = 1095;
constexpr int ipage_list_note_y = 1236;
constexpr int ipage_second_line_offset = 80;  // in an entry of two lines

struct ipage_column {
    int x;
    std::string_view head;
    int english_head_x = 0;    // where that begins on an English page, if not at x
    bool holds_words = false;  // which are translated
    float entry_size = 0;      // if not the layout's
};

struct ipage_list_layout {
    std::string_view title;
    std::span<const ipage_column> columns;
    float head_size, entry_size;
    int last_entry_y;  // an entry that would begin below it goes to the next page
};

class ipage_list {
public:
    // One text for each column, from the left, in UTF-8.
    using line = std::initializer_list<std::string_view>;

    // Begins the first page.
    ipage_list(ipage_writer &writer, ipage_language language, const ipage_list_layout &layout);

    // A sentence in place of the lines.
    void note(std::string_view sentence);
    // An entry of one or two lines.
    void add(line first, line second = {});
    // Ends the last page. Returns ipage_built.
    int finish();

private:
    void begin_page();
    void draw_line(line texts);

    ipage_writer &writer_;
    ipage_language language_;
    ipage_list_layout layout_;
    int page_number_ = 0;
    bool has_body_ = false;
    int y_ = 0;
};
