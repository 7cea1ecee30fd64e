#include "interpreter/render/surface/color_format.h"

#include <algorithm>
#include <iterator>

namespace {

struct format_name {
    DLcolorFormat format;
    const char *name;
};

constexpr DLcolorFormat light = COLORFORMAT_ADDITIVE;
constexpr DLcolorFormat mixed = COLORFORMAT_INTERLEAVED;

constexpr format_name names[] = {
    {colorFormat(1, 1), "colorFormatK1"},
    {colorFormat(1, 2), "colorFormatK2"},
    {colorFormat(1, 4), "colorFormatK4"},
    {colorFormat(1, 8), "colorFormatK8"},
    {colorFormat(1, 16), "colorFormatK16"},
    {colorFormat(1, 32), "colorFormatKf"},
    {colorFormat(1, 1, light), "colorFormatW1"},
    {colorFormat(1, 2, light), "colorFormatW2"},
    {colorFormat(1, 4, light), "colorFormatW4"},
    {colorFormat(1, 8, light), "colorFormatW8"},
    {colorFormat(1, 16, light), "colorFormatW16"},
    {colorFormat(1, 32, light), "colorFormatWf"},
    {colorFormat(3, 1), "colorFormatCMY1"},
    {colorFormat(3, 2), "colorFormatCMY2"},
    {colorFormat(3, 4), "colorFormatCMY4"},
    {colorFormat(3, 8), "colorFormatCMY8"},
    {colorFormat(3, 16), "colorFormatCMY16"},
    {colorFormat(3, 32), "colorFormatCMYf"},
    {colorFormat(3, 1, light), "colorFormatRGB1"},
    {colorFormat(3, 2, light), "colorFormatRGB2"},
    {colorFormat(3, 4, light), "colorFormatRGB4"},
    {colorFormat(3, 8, light), "colorFormatRGB8"},
    {colorFormat(3, 16, light), "colorFormatRGB16"},
    {colorFormat(3, 32, light), "colorFormatRGBf"},
    {colorFormat(4, 1), "colorFormatCMYK1"},
    {colorFormat(4, 2), "colorFormatCMYK2"},
    {colorFormat(4, 4), "colorFormatCMYK4"},
    {colorFormat(4, 8), "colorFormatCMYK8"},
    {colorFormat(4, 16), "colorFormatCMYK16"},
    {colorFormat(4, 32), "colorFormatCMYKf"},
    {colorFormat(4, 1, light), "colorFormatRGBW1"},
    {colorFormat(4, 2, light), "colorFormatRGBW2"},
    {colorFormat(4, 4, light), "colorFormatRGBW4"},
    {colorFormat(4, 8, light), "colorFormatRGBW8"},
    {colorFormat(4, 16, light), "colorFormatRGBW16"},
    {colorFormat(4, 32, light), "colorFormatRGBWf"},
    {colorFormat(3, 8, mixed, 24), "colorFormatCMY8iP"},
    {colorFormat(3, 8, mixed, 32), "colorFormatCMY8i"},
    {colorFormat(3, 16, mixed, 48), "colorFormatCMY16i"},
    {colorFormat(3, 32, mixed, 96), "colorFormatCMYfi"},
    {colorFormat(3, 8, light | mixed, 24), "colorFormatRGB8iP or colorFormatN3CLR8i"},
    {colorFormat(3, 8, light | mixed, 32), "colorFormatRGB8i"},
    {colorFormat(3, 16, light | mixed, 48), "colorFormatBL316i"},
    {colorFormat(3, 32, light | mixed, 96), "colorFormatRGBfi"},
    {colorFormat(4, 8, mixed, 32), "colorFormatCMYK8i"},
    {colorFormat(4, 16, mixed, 64), "colorFormatCMYK16i"},
    {colorFormat(4, 32, mixed, 128), "colorFormatCMYKfi"},
    {colorFormat(4, 8, light | mixed, 32), "colorFormatRGBW8i or colorFormatN4CLR8i"},
    {colorFormat(4, 16, light | mixed, 64), "colorFormatRGBW16i"},
    {colorFormat(4, 32, light | mixed, 128), "colorFormatRGBWfi"},
    {colorFormat(5, 8, light | mixed, 40), "colorFormatN5CLR8i"},
    {colorFormat(6, 8, light | mixed, 48), "colorFormatN6CLR8i"},
    {colorFormat(7, 8, light | mixed, 56), "colorFormatN7CLR8i"},
    {colorFormat(8, 8, light | mixed, 64), "colorFormatN8CLR8i"},
    {colorFormatIllegal, "colorFormatIllegal"},
};
static_assert(colorFormat(8, 8, light | mixed, 64) == 487367);
static_assert(colorFormat(4, 32, light | mixed, 128) == 229343);

}  // namespace

const char *DLcolorFormatName(DLcolorFormat format)
{
    const format_name *found =
        std::find_if(std::begin(names), std::end(names),
                     [format](const format_name &each) { return each.format == format; });
    return found == std::end(names) ? "Unknown" : found->name;
}
