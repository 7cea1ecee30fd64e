// frame.h: what every one of the printer's own pages is made of: the job around it, its head, and
// rules, boxes and the level gauge.
//
// Positions are in 1/600 inch, from an origin 96 units inside the sheet's top left corner. Each
// page is a print job of its own. English pages are Letter, those with the Chinese job head A4.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/print/reports/writer/text.h"
#include "common/print/reports/writer/writer.h"

constexpr int ipage_left = 284, ipage_right = 4606;  // the ends of a rule
constexpr int ipage_text_left = 377;
constexpr int ipage_title_y = 758;

constexpr char ipage_logo_path[] = "/data/intpage/logo.prn";
constexpr char ipage_job_head_path[] = "/data/intpage/chnfile.prn";

// --- the job

// Begins a page, and sets its origin and graphics state.
void ipage_begin_page(ipage_writer &writer, const ipage_media &media = {});
// The prebuilt Chinese job head: PJL, a session, a page and the second font. Returns 0, or -1 when
// the file is missing. The writer has failed then: without the head, PCL XL would print as text.
int ipage_put_job_head(ipage_writer &writer);

// A job of one page with the long PJL header and trailer, as a host's driver would send it.
void ipage_begin_job(ipage_writer &writer, ipage_language language);
void ipage_end_job(ipage_writer &writer);
// The same with the short ones, as the reports have them.
void ipage_begin_report_job(ipage_writer &writer, ipage_language language);
void ipage_end_report_job(ipage_writer &writer);

// --- the head of a page

std::string_view ipage_series_name(std::uint8_t machine_type);
// The series' name, the logo and the rules below them. Without the logo's file it stops after the
// name, and returns false.
bool ipage_draw_letterhead(ipage_writer &writer, std::string_view series_name);
void ipage_draw_head_rules(ipage_writer &writer);
// The English title includes its brackets.
void ipage_draw_title(ipage_writer &writer, ipage_language language, std::string_view title);
// "[ Page 1 ]", for a number of one digit.
void ipage_draw_page_label(ipage_writer &writer, int page);

// --- graphics, all black

// From `x` to ipage_right. `y` is the upper edge.
void ipage_draw_rule(ipage_writer &writer, int x, int y);
void ipage_draw_thick_rule(ipage_writer &writer, int x, int y);
void ipage_draw_frame(ipage_writer &writer, int x1, int y1, int x2, int y2);

// Outlines, filled or not. The box of a half disc is that of the whole one.
enum ipage_side : std::uint8_t { ipage_right_half, ipage_left_half };
void ipage_draw_half_disc(ipage_writer &writer, bool is_filled, ipage_side side, int x1, int y1,
                          int x2, int y2);
void ipage_draw_square(ipage_writer &writer, bool is_filled, int x1, int y1, int x2, int y2);
// Five segments that stand on y. The first is filled, and `level` more, 0 to 4.
void ipage_draw_level_icon(ipage_writer &writer, int x, int y, int level);
