/*
 * Writes the parts that the printer's own pages share into the print job held by the writer: the
 * job's start and end, the letterhead and title, and simple black shapes. A page begins with one
 * of the begin functions, then come its head and contents, and the end function of the same kind
 * closes it. The calls append PCL XL in the order they are made, so that order is also the order
 * of printing. Rules and frames leave their fill settings in force, while discs and squares
 * restore the earlier graphics state.
 */
#include "common/print/reports/writer/frame.h"

#include <cstdlib>
#include <string>

#include "common/print/reports/writer/chinese.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/product.h"

namespace {

using enum xl_attr;
using enum xl_op;

constexpr int origin = 96;
constexpr ipage_point series_name_at = {307, 519};
// The thick rule covers 554 to 578 and the thin one 586 to 592, which leaves a gap of 8 between
// them.
constexpr int thick_rule_y = 554, thin_rule_y = 586;
// At heading size "[ Page 1 ]" is 521 wide, so it ends at 4609, about level with the rules, which
// end at 4606. A second digit would push it 66 further.
constexpr int page_label_x = 4088;
constexpr int thin_line = 6, thick_line = 24;

void begin_job(ipage_writer &writer, ipage_language language, std::string_view header)
{
    // The prebuilt head already contains the PJL, the session and the page, so `header` isn't used
    // and opening them again would nest a second session in the job. A missing file is recorded in
    // writer.failed, which is why the result can be dropped here.
    if (language == ipage_chinese) {
        ipage_put_job_head(writer);
        return;
    }
    ipage_put_string(writer, header);
    ipage_open_session(writer);
    ipage_begin_page(writer);
}

// Closes things in the reverse order of their opening. It serves both languages, because the
// prebuilt Chinese head leaves a session and a page open just as the English path does.
void end_job(ipage_writer &writer, std::string_view trailer)
{
    ipage_end_page(writer, 1);
    ipage_close_data_source(writer);
    ipage_end_session(writer);
    ipage_put_string(writer, trailer);
}

// Without a pen the shapes get no outline, so a bar is exactly as thick as its rectangle. These
// settings aren't restored: the fill mode stays non-zero winding after a rule, although the page
// began with even-odd.
void select_black_fill(ipage_writer &writer)
{
    ipage_set_rop(writer, xl_rop_copy_paint);
    ipage_set_null_pen(writer);
    ipage_set_brush_gray(writer, xl_black);
    ipage_set_fill_mode(writer, xl_non_zero_winding);
}

void draw_rule(ipage_writer &writer, int x, int y, int thickness)
{
    select_black_fill(writer);
    ipage_set_cursor(writer, x, y);
    ipage_new_path(writer);
    ipage_rectangle_path(writer, x, y, ipage_right, y + thickness);
    ipage_close_subpath(writer);
    ipage_paint_path(writer);
}

// A rectangle's path has its own coordinates, so `cursor` doesn't change what is printed. It is
// only there to keep the bytes of the print job as they are, even where it isn't the bar's corner.
void draw_bar(ipage_writer &writer, ipage_point cursor, int x1, int y1, int x2, int y2)
{
    // The fill has to be selected before, which ipage_draw_frame does once for its four bars.
    ipage_set_cursor(writer, cursor.x, cursor.y);
    ipage_new_path(writer);
    ipage_rectangle_path(writer, x1, y1, x2, y2);
    ipage_paint_path(writer);
}

// Has to be paired with end_shape, whose PopGS brings back the pen and brush from before.
// Otherwise the white brush of an unfilled shape would also apply to the text after it. White is
// painted, not left out, so an unfilled shape covers what lies under it.
void begin_shape(ipage_writer &writer, bool is_filled)
{
    ipage_put_op(writer, PushGS);
    ipage_new_path(writer);
    ipage_set_pen_gray(writer, xl_black);
    ipage_set_brush_gray(writer, is_filled ? xl_black : xl_white);
}

void end_shape(ipage_writer &writer)
{
    ipage_close_subpath(writer);
    ipage_paint_path(writer);
    ipage_put_op(writer, PopGS);
}

}  // namespace

// --- the job

void ipage_begin_page(ipage_writer &writer, const ipage_media &media)
{
    ipage_log("[Start Page!]\n");
    ipage_begin_page_media(writer, media);
    ipage_set_page_rotation(writer, 0);
    // Resets the coordinate system, so the origin and scale have to follow it. Set earlier, they
    // would be lost.
    ipage_put_op(writer, SetPageDefaultCTM);
    ipage_set_page_origin(writer, origin, origin);
    ipage_set_page_scale(writer, 1, 1);
    ipage_set_page_rotation(writer, 0);
    ipage_put_op(writer, SetClipToPage);

    ipage_set_rop(writer, xl_rop_copy_paint);
    ipage_put_ubyte_op(writer, TxMode, xl_opaque, SetPaintTxMode);
    ipage_put_ubyte_op(writer, TxMode, xl_opaque, SetSourceTxMode);
    ipage_set_color_space(writer, xl_gray_space);
    ipage_set_brush_gray(writer, xl_black);
    ipage_set_fill_mode(writer, xl_even_odd);

    ipage_set_char_bold(writer, 0);
    ipage_set_char_shear(writer, 0, 0);
    ipage_set_char_scale(writer, 1, 1);
    ipage_set_char_sub_mode(writer, xl_usual_glyphs);
    ipage_set_char_attributes(writer, xl_horizontal_writing);
}

int ipage_put_job_head(ipage_writer &writer)
{
    // A result of 0 or more says only that the file could be opened. If it was cut short,
    // ipage_append_file has marked the writer itself, so writer.failed is what tells whether the
    // job is usable.
    if (ipage_append_file(writer, ipage_job_head_path) >= 0)
        return 0;
    ipage_log("open chn error\n");
    writer.failed = true;
    return -1;
}

void ipage_begin_job(ipage_writer &writer, ipage_language language)
{
    begin_job(writer, language, ipage_long_pjl_header());
}

void ipage_end_job(ipage_writer &writer)
{
    end_job(writer, ipage_long_trailer);
}

void ipage_begin_report_job(ipage_writer &writer, ipage_language language)
{
    begin_job(writer, language, ipage_short_pjl_header);
}

void ipage_end_report_job(ipage_writer &writer)
{
    end_job(writer, ipage_job_trailer);
}

// --- the head of a page

std::string_view ipage_series_name(std::uint8_t machine_type)
{
    return product_find_row(product.report_series, machine_type).name;
}

bool ipage_draw_letterhead(ipage_writer &writer, std::string_view series_name)
{
    ipage_draw_text(writer, ipage_series_size, series_name_at.x, series_name_at.y, series_name);
    // A missing logo doesn't fail the job, unlike a missing job head. The caller can go on and
    // draw the rules itself with ipage_draw_head_rules.
    if (ipage_append_file(writer, ipage_logo_path) < 0)
        return false;
    ipage_draw_head_rules(writer);
    return true;
}

void ipage_draw_head_rules(ipage_writer &writer)
{
    ipage_draw_thick_rule(writer, ipage_left, thick_rule_y);
    ipage_draw_rule(writer, ipage_left, thin_rule_y);
}

void ipage_draw_title(ipage_writer &writer, ipage_language language, std::string_view title)
{
    std::u16string_view chinese = ipage_translate(title, language);
    if (chinese.empty()) {
        ipage_draw_text(writer, ipage_heading_size, ipage_left, ipage_title_y, title);
        return;
    }
    // The table's titles have no brackets, so they are added here in Courier. "[ " is 69 wide and
    // ends at 353, shortly before the text at 377. Six Chinese characters of 139 each then end at
    // 1211, where "]" is put.
    ipage_draw_text(writer, ipage_heading_size, ipage_left, ipage_title_y, "[ ");
    int end =
        ipage_draw_chinese(writer, ipage_heading_size, ipage_text_left, ipage_title_y, chinese);
    ipage_draw_text(writer, ipage_heading_size, end, ipage_title_y, "]");
}

void ipage_draw_page_label(ipage_writer &writer, int page)
{
    ipage_draw_text(writer, ipage_heading_size, page_label_x, ipage_title_y,
                    "[ Page " + std::to_string(page) + " ]");
}

// --- graphics

void ipage_draw_rule(ipage_writer &writer, int x, int y)
{
    draw_rule(writer, x, y, thin_line);
}

void ipage_draw_thick_rule(ipage_writer &writer, int x, int y)
{
    draw_rule(writer, x, y, thick_line);
}

// The side bars lie outside x1 and x2 and reach down past the bottom bar to close the corners. A
// frame from (100, 100) to (200, 200) covers 94 to 206 across and 100 to 206 down, and leaves 100
// to 200 by 106 to 200 free inside.
void ipage_draw_frame(ipage_writer &writer, int x1, int y1, int x2, int y2)
{
    select_black_fill(writer);
    draw_bar(writer, {x1, y1}, x1, y1, x2, y1 + thin_line);
    draw_bar(writer, {x1, y2}, x1, y2, x2, y2 + thin_line);
    draw_bar(writer, {x1 - thin_line, y1}, x1 - thin_line, y1, x1, y2 + thin_line);
    draw_bar(writer, {x2 - thin_line, y1}, x2, y1, x2 + thin_line, y2 + thin_line);
}

void ipage_draw_half_disc(ipage_writer &writer, bool is_filled, ipage_side side, int x1, int y1,
                          int x2, int y2)
{
    // Both ends of the arc lie on the vertical line through the middle of the box, and their order
    // picks the half. From top to bottom, counter-clockwise, the arc passes the left side; from
    // bottom to top, the right.
    const int middle = x1 + std::abs(x2 - x1) / 2;
    const bool is_left = side == ipage_left_half;
    begin_shape(writer, is_filled);
    ipage_put_attr_box(writer, x1, y1, x2, y2, BoundingBox, xl_type::uint16_box);
    // The arc runs counter-clockwise.
    ipage_put_attr_xy(writer, middle, is_left ? y1 : y2, StartPoint, xl_type::uint16_xy);
    ipage_put_attr_xy(writer, middle, is_left ? y2 : y1, EndPoint, xl_type::uint16_xy);
    ipage_put_op(writer, ChordPath);
    end_shape(writer);
}

void ipage_draw_square(ipage_writer &writer, bool is_filled, int x1, int y1, int x2, int y2)
{
    begin_shape(writer, is_filled);
    ipage_rectangle_path(writer, x1, y1, x2, y2);
    end_shape(writer);
}

// The segments are 64 wide with gaps of 13. The left half disc fills x to x + 64, and the squares
// begin at x + 77, x + 154 and x + 231. The last disc's box begins at x + 244, but only its right
// half is drawn, from x + 308.
void ipage_draw_level_icon(ipage_writer &writer, int x, int y, int level)
{
    constexpr int side = 64, pitch = 77, squares = 3;
    constexpr int disc_width = 2 * side, right_disc_x = 244;
    const int top = y - side;
    ipage_draw_half_disc(writer, true, ipage_left_half, x, top, x + disc_width, y);
    for (int i = 0; i < squares; ++i) {
        // Square i is filled when the level is above i: level 2 fills the first two, and the last
        // half disc needs level 4.
        int left = x + (i + 1) * pitch;
        ipage_draw_square(writer, level > i, left, top, left + side, y);
    }
    ipage_draw_half_disc(writer, level > squares, ipage_right_half, x + right_disc_x, top,
                         x + right_disc_x + disc_width, y);
}
