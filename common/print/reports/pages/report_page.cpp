#include "common/print/reports/pages/report_page.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/base/text/str.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/platform.h"

namespace {

constexpr int heading_offset = 136;  // from the top of a section's frame
constexpr int frame_height = 184;

constexpr int sub_item_x = 565, colon_x = 2433, unit_x = 2586;
constexpr int gap_before_unit = 6;

// At the smallest size, 63 letters or digits still end within the printable area.
float size_that_fits(std::string_view value)
{
    for (float size : {ipage_item_size, ipage_10_point, ipage_9_point, ipage_8_point}) {
        if (ipage_value_x + ipage_text_width(value, size) <= ipage_right)
            return size;
    }
    return ipage_7_point;
}

void draw_value(ipage_writer &writer, int y, std::string_view value)
{
    std::string text = ui_mask_multibyte_chars(value);
    ipage_draw_text(writer, size_that_fits(text), ipage_value_x, y, text);
}

}  // namespace

std::string ui_mask_multibyte_chars(std::string_view text)
{
    std::string masked;
    while (!text.empty()) {
        char32_t code = str_take_utf8(text).value_or(U'*');
        bool is_latin = code < 0x80 || (code >= 0xA0 && code <= 0xFF);
        masked += is_latin ? static_cast<char>(code) : '*';
    }
    return masked;
}

bool ipage_report_head(ipage_writer &writer, ipage_language language, std::string_view title,
                       std::optional<int> page_number)
{
    ipage_begin_report_job(writer, language);
    if (!ipage_draw_letterhead(writer, ipage_series_name(plat_get_machine_type()))) {
        ipage_log("Internal Page:open file error,end page\n");
        return false;
    }
    ipage_draw_title(writer, language, title);
    if (page_number)
        ipage_draw_page_label(writer, *page_number);
    return true;
}

int ipage_report_tail(ipage_writer &writer)
{
    ipage_end_report_job(writer);
    ipage_page_count += 1;
    ipage_log_buffer(writer);
    return ipage_built;
}

void ipage_log_buffer(const ipage_writer &writer)
{
    ipage_log("Internal Page:pdev buffer address = 0x%08x,length = %d\n", writer.buffer,
              writer.used);
}

ipage_number ipage_read_number(oid_t oid)
{
    std::uint32_t value;
    return oid_get_uint32(oid, 0, &value) == 0 ? ipage_number{value} : std::nullopt;
}

ipage_string ipage_read_string(oid_t oid)
{
    ipage_string value{};
    oid_get_string(oid, 0, value.text, sizeof value.text);
    return value;
}

void ipage_sections::section(int top, std::string_view heading)
{
    ipage_draw_frame(writer_, ipage_left, top, ipage_right, top + frame_height);
    ipage_draw_label(writer_, language_, ipage_heading_size, ipage_text_left, top + heading_offset,
                     heading);
    label_x_ = ipage_text_left;
    y_ = top + ipage_first_row_offset;
}

void ipage_sections::group(std::string_view label)
{
    ipage_draw_label(writer_, language_, ipage_item_size, label_x_, y_, label);
    y_ += ipage_row_pitch;
    begin_sub_items();
}

void ipage_sections::begin_sub_items()
{
    label_x_ = sub_item_x;
}

int ipage_sections::begin_row(std::string_view label)
{
    ipage_draw_label(writer_, language_, ipage_item_size, label_x_, y_, label);
    ipage_draw_text(writer_, ipage_item_size, colon_x, y_, ":");
    int y = y_;
    y_ += ipage_row_pitch;
    return y;
}

void ipage_sections::text(std::string_view label, std::string_view value)
{
    draw_value(writer_, begin_row(label), value);
}

void ipage_sections::more_text(std::string_view value)
{
    draw_value(writer_, y_, value);
    y_ += ipage_row_pitch;
}

int ipage_sections::word(std::string_view label, std::string_view value)
{
    int y = begin_row(label);
    ipage_draw_label(writer_, language_, ipage_item_size, ipage_value_x, y, value);
    return y;
}

void ipage_sections::number(std::string_view label, ipage_number value, const char *log,
                            const char *suffix)
{
    ipage_string shown{"-"};
    if (value)
        dbg_snprintf(shown.text, sizeof shown.text, "%u%s", *value, suffix);
    if (value && log)
        ipage_log(log, *value);
    text(label, shown.text);
}

void ipage_sections::minutes(std::string_view label, std::uint32_t seconds)
{
    int y = begin_row(label);
    int end =
        ipage_draw_text(writer_, ipage_item_size, ipage_value_x, y, std::to_string(seconds / 60));
    ipage_draw_label(writer_, language_, ipage_item_size, std::max(unit_x, end + gap_before_unit),
                     y, "minute");
}

void ipage_sections::text_of_oid(std::string_view label, oid_t oid, const char *log)
{
    ipage_string value = ipage_read_string(oid);
    ipage_log(log, value.text);
    text(label, value.text);
}

ipage_number ipage_sections::number_of_oid(std::string_view label, oid_t oid, const char *log,
                                           const char *suffix)
{
    ipage_number value = ipage_read_number(oid);
    number(label, value, log, suffix);
    return value;
}
