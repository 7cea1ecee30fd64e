/*
 * Carries dot images between bands and buffers of their own. Arriving bands are viewed in place or
 * gathered by the collector, and a finished image gives its buffer to a new black band. The views
 * own nothing, so each is good only as long as the memory behind it.
 */
#include "common/imaging/generators/dots_buffers.h"

#include <algorithm>
#include <utility>

#include "common/pages/modes/print_mode.h"

owned_dots make_dots(std::uint32_t width, std::uint32_t rows, std::uint32_t depth)
{
    owned_dots made{.buffer = nullptr, .view = dots_of_size(width, rows, depth)};
    made.buffer = make_dma_buffer(made.view.size());
    // Without a buffer the view keeps its size but has null data, so callers must check the buffer
    // first.
    if (made.buffer)
        made.view.data = static_cast<std::byte *>(made.buffer->data);
    return made;
}

dots dots_of_band(const PLANED &plane)
{
    strip rows = strip_of(plane);
    return {.data = rows.data,
            .width = plane.geometry.width(),
            .rows = rows.rows,
            .depth = plane.geometry.bits_per_pixel,
            .row_bytes = rows.row_bytes};
}

band_owner make_dots_band(owned_dots image, bool is_last)
{
    const dots &view = image.view;
    const strip rows{
        .data = view.data, .row_bytes = view.row_bytes, .rows = view.rows, .is_last = is_last};
    band_owner band =
        make_band(std::move(image.buffer), rows, view.width * view.depth, view.depth, COLOR_BLACK);
    // Set here because generator::send() gives a band without a resolution that of the page.
    if (band)
        band->plane.RESOLUTION_X = band->plane.RESOLUTION_Y = print_dots_per_inch;
    return band;
}

bool dots_collector::append(const PAGE_DATA &page, const PLANED &band)
{
    strip rows = strip_of(band);
    if (rows_.is_empty()) {
        // Width and depth come from the first band alone, and view() applies them to all rows.
        format_ = dots_of_band(band);
        const print_mode_t &mode = *page.print_mode;
        std::uint32_t expected =
            page.RASTER_Y * mode.vertical_numerator / mode.vertical_denominator;
        // The first band may have more rows than the page announces.
        if (!rows_.reserve(std::max(expected, rows.rows) * rows.row_bytes))
            return false;
    }
    return rows_.append(rows);
}

dots dots_collector::view() const
{
    strip rows = rows_.rows();
    return {.data = rows.data,
            .width = format_.width,
            .rows = rows.rows,
            .depth = format_.depth,
            .row_bytes = rows.row_bytes};
}

owned_dots dots_collector::take()
{
    // Must come before rows_.take(), which empties the store that the view is made from.
    dots all = view();
    return {rows_.take(), all};
}
