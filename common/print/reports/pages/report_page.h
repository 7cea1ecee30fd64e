// report_page.h: a page of a report: its head and tail, and a body of framed sections with rows of
// settings.
//
//     if (ipage_report_head(writer, language, "[ Tray Page ]", 1)) {
//         ipage_sections page{writer, language};
//         page.section(ipage_first_section_y, "Basic Information");
//         page.number_of_oid("Sheets", OID_TRAY_SHEETS, "Internal Page:sheets = %d\n");
//     }
//     return ipage_report_tail(writer);
//
// Titles, headings, labels and words are given in English, and translated on a Chinese page. Values
// are UTF-8. Positions are those of frame.h, in 1/600 inch.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/print/reports/writer/text.h"
#include "common/settings/oid/oid.h"

struct ipage_writer;

// Where the first section begins on every page, and the second one on the pages of printer, copier
// and Wi-Fi.
constexpr int ipage_first_section_y = 818, ipage_second_section_y = 2479;
constexpr int ipage_first_row_offset = 418;  // from the top of a section's frame
constexpr int ipage_row_pitch = 141;
constexpr int ipage_value_x = 2480;

// Begins the page's job, and draws its head. Returns false when the logo is missing: the page is
// then ended without a body. Without a page number, the label is left to the caller.
bool ipage_report_head(ipage_writer &writer, ipage_language language, std::string_view title,
                       std::optional<int> page_number);
// Ends the job, and counts the page. Returns ipage_built.
int ipage_report_tail(ipage_writer &writer);

// A UTF-8 text in Latin-1, as ipage_draw_text() takes it. An asterisk stands for each character
// that Latin-1 lacks.
std::string ui_mask_multibyte_chars(std::string_view text);

// Logs the buffer's address and length, after a page.
void ipage_log_buffer(const ipage_writer &writer);

// Nothing when the value can't be read.
using ipage_number = std::optional<std::uint32_t>;
ipage_number ipage_read_number(oid_t oid);

struct ipage_string {
    char text[64];
};
// Empty when the value can't be read.
ipage_string ipage_read_string(oid_t oid);

// Draws sections and their rows, from top to bottom. Each `log` is the format of a trace line, and
// takes the value.
class ipage_sections {
public:
    ipage_sections(ipage_writer &writer, ipage_language language)
        : writer_{writer}, language_{language}
    {
    }

    // `top` is the y of the frame around the heading.
    void section(int top, std::string_view heading);
    // A row without a value. Sub-items follow it.
    void group(std::string_view label);
    // Indents the rows up to the end of the section.
    void begin_sub_items();

    // A text that is too long for the row is drawn smaller.
    void text(std::string_view label, std::string_view value);
    // A row that goes on with the text above.
    void more_text(std::string_view value);
    // Returns the row's y, for what is drawn behind the word.
    int word(std::string_view label, std::string_view value);
    // A number that couldn't be read shows as a dash.
    void number(std::string_view label, ipage_number value, const char *log = nullptr,
                const char *suffix = "");
    // A time in whole minutes, rounded down.
    void minutes(std::string_view label, std::uint32_t seconds);

    // Rows with the value of an OID. The second returns it.
    void text_of_oid(std::string_view label, oid_t oid, const char *log);
    ipage_number number_of_oid(std::string_view label, oid_t oid, const char *log,
                               const char *suffix = "");

private:
    // Draws the label and the colon, and returns the row's y.
    int begin_row(std::string_view label);

    ipage_writer &writer_;
    ipage_language language_;
    int label_x_ = 0;
    int y_ = 0;  // of the next row
};
