#include "common/imaging/generators/card_search.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "common/base/memory/memory.h"
#include "common/imaging/generators/card_angle.h"
#include "common/imaging/generators/generator.h"
#include "common/pages/job/print_job_api.h"
#include "kits/board/cpu.h"

const card_rules card_rules_for_8_bits{
    .step = 16,
    .ink = 160,
    .least_ink_in_line = 20,
    .margin_rows = 480,
    .margin_columns = 160,
    .largest_region = 3'990'000,
    .least_ink = 60'000,
    .most_ink = 400'000,
    .portrait_excess = 0.2,
    .least_ink_in_crop_line = 50,
    .crop_margin_rows = 20,
    .crop_margin_columns = 40,
    .crop_step = 16,
    .photo_ink = 800,
    .photo_blocks = 900,
    .marks = {.upright = {.top = 530, .bottom = 650, .left = 330, .right = 980},
              .upside_down = {.top = 50, .bottom = 170, .left = 110, .right = 760}},
    .a5_marks = {.upright = {.top = 330, .bottom = 930, .left = 80, .right = 200},
                 .upside_down = {.top = 120, .bottom = 720, .left = 530, .right = 660}},
};

const card_rules card_rules_for_2_bits{
    .step = 1,
    .ink = 1,
    .least_ink_in_line = 20,
    .margin_rows = 120,
    .margin_columns = 160,
    .largest_region = 3'210'000,
    .least_ink = 30'000,
    .most_ink = 400'000,
    .portrait_excess = 0.3,
    .least_ink_in_crop_line = 10,
    .crop_margin_rows = 0,
    .crop_margin_columns = 0,
    .crop_step = 4,
    .photo_ink = 10,
    .photo_blocks = 300,
    .marks = {.upright = {.top = 500, .bottom = 580, .left = 300, .right = 900},
              .upside_down = {.top = 60, .bottom = 140, .left = 100, .right = 700}},
    .a5_marks = {.upright = {.top = 300, .bottom = 900, .left = 50, .right = 150},
                 .upside_down = {.top = 100, .bottom = 700, .left = 510, .right = 610}},
};

namespace {

std::uint8_t pixel(const dots &image, std::uint32_t x, std::uint32_t y)
{
    return std::to_integer<std::uint8_t>(image.data[y * image.row_bytes + x]);
}

// --- the region

struct span_of_ink {
    std::uint32_t first = ~0u, last = 0;

    bool is_empty() const { return first > last; }
    void add(std::uint32_t at)
    {
        first = std::min(first, at);
        last = std::max(last, at);
    }
    void widen(std::uint32_t margin, std::uint32_t end)
    {
        first -= std::min(first, margin);
        last = std::min(last + margin, end - 1);
    }
    // Takes a new size, or the whole range below `end`, and keeps the middle as far as it can.
    void center(std::uint32_t new_size, std::uint32_t end)
    {
        new_size = std::min(new_size, end);
        std::uint32_t middle = first + size() / 2;
        first = std::min(middle - std::min(middle, new_size / 2), end - new_size);
        last = first + new_size - 1;
    }
    std::uint32_t size() const { return last - first + 1; }
};

struct ink_bounds {
    span_of_ink rows, columns;

    bool is_empty() const { return rows.is_empty() || columns.is_empty(); }
    std::uint32_t size() const { return rows.size() * columns.size(); }
};

// The rows and columns that have so many pixels of at least that value. Each `step`th is looked at.
ink_bounds find_ink(const dots &image, std::uint8_t ink, std::uint32_t least,
                    std::uint32_t step = 1)
{
    ink_bounds found;
    for (std::uint32_t y = 0; y < image.rows; y += step) {
        std::uint32_t count = 0;
        for (std::uint32_t x = 0; x < image.width && count < least; ++x) {
            if (pixel(image, x, y) >= ink)
                ++count;
        }
        if (count >= least)
            found.rows.add(y);
        cpu_relax();
    }
    for (std::uint32_t x = 0; x < image.width; x += step) {
        std::uint32_t count = 0;
        for (std::uint32_t y = 0; y < image.rows && count < least; ++y) {
            if (pixel(image, x, y) >= ink)
                ++count;
        }
        if (count >= least)
            found.columns.add(x);
        cpu_relax();
    }
    return found;
}

std::uint32_t count_ink(const dots &image, std::uint8_t ink)
{
    std::uint32_t count = 0;
    for (std::uint32_t y = 0; y < image.rows; ++y) {
        for (std::uint32_t x = 0; x < image.width; ++x) {
            if (pixel(image, x, y) >= ink)
                ++count;
        }
    }
    return count;
}

// Part of an image, in the image's own memory.
dots part_of(const dots &image, const ink_bounds &bounds)
{
    dots part = image;
    part.data += bounds.rows.first * image.row_bytes + bounds.columns.first;
    part.width = bounds.columns.size();
    part.rows = bounds.rows.size();
    return part;
}

bool find_region(const dots &page, const card_rules &rules, dots &region)
{
    ink_bounds bounds = find_ink(page, rules.ink, rules.least_ink_in_line, rules.step);
    if (bounds.is_empty())
        return false;
    bounds.rows.widen(rules.margin_rows, page.rows);
    bounds.columns.widen(rules.margin_columns, page.width);
    region = part_of(page, bounds);
    std::uint32_t ink = count_ink(region, rules.ink);
    GEN_TRACE("---region_width=%d,region_height=%d region_dect = %d\n", region.width, region.rows,
              bounds.size());
    GEN_TRACE("pixels_num=%d\n", ink);
    return bounds.size() <= rules.largest_region && ink >= rules.least_ink && ink <= rules.most_ink;
}

// --- turning

// Turns the image counterclockwise about its middle, on a canvas that holds all of it. At most 90
// degrees.
owned_dots turn_by(const dots &image, std::uint32_t degrees)
{
    constexpr int fraction_bits = 16;
    const double angle = degrees * std::numbers::pi / 180;
    const double cosine = std::cos(angle), sine = std::sin(angle);
    auto length = [](double along, double across) {
        return static_cast<std::uint32_t>(std::ceil(along + across));
    };
    owned_dots turned = make_dots(length(image.width * cosine, image.rows * sine),
                                  length(image.width * sine, image.rows * cosine), 8);
    if (!turned.buffer)
        return turned;
    const auto cos_bits = std::lround(cosine * (1 << fraction_bits));
    const auto sin_bits = std::lround(sine * (1 << fraction_bits));
    const std::int64_t middle_x = turned.view.width / 2, middle_y = turned.view.rows / 2;
    for (std::uint32_t y = 0; y < turned.view.rows; ++y) {
        std::byte *to = turned.view.data + y * turned.view.row_bytes;
        std::int64_t row = y - middle_y;
        for (std::uint32_t x = 0; x < turned.view.width; ++x) {
            std::int64_t column = x - middle_x;
            auto from_y = ((row * cos_bits + column * sin_bits) >> fraction_bits) + image.rows / 2;
            auto from_x = ((column * cos_bits - row * sin_bits) >> fraction_bits) + image.width / 2;
            bool is_inside =
                from_x >= 0 && from_x < image.width && from_y >= 0 && from_y < image.rows;
            to[x] = is_inside ? image.data[from_y * image.row_bytes + from_x] : std::byte{0};
        }
        cpu_relax();
    }
    return turned;
}

// Replaces the image by itself, turned clockwise by so many quarters.
bool turn_quarters(owned_dots &image, unsigned quarters)
{
    const dots &view = image.view;
    bool is_on_side = quarters % 2 != 0;
    owned_dots turned = make_dots(is_on_side ? view.rows : view.width,
                                  is_on_side ? view.width : view.rows, view.depth);
    if (!turned.buffer)
        return false;
    dots_turn(view, quarters, turned.view);
    image = std::move(turned);
    return true;
}

// --- the straight card

// Whether the card stands where it should lie, or the other way round.
bool needs_quarter_turn(const dots &image, const card_rules &rules, copy_id_mode_t mode)
{
    constexpr std::uint32_t least_ink = 10;
    ink_bounds bounds = find_ink(image, rules.ink, least_ink);
    if (bounds.is_empty())
        return false;
    double rows = bounds.rows.size(), columns = bounds.columns.size();
    bool is_portrait = rows > columns + rules.portrait_excess * rows;
    return is_portrait != (mode == copy_id_mode_a5);
}

bool crop(owned_dots &image, const card_rules &rules)
{
    constexpr std::uint8_t least_dark = 129;  // fainter pixels count than in the search
    ink_bounds bounds =
        find_ink(image.view, std::min(rules.ink, least_dark), rules.least_ink_in_crop_line);
    if (bounds.is_empty())
        return false;
    bounds.rows.widen(rules.crop_margin_rows, image.view.rows);
    bounds.columns.widen(rules.crop_margin_columns, image.view.width);
    auto whole_steps = [&](std::uint32_t size) {
        return (size + rules.crop_step - 1) / rules.crop_step * rules.crop_step;
    };
    owned_dots cropped =
        make_dots(whole_steps(bounds.columns.size()), whole_steps(bounds.rows.size()), 8);
    if (!cropped.buffer)
        return false;
    std::fill_n(cropped.view.data, cropped.view.size(), std::byte{0});
    dots_lay_over(cropped.view, part_of(image.view, bounds), 0, 0);
    image = std::move(cropped);
    GEN_TRACE("crop_height=%d,crop_width=%d\n", image.view.rows, image.view.width);
    return true;
}

// --- which way up

// Whether the pixel and all around it are dark: thin lines don't count.
bool is_solid(const dots &image, std::uint32_t x, std::uint32_t y)
{
    constexpr std::uint8_t dark = 128;
    for (std::uint32_t row = y - 1; row <= y + 1; ++row) {
        for (std::uint32_t column = x - 1; column <= x + 1; ++column) {
            if (pixel(image, column, row) < dark)
                return false;
        }
    }
    return true;
}

std::uint32_t count_solid(const dots &image, pixel_window window)
{
    std::uint32_t count = 0;
    std::uint32_t bottom = std::min(window.bottom, image.rows - 2);
    std::uint32_t right = std::min(window.right, image.width - 2);
    for (std::uint32_t y = std::max(window.top, 1u); y <= bottom; ++y) {
        for (std::uint32_t x = std::max(window.left, 1u); x <= right; ++x) {
            if (is_solid(image, x, y))
                ++count;
        }
        cpu_relax();
    }
    return count;
}

// A photograph is a large area without white. The card is seen in cells of 3 by 3 pixels. Each
// square of dark cells counts whose middle is at least `border` cells from the card's edges. It has
// `before` cells to the left of its middle and above it, and `after` to the right and below.
bool has_photo(const dots &image, const card_rules &rules)
{
    constexpr std::uint32_t cell = 3, border = 20;
    constexpr std::uint32_t before = 6, after = 5, side = before + 1 + after;
    const std::uint32_t width = image.width / cell, rows = image.rows / cell;
    if (width <= 2 * border || rows <= 2 * border)
        return false;
    auto is_dark = [&](std::uint32_t x, std::uint32_t y) {
        std::uint32_t sum = 0;
        for (std::uint32_t i = 0; i < cell * cell; ++i)
            sum += pixel(image, x * cell + i % cell, y * cell + i / cell);
        return sum >= rules.photo_ink;
    };
    // How many rows of dark cells end here, by column.
    mem_owner<std::uint16_t> heights{new (print_mlimiter()) std::uint16_t[width]{}};
    if (!heights)
        return false;
    std::uint32_t blocks = 0;
    for (std::uint32_t y = border - before; y < rows - border + after; ++y) {
        std::uint32_t run = 0;
        for (std::uint32_t x = border - before; x < width - border + after; ++x) {
            std::uint16_t &height = heights.get()[x];
            height = is_dark(x, y) ? height + 1 : 0;
            run = height >= side ? run + 1 : 0;
            if (run >= side)
                ++blocks;
        }
        cpu_relax();
    }
    bool is_front = blocks >= rules.photo_blocks;
    GEN_TRACE("positive dect dot_num=%d\n", blocks);
    GEN_TRACE(is_front ? "ok ok ok this is positive face!!\n"
                       : "ng ng ng this is unpositive face!!\n");
    return is_front;
}

// A front is known by its number, a back by more ink in the upper half.
bool is_upside_down(const found_card &card, const card_rules &rules, copy_id_mode_t mode)
{
    const dots &image = card.image.view;
    if (card.shows_front) {
        const card_marks &marks = mode == copy_id_mode_a5 ? rules.a5_marks : rules.marks;
        return count_solid(image, marks.upright) < count_solid(image, marks.upside_down);
    }
    const std::uint32_t middle = image.rows / 2;
    const pixel_window upper{.top = 0, .bottom = middle, .left = 0, .right = image.width};
    const pixel_window lower{
        .top = middle + 1, .bottom = image.rows, .left = 0, .right = image.width};
    return count_solid(image, upper) < count_solid(image, lower);
}

}  // namespace

bool find_card(const dots &page, const card_rules &rules, copy_id_mode_t mode, found_card &card)
{
    dots region;
    if (!find_region(page, rules, region))
        return false;
    GEN_TRACE("may be ID Card!!\n");
    std::uint32_t angle = 0;
    if (!find_card_angle(region, angle))
        return false;
    GEN_TRACE("first_angle=%d\n", angle);
    card.image = turn_by(region, angle);
    if (!card.image.buffer)
        return false;
    if (needs_quarter_turn(card.image.view, rules, mode) && !turn_quarters(card.image, 1))
        return false;
    if (!crop(card.image, rules))
        return false;
    card.shows_front = has_photo(card.image.view, rules);
    if (is_upside_down(card, rules, mode) && !turn_quarters(card.image, 2))
        return false;
    return true;
}

dots find_inked_part(const dots &page, std::uint32_t most_width, std::uint32_t most_rows)
{
    constexpr std::uint8_t faint_ink = 64;
    constexpr std::uint32_t least_ink = 20;
    ink_bounds bounds = find_ink(page, faint_ink, least_ink);
    if (bounds.is_empty())
        bounds = {{0, 0}, {0, 0}};
    bounds.rows.center(most_rows, page.rows);
    bounds.columns.center(most_width, page.width);
    return part_of(page, bounds);
}
