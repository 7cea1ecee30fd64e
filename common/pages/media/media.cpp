#include "common/pages/media/media.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr std::uint32_t match_tolerance = 200;
constexpr std::uint16_t no_media_type = 0xFFFF;

struct size_row {
    media_size_t code;
    const char *name;
    media_dims dims;
};

// Network clients see the sizes and the types in this order.
constexpr size_row sizes[] = {
    {media_letter, "letter", {21590, 27940}},
    {media_legal, "legal", {21590, 35560}},
    {media_executive, "executive", {18415, 26670}},
    {media_folio, "folio", {21590, 33020}},
    {media_a4, "a4", {21000, 29700}},
    {media_a5, "a5", {14800, 21000}},
    {media_jis_b5, "jis-b5", {18200, 25700}},
    {media_envelope_10, "com10", {10477, 24130}},
    {media_envelope_monarch, "monarch", {9842, 19050}},
    {media_envelope_c5, "c5", {16200, 22900}},
    {media_envelope_dl, "dl", {11000, 22000}},
    {media_iso_b5, "iso-b5", {17600, 25000}},
    {media_a6, "a6", {10500, 14800}},
    {media_japanese_postcard, "hagaki", {10000, 14800}},
    {media_envelope_c6, "c6", {11400, 16200}},
    {media_16k, "16k", {19500, 27000}},
};

constexpr media_type_t types[] = {
    media_type_default,   media_type_plain,  media_type_transparency, media_type_light,
    media_type_heavy,     media_type_labels, media_type_envelope,     media_type_extra_heavy,
    media_type_cardstock, media_type_thick,  media_type_any,
};

const size_row *find_size(std::uint32_t code)
{
    auto row = std::ranges::find(sizes, code, &size_row::code);
    return row == std::end(sizes) ? nullptr : row;
}

std::uint32_t distance(media_dims a, media_dims b)
{
    auto apart = [](std::uint32_t x, std::uint32_t y) { return x > y ? x - y : y - x; };
    return std::max(apart(a.width, b.width), apart(a.height, b.height));
}

}  // namespace

int media_size_table_count()
{
    return std::size(sizes);
}

int media_size_table_code_at(int index)
{
    return index >= 0 && index < std::ssize(sizes) ? static_cast<int>(sizes[index].code) : -1;
}

int media_size_table_get_dims(std::uint32_t code, std::uint32_t *width, std::uint32_t *height)
{
    const size_row *row = find_size(code);
    if (!row)
        return -1;
    *width = row->dims.width;
    *height = row->dims.height;
    return 0;
}

bool media_size_is_known(std::uint32_t code)
{
    return find_size(code) != nullptr;
}

const char *media_size_name(std::uint32_t code)
{
    const size_row *row = find_size(code);
    return row ? row->name : "custom";
}

media_size_t media_size_match(media_dims dims)
{
    auto nearest = std::ranges::min_element(
        sizes, {}, [=](const size_row &row) { return distance(row.dims, dims); });
    return distance(nearest->dims, dims) <= match_tolerance ? nearest->code : media_custom;
}

bool media_custom_fits(media_dims dims)
{
    media_dims nearest{std::clamp(dims.width, media_custom_min.width, media_custom_max.width),
                       std::clamp(dims.height, media_custom_min.height, media_custom_max.height)};
    return distance(nearest, dims) <= match_tolerance;
}

int media_type_table_count()
{
    return std::size(types);
}

std::uint16_t media_type_table_at(int index)
{
    return index >= 0 && index < std::ssize(types) ? std::uint16_t{types[index]} : no_media_type;
}

bool media_type_is_known(std::uint32_t code)
{
    return std::ranges::find(types, code) != std::end(types);
}
