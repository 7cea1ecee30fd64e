#include "common/pages/media/media.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr std::uint32_t match_tolerance = 200;
constexpr std::uint16_t no_media_type = 0xFFFF;

// Network clients see the types in this order.
constexpr media_type_t types[] = {
    media_type_default,   media_type_plain,  media_type_transparency, media_type_light,
    media_type_heavy,     media_type_labels, media_type_envelope,     media_type_extra_heavy,
    media_type_cardstock, media_type_thick,  media_type_any,
};

std::uint32_t distance(media_dims a, media_dims b)
{
    auto apart = [](std::uint32_t x, std::uint32_t y) { return x > y ? x - y : y - x; };
    return std::max(apart(a.width, b.width), apart(a.height, b.height));
}

}  // namespace

int media_size_table_count()
{
    return std::size(media_sizes);
}

int media_size_table_code_at(int index)
{
    return index >= 0 && index < std::ssize(media_sizes) ? static_cast<int>(media_sizes[index].code)
                                                         : -1;
}

int media_size_table_get_dims(std::uint32_t code, std::uint32_t *width, std::uint32_t *height)
{
    const media_size_row *row = media_size_find(code);
    if (!row)
        return -1;
    *width = row->dims.width;
    *height = row->dims.height;
    return 0;
}

bool media_size_is_known(std::uint32_t code)
{
    return media_size_find(code) != nullptr;
}

const char *media_size_name(std::uint32_t code)
{
    const media_size_row *row = media_size_find(code);
    return row ? row->name : "custom";
}

media_size_t media_size_match(media_dims dims)
{
    auto nearest = std::ranges::min_element(
        media_sizes, {}, [=](const media_size_row &row) { return distance(row.dims, dims); });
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
    return code == media_type_thin || std::ranges::find(types, code) != std::end(types);
}
