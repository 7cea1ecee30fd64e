/*
 * Decides on the paper, the turn and the rectangle for an image. A page from the host gets its
 * paper first, then a quarter turn if page and paper lie differently, then a place on the sheet.
 * Last, the part with pixels is mapped from the page to that place. All of it is integer
 * arithmetic in dots, and sizes must not be zero because they are divided by.
 */
#include "common/print/parsers/raster/page_layout.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "common/pages/settings/printvar.h"

namespace {

constexpr std::int64_t fit_margin = media_to_dots(500);           // 5 mm
constexpr std::int64_t same_size_tolerance = media_to_dots(200);  // 2 mm

dot_size in_dots(media_dims dims)
{
    return {media_to_dots(dims.width), media_to_dots(dims.height)};
}

// As the job manager will complete it.
paper_choice paper_of(media_size_t size, media_dims custom)
{
    PAGE_DATA page{.media_size = size, .paper = custom};
    printvar_complete_page(page);
    return {page.media_size, page.paper};
}

// The paper of a page's own size, either way round, if the tray takes it.
std::optional<paper_choice> own_paper(dot_size page)
{
    media_dims upright{media_from_dots(static_cast<std::uint32_t>(page.width)),
                       media_from_dots(static_cast<std::uint32_t>(page.height))};
    media_dims across{upright.height, upright.width};
    // Known sizes are tried both ways round before any custom one, so an A5 page in landscape gets
    // A5 paper and a turn, not a custom sheet.
    for (media_dims dims : {upright, across}) {
        if (media_size_t size = media_size_match(dims); size != media_custom)
            return paper_of(size, {});
    }
    for (media_dims dims : {upright, across}) {
        if (media_custom_fits(dims))
            return paper_of(media_custom, dims);
    }
    return std::nullopt;
}

bool is_wide(dot_size size)
{
    return size.width > size.height;
}

bool is_same_size(dot_size a, dot_size b)
{
    // Each side is compared by itself: 4958 by 7017 counts as A4, 4961 by 7016, being 3 dots and 1
    // dot off.
    return std::abs(a.width - b.width) <= same_size_tolerance &&
           std::abs(a.height - b.height) <= same_size_tolerance;
}

// `value` times `numerator` / `denominator`, rounded.
std::int64_t scaled(std::int64_t value, std::int64_t numerator, std::int64_t denominator)
{
    // Half the denominator is added before dividing: 9921 * 4725 / 7016 is 6681.4 and gives 6681.
    return (value * numerator + denominator / 2) / denominator;
}

dot_size scaled_to_width(dot_size image, std::int64_t width)
{
    // A very thin image could round to nothing, so at least one dot stays: 10000 by 1 at a width
    // of 4725 would have a height of 0.
    return {width, std::max<std::int64_t>(scaled(image.height, width, image.width), 1)};
}

dot_size scaled_to_height(dot_size image, std::int64_t height)
{
    return {std::max<std::int64_t>(scaled(image.width, height, image.height), 1), height};
}

// Whether the sides of `a` have the larger ratio of width to height.
bool is_wider_shape(dot_size a, dot_size b)
{
    // Multiplied crosswise, the ratios are compared exactly, without division.
    return a.width * b.height > b.width * a.height;
}

dot_size scaled_to_fit(dot_size image, dot_size room)
{
    // The side that meets the room first sets the scale. A square in 4725 by 6780 is the wider
    // shape, so it becomes 4725 wide; to cover the room it becomes 6780 high instead.
    return is_wider_shape(image, room) ? scaled_to_width(image, room.width)
                                       : scaled_to_height(image, room.height);
}

dot_size scaled_to_cover(dot_size image, dot_size room)
{
    return is_wider_shape(image, room) ? scaled_to_height(image, room.height)
                                       : scaled_to_width(image, room.width);
}

}  // namespace

dot_rect turned(dot_rect part, dot_size area, page_turn turn)
{
    // What is left over beyond the part, to the right and below. A clockwise turn makes the bottom
    // edge the left one: {10, 20, 30, 40} in an area of 100 by 200 has 140 below it and becomes
    // {140, 10, 40, 30}.
    std::int64_t right = area.width - part.left - part.width;
    std::int64_t bottom = area.height - part.top - part.height;
    switch (turn) {
    case page_turn::clockwise:
        return {bottom, part.left, part.height, part.width};
    case page_turn::half:
        return {right, bottom, part.width, part.height};
    case page_turn::counterclockwise:
        return {part.top, right, part.height, part.width};
    default:
        return part;
    }
}

dot_rect page_layout::visible() const
{
    constexpr std::int64_t margin = print_margin_dots;
    dot_size sheet = in_dots(paper.dims);
    std::int64_t left = std::max(image.left, margin);
    std::int64_t top = std::max(image.top, margin);
    // If the image lies wholly outside the printable area, a side comes out zero or negative,
    // which is_empty() reports.
    return {left, top, std::min(image.left + image.width, sheet.width - margin) - left,
            std::min(image.top + image.height, sheet.height - margin) - top};
}

paper_choice layout_ticket_paper(const print_ticket &ticket)
{
    return paper_of(ticket.media_size, ticket.custom_size);
}

dot_rect layout_place(media_dims paper, dot_size image, print_scaling scaling)
{
    dot_size sheet = in_dots(paper);
    dot_size room{sheet.width - 2 * fit_margin, sheet.height - 2 * fit_margin};
    // Measured against the whole sheet, not the room: an image that only reaches into the margins
    // keeps its size unless "fit" or "fill" is asked for.
    bool is_too_large = image.width > sheet.width || image.height > sheet.height;
    if (scaling == print_scaling::fill)
        image = scaled_to_cover(image, room);
    else if (scaling == print_scaling::fit || (scaling != print_scaling::none && is_too_large))
        image = scaled_to_fit(image, room);
    // An image larger than the sheet starts at a negative position and sticks out evenly: 7016
    // dots on 4961 start at -1027.
    return {(sheet.width - image.width) / 2, (sheet.height - image.height) / 2, image.width,
            image.height};
}

page_layout layout_host_page(dot_size page, dot_rect image, const print_ticket &ticket)
{
    page_layout layout{.paper = layout_ticket_paper(ticket)};
    // Only a ticket that names no paper lets the page choose; if the tray can't take the page's
    // size either, the default paper stays.
    if (ticket.media_size == media_size_default)
        layout.paper = own_paper(page).value_or(layout.paper);

    dot_size sheet = in_dots(layout.paper.dims);
    if (!is_same_size(page, sheet) && is_wide(page) != is_wide(sheet)) {
        layout.turn = page_turn::clockwise;
        // `turned` needs the page as it was, so the page's own sides are swapped only afterwards.
        image = turned(image, page, layout.turn);
        page = {page.height, page.width};
    }
    dot_rect place = is_same_size(page, sheet)
                         ? dot_rect{0, 0, page.width, page.height}
                         : layout_place(layout.paper.dims, page, ticket.scaling);
    // The part keeps its share of the page. Where the sizes count as the same, the place is the
    // page itself, so these divisions change nothing and the pixels aren't resampled for a few
    // dots.
    layout.image = {place.left + scaled(image.left, place.width, page.width),
                    place.top + scaled(image.top, place.height, page.height),
                    scaled(image.width, place.width, page.width),
                    scaled(image.height, place.height, page.height)};
    return layout;
}
