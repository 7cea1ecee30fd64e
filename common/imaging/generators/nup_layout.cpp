#include "common/imaging/generators/nup_layout.h"

#include <algorithm>
#include <iterator>

#include "common/base/debug/assert.h"

namespace {

struct sheet_size {
    std::int32_t width, height;
};

sheet_size size_of(const PAGE_DATA &page)
{
    return {static_cast<std::int32_t>(page.nup.sheet_width),
            static_cast<std::int32_t>(page.nup.sheet_height)};
}

// The images are turned on their sides, one above the other. Who then turns the sheet reads them
// from left to right, or from right to left when they are filled down first.
nup_pos_t place_2up(const PAGE_DATA &page, std::int32_t cell)
{
    constexpr std::int32_t left = 40, top = 118, below_middle = 189;
    constexpr std::int32_t letter_height = 6592;  // has no room to spare
    std::int32_t height = size_of(page).height;
    std::int32_t y = cell == 0 ? top : height / 2 + (height == letter_height ? 0 : below_middle);
    return {left, y, std::uint8_t(page.nup.upside_down != page.nup.down_first ? 3 : 1)};
}

nup_pos_t place_4up(const PAGE_DATA &page, std::int32_t cell)
{
    constexpr std::int32_t left = 107, right_of_middle = 71, top = 20;
    auto [width, height] = size_of(page);
    std::int32_t column = cell % 2, row = cell / 2;
    if (page.nup.down_first)
        std::swap(column, row);
    return {column == 0 ? left : width / 2 + right_of_middle, row == 0 ? top : height / 2};
}

nup_pos_t place_9up(const PAGE_DATA &page, std::int32_t cell)
{
    constexpr std::int32_t left = 30;
    constexpr std::int32_t unprinted = 129;  // at the sheet's end: the last images move up by it
    auto [width, height] = size_of(page);
    std::int32_t column = cell % 3, row = cell / 3;
    return {column * width / 3 + left, row * height / 3 - row * unprinted / 2};
}

nup_pos_t place_16up(const PAGE_DATA &page, std::int32_t cell)
{
    constexpr std::int32_t left = 20, shift = 45;  // of each row, upwards
    auto [width, height] = size_of(page);
    std::int32_t column = cell % 4, row = cell / 4;
    return {column * width / 4 + left, row * height / 4 - row * shift};
}

struct nup_layout {
    std::uint32_t images;
    nup_pos_t (*place)(const PAGE_DATA &page, std::int32_t cell);  // `cell` counts from 0
};
constexpr nup_layout layouts[] = {{2, place_2up}, {4, place_4up}, {9, place_9up}, {16, place_16up}};

// --- ID cards

struct card_row {
    std::int32_t id_mode;
    nup_pos_t sides[2];
};

constexpr std::int32_t any_mode = -1, half_of_sheet = -1;

constexpr card_row found_cards[] = {
    {copy_id_mode_half, {{700, 100}, {700, 1600}}},
    {copy_id_mode_side_by_side, {{150, 1000}, {2500, 1000}}},
    {copy_id_mode_a5, {{50, 100}, {50, 2500}}},
    {any_mode, {{100, 800}, {100, 4200}}},
};

// Where cards are copied as they lie on the glass, and none is looked for.
constexpr card_row scanned_areas[] = {
    {copy_id_mode_half, {{1500, 0}, {1500, 1700}}},
    {copy_id_mode_side_by_side, {{0, 450}, {2500, 450}}},
    {copy_id_mode_a5, {{0, 0, 1}, {0, 2500, 1}}},
    {any_mode, {{0, 0}, {0, half_of_sheet}}},
};

// Where no card was found, the whole scanned area takes its half of the sheet.
constexpr card_row halves[] = {{any_mode, {{0, 0}, {0, half_of_sheet}}}};

template <std::size_t count>
nup_pos_t find_side(const card_row (&rows)[count], const PAGE_DATA &page, std::uint32_t side)
{
    auto row = std::ranges::find_if(rows, [&](const card_row &candidate) {
        return candidate.id_mode == page.copied.id_mode || candidate.id_mode == any_mode;
    });
    nup_pos_t found = row->sides[side - 1];
    if (found.y == half_of_sheet)
        found.y = size_of(page).height / 2;
    return found;
}

}  // namespace

nup_pos_t calc_nup_image_position(const PAGE_DATA &page, std::uint32_t cell)
{
    DBG_ASSERT_VALUE(cell >= 1 && cell <= page.nup.images, cell);
    auto layout = std::ranges::find(layouts, page.nup.images, &nup_layout::images);
    if (layout == std::end(layouts))
        return {};
    nup_pos_t position = layout->place(page, static_cast<std::int32_t>(cell) - 1);
    if (page.nup.upside_down && page.nup.images != 2)
        position.quarters = 2;
    return position;
}

nup_pos_t calc_id_card_position(const PAGE_DATA &page, std::uint32_t side, bool all_found)
{
    if (side > 2)
        return {};
    if (!page.copied.deskew) {
        nup_pos_t position = find_side(scanned_areas, page, side);
        constexpr std::int32_t letter_second_side = 1590;
        if (side == 2 && page.copied.id_mode == copy_id_mode_half &&
            page.media_size == media_letter)
            position.y = letter_second_side;
        return position;
    }
    // For a second side that was found when the first wasn't, except in copy_id_mode_a5.
    constexpr nup_pos_t found_after_none{100, 4200};
    const bool is_found_after_none = !all_found && side == 2 && page.copied.card_was_found;
    if (all_found || (is_found_after_none && page.copied.id_mode == copy_id_mode_a5))
        return find_side(found_cards, page, side);
    return is_found_after_none ? found_after_none : find_side(halves, page, side);
}

nup_pos_t calc_id_up_position(const PAGE_DATA &page, std::uint32_t side, bool all_found)
{
    constexpr std::int32_t top = 100, left_of_middle = 960;
    constexpr std::int32_t second_top = 1500;                        // in copy_id_mode_half
    constexpr std::int32_t first_left = 240, right_of_middle = 160;  // side by side
    auto [width, height] = size_of(page);
    const std::int32_t half = side == 2 ? height / 2 : 0;
    if (!page.copied.card_was_found)
        return {0, half};
    const std::int32_t column = width / 2 - left_of_middle;
    if (!all_found)
        return {column, half + top};
    switch (page.copied.id_mode) {
    case copy_id_mode_half:
        return {column, side == 2 ? second_top : top};
    case copy_id_mode_side_by_side:
        return {side == 2 ? width / 2 + right_of_middle : first_left, top};
    case copy_id_mode_a5:
        return {width / 2, half + top};
    default:
        return {column, half + top};
    }
}
