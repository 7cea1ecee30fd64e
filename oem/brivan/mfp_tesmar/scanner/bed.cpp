#include "oem/brivan/mfp_tesmar/scanner/bed.h"

#include <algorithm>

#include "common/scan/mechanism/scan_margins.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scanlog.h"

namespace {

// The mark's row is counted from notch_scan_line on, which is 130. So `mark_line` lies 5 lines
// before the mark, and the distances below are measured from there.
constexpr std::int32_t notch_scan_offset = 125;

// From `mark_line` to the other places.
constexpr std::int32_t strip_from_mark = -130;
constexpr std::int32_t calibration_from_mark = -65;
constexpr std::int32_t glass_from_mark = 80;
// The same for the later pages of copy layouts.
constexpr std::int32_t half_page_from_mark = 90;
constexpr std::int32_t two_in_one_from_mark = 82;
constexpr std::int32_t two_in_one_from_mark_300_dpi = 50;

std::int32_t mark_line;

// Left, top, right and bottom, in hundredths of an inch. The mark gives a new left margin.
scan_flatbed_margins flatbed_margins[] = {
    {300, SCAN_CMODE_MONO, 4, 0, 862, 1169},  {300, SCAN_CMODE_COLOR, 4, 0, 862, 1174},
    {600, SCAN_CMODE_MONO, 4, 0, 862, 1169},  {600, SCAN_CMODE_COLOR, 4, 0, 862, 1169},
    {1200, SCAN_CMODE_MONO, 4, 0, 862, 1169}, {1200, SCAN_CMODE_COLOR, 4, 0, 862, 1169},
};

using feeder_table = scan_feeder_margins[4];

// In rows of the scan, from an edge of the lever to the sheet's edge: `tof` and `bof`.
feeder_table scan_margins = {
    {.dpi = 300, .cmode = SCAN_CMODE_MONO, .tof = 217, .bof = 160},
    {.dpi = 300, .cmode = SCAN_CMODE_COLOR, .tof = 271, .bof = 212},
    {.dpi = 600, .cmode = SCAN_CMODE_MONO, .tof = 574, .bof = 456},
    {.dpi = 600, .cmode = SCAN_CMODE_COLOR, .tof = 600, .bof = 482},
};
feeder_table copy_margins = {
    {.dpi = 300, .cmode = SCAN_CMODE_MONO, .tof = 260, .bof = 130},
    {.dpi = 300, .cmode = SCAN_CMODE_COLOR, .tof = 290, .bof = 290},
    {.dpi = 600, .cmode = SCAN_CMODE_MONO, .tof = 650, .bof = 430},
    {.dpi = 600, .cmode = SCAN_CMODE_COLOR, .tof = 600, .bof = 600},
};
feeder_table two_in_one_margins = {
    {.dpi = 300, .cmode = SCAN_CMODE_MONO, .tof = 265, .bof = 190},
    {.dpi = 300, .cmode = SCAN_CMODE_COLOR, .tof = 290, .bof = 290},
    {.dpi = 600, .cmode = SCAN_CMODE_MONO, .tof = 650, .bof = 470},
    {.dpi = 600, .cmode = SCAN_CMODE_COLOR, .tof = 600, .bof = 600},
};

feeder_table &table_for(feeder_use use)
{
    switch (use) {
    case feeder_use::copy:
        return copy_margins;
    case feeder_use::two_in_one:
        return two_in_one_margins;
    default:
        return scan_margins;
    }
}

}  // namespace

void bed_set_mark(unsigned upper, unsigned right)
{
    // The pixels at which the glass begins, and the feeder's sheets, lie so far from the mark.
    constexpr std::int32_t mark_to_glass = -1977;
    constexpr std::int32_t mark_to_sheets = 612;
    constexpr std::int32_t pixels_per_hinch = 6;

    mark_line = upper + notch_scan_offset;
    const std::int32_t pixel = right;
    const std::int32_t glass = std::max(0, pixel + mark_to_glass) / pixels_per_hinch;
    const std::int32_t sheets = (pixel + mark_to_sheets) / pixels_per_hinch;
    scanlog_print2("mt fb_marge_edge.left (100inch)=%d  \n", glass);
    scanlog_print2("mt adf_marge_edge.left (100inch)=%d  \n", sheets);
    scanlog_print2("mt upper (full step)=%d  \n", mark_line);

    for (scan_flatbed_margins &row : flatbed_margins)
        row.left_margin_hinches_x = glass;
    for (feeder_table *table : {&scan_margins, &copy_margins, &two_in_one_margins}) {
        for (scan_feeder_margins &row : *table)
            row.left_margin_hinches = sheets;
    }
}

std::int32_t bed_get_strip_line()
{
    return mark_line + strip_from_mark;
}

std::int32_t bed_get_calibration_line()
{
    return mark_line + calibration_from_mark;
}

std::int32_t bed_get_page_line(smech_copy_layout layout, std::uint32_t dpi)
{
    switch (layout) {
    case smech_id_half_page:
        return mark_line + half_page_from_mark;
    case smech_two_in_one:
        return mark_line + (dpi == 300 ? two_in_one_from_mark_300_dpi : two_in_one_from_mark);
    default:
        return mark_line + glass_from_mark;
    }
}

SCANERR bed_get_flatbed_margins(scan_flatbed_margins &margins)
{
    return scanmargin_get(flatbed_margins, margins);
}

SCANERR bed_set_flatbed_margins(scan_flatbed_margins &margins)
{
    return scanmargin_set(flatbed_margins, margins);
}

SCANERR bed_get_feeder_margins(feeder_use use, scan_feeder_margins &margins)
{
    return scanmargin_get(table_for(use), margins);
}

SCANERR bed_set_feeder_margins(feeder_use use, scan_feeder_margins &margins)
{
    return scanmargin_set(table_for(use), margins);
}
