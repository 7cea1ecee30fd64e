#include "common/pages/modes/print_mode.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/pages/job/print_records.h"
#include "common/pages/modes/print_tables.h"

namespace {

constexpr std::uint32_t as_the_page = 0;

struct mode_row {
    DOCTYPE type;
    print_mode_id id;
    std::uint32_t input_bpp;
    std::uint32_t output_bpp;
};

constexpr mode_row modes[] = {
    {e_DOCUMENT, print_mode_document, 8, 2},
    {e_PHOTO_DOCUMENT, print_mode_document, 8, 2},
    {e_CLEANINGPAGE, print_mode_document, 8, 2},
    {e_CALPAGE, print_mode_document, 8, 2},
    {e_ZJS_DOCUMENT, print_mode_halftoned, as_the_page, 2},
    {e_REPORTPAGE, print_mode_halftoned, as_the_page, 2},
    {e_FAX, print_mode_halftoned, as_the_page, 2},
    // The input depth of a copy is what the compress generator gets: the halftoned dots.
    {e_COPYPAGE, print_mode_copy, 1, 1},
};

// Pages of 300 dpi are printed with doubled dots. Two documents on a sheet are halftoned at 300 dpi
// in the usual quality; the sheet then doubles their dots.
std::uint32_t dot_factor(const PAGE_DATA &page, std::uint32_t dpi)
{
    bool is_doubled_by_sheet = page.copied.kind == copy_kind_normal &&
                               page.copied.layout == copy_layout_2in1 &&
                               page.copied.quality == copy_quality_auto;
    return dpi == print_dots_per_inch / 2 && !is_doubled_by_sheet ? 2 : 1;
}

const std::uint8_t *tone_curves_of(const PAGE_DATA &page)
{
    tone_use use = page.DocType != e_COPYPAGE                 ? tone_document
                   : page.copied.quality == copy_quality_text ? tone_text_copy
                                                              : tone_copy;
    return print_tables_tone_curves(use, page.toner_save);
}

const print_mode_t &checked(const print_mode_t *print_mode)
{
    DBG_ASSERT_TEXT("print_mode != NULL", print_mode != nullptr);
    return *print_mode;
}

}  // namespace

void print_mode_update(PAGE_DATA *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page) && page->print_mode);
    auto row = std::ranges::find(modes, page->DocType, &mode_row::type);
    DBG_ASSERT_VALUE(row != std::end(modes), page->DocType);

    *page->print_mode = {
        .id = row->id,
        .res_x = print_dots_per_inch,
        .res_y = print_dots_per_inch,
        .in_res_x = page->RESOLUTION_X,
        .out_res_x = print_dots_per_inch,
        .image_width = page->image_width ? page->image_width : page->VIDEO_X,
        .lines_per_page = page->RASTER_Y,
        .input_bpp = row->input_bpp == as_the_page ? page->VIDEO_BPP : row->input_bpp,
        .output_bpp = row->output_bpp,
        .vertical_numerator = dot_factor(*page, page->RESOLUTION_Y),
        .horizontal_factor = dot_factor(*page, page->RESOLUTION_X),
        .output_planes = page->page_output_color_mode == e_Color ? plane_colors : 1u,
        .media_code = page->media_type,
        .color_table = print_tables_color_table(),
        .color_space_name = "sRGB",
        .color_space_id = color_space_srgb,
        .tone_curves = tone_curves_of(*page),
    };
}

std::uint32_t print_mode_get_input_bpp(const print_mode_t *print_mode)
{
    return checked(print_mode).input_bpp;
}

std::uint32_t print_mode_get_in_res_x(const print_mode_t *print_mode)
{
    return checked(print_mode).in_res_x;
}

std::uint32_t print_mode_get_out_res_x(const print_mode_t *print_mode)
{
    return checked(print_mode).out_res_x;
}

std::uint32_t print_mode_get_plane_width(const print_mode_t *print_mode)
{
    return checked(print_mode).image_width * print_mode->horizontal_factor;
}

std::uint32_t print_mode_get_output_line_bytes(const print_mode_t *print_mode)
{
    return (print_mode_get_plane_width(print_mode) * print_mode->output_bpp + 7) / 8;
}
