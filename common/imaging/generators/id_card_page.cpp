/*
 * Rows of a scanned side are gathered into one 8-bit image by `append`, and
 * `gen_process_deskew_strip` then searches the whole image for a card. A card that is found is
 * laid on a new white image of the page's width, while otherwise the inked part is shifted inside
 * the gathered rows. Either way the result is one strip marked as the last, backed by `corrected_`
 * in the first case and by `rows_` in the second.
 */
#include "common/imaging/generators/id_card_page.h"

#include <algorithm>
#include <utility>

#include "common/devices/cpu/cpu_support.h"
#include "common/imaging/generators/card_search.h"
#include "common/imaging/generators/generator.h"

namespace {

// Moves part of an image to the left end of its first rows, and leaves the rest of them white.
void move_to_corner(const dots &image, const dots &part)
{
    // The move is done in place, so it runs from the top down: a row is written at or above the
    // one it is read from, and no unread row is overwritten.
    for (std::uint32_t y = 0; y < part.rows; ++y) {
        std::byte *row = image.data + y * image.row_bytes;
        std::byte *end = std::copy_n(part.data + y * part.row_bytes, part.width, row);
        std::fill(end, row + image.row_bytes, std::byte{0});
    }
}

// How many pixels a card lies from the left edge of the page, if there is room.
std::uint32_t indent_of(copy_id_mode_t mode)
{
    switch (mode) {
    case copy_id_mode_full:
        return 600;
    case copy_id_mode_half:
        return 300;
    case copy_id_mode_a5:
        return 50;
    default:
        return 0;
    }
}

}  // namespace

bool id_card_page::append(const PAGE_DATA &page, strip rows)
{
    if (rows.rows == 0)
        return true;
    if (rows_.is_empty() && !rows_.reserve(std::max(page.RASTER_Y, rows.rows) * rows.row_bytes))
        return false;
    return rows_.append(rows);
}

strip id_card_page::gen_process_deskew_strip(PAGE_DATA &page)
{
    const strip all = rows_.rows();
    const std::uint32_t width = all.row_bytes;
    const dots image{
        .data = all.data, .width = width, .rows = all.rows, .depth = 8, .row_bytes = width};
    found_card card;
    page.copied.card_was_found = false;
    if (find_card(image, card_rules_for_8_bits, page.copied.id_mode, card)) {
        owned_dots placed = make_dots(width, card.image.view.rows, 8);
        if (placed.buffer) {
            // Both minimums keep the card on the page. With a width of 5000, a card of 4600 leaves
            // 400, so an indent of 600 becomes 400; a card wider than the page gets 0 instead of a
            // wrapped difference.
            std::uint32_t room = width - std::min(width, card.image.view.width);
            std::uint32_t left = std::min(indent_of(page.copied.id_mode), room);
            std::fill_n(placed.view.data, placed.view.size(), std::byte{0});
            dots_lay_over(placed.view, card.image.view, static_cast<std::int32_t>(left), 0);
            page.copied.card_was_found = true;
            // The view still points into the buffer, which must outlive `placed` because the
            // returned strip refers to it.
            corrected_ = std::move(placed.buffer);
            GEN_TRACE("%s deskew ok, cur_page_index= 1 \n", __func__);
            GEN_TRACE(
                "%s output_image width=%d, height=%d,input_line_width=%d,s_uiPageNumMonoRows=%d\n",
                __func__, width, placed.view.rows, width, all.rows);
            return {.data = placed.view.data,
                    .row_bytes = width,
                    .rows = placed.view.rows,
                    .is_last = true};
        }
    }
    GEN_TRACE("%s deskew fail, cur_page_index=0 \n", __func__);
    constexpr std::uint32_t enlargement = 2;  // of cards on their way to the sheet
    // A sheet of 4800 by 6592 dots gives a part of at most 2400 by 1648 pixels.
    const dots part = find_inked_part(image, page.nup.sheet_width / enlargement,
                                      page.nup.sheet_height / 2 / enlargement);
    move_to_corner(image, part);
    return {.data = all.data, .row_bytes = width, .rows = part.rows, .is_last = true};
}
