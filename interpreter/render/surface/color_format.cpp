#include "interpreter/render/surface/color_format.h"

#include <algorithm>
#include <iterator>

namespace {

struct format_name {
    DLcolorFormat format;
    const char *name;
};

constexpr DLcolorFormat additive = COLORFORMAT_ADDITIVE;
constexpr DLcolorFormat interleaved = COLORFORMAT_INTERLEAVED;

constexpr format_name names[] = {
    {colorFormat(1, 1), "colorFormatK1"},
    {colorFormat(1, 2), "colorFormatK2"},
    {colorFormat(1, 4), "colorFormatK4"},
    {colorFormat(1, 8), "colorFormatK8"},
    {colorFormat(1, 16), "colorFormatK16"},
    {colorFormat(1, 32), "colorFormatKf"},
    {colorFormat(1, 1, additive), "colorFormatW1"},
    {colorFormat(1, 2, additive), "colorFormatW2"},
    {colorFormat(1, 4, additive), "colorFormatW4"},
    {colorFormat(1, 8, additive), "colorFormatW8"},
    {colorFormat(1, 16, additive), "colorFormatW16"},
    {colorFormat(1, 32, additive), "colorFormatWf"},
    {colorFormat(3, 1), "colorFormatCMY1"},
    {colorFormat(3, 2), "colorFormatCMY2"},
    {colorFormat(3, 4), "colorFormatCMY4"},
    {colorFormat(3, 8), "colorFormatCMY8"},
    {colorFormat(3, 16), "colorFormatCMY16"},
    {colorFormat(3, 32), "colorFormatCMYf"},
    {colorFormat(3, 1, additive), "colorFormatRGB1"},
    {colorFormat(3, 2, additive), "colorFormatRGB2"},
    {colorFormat(3, 4, additive), "colorFormatRGB4"},
    {colorFormat(3, 8, additive), "colorFormatRGB8"},
    {colorFormat(3, 16, additive), "colorFormatRGB16"},
    {colorFormat(3, 32, additive), "colorFormatRGBf"},
    {colorFormat(4, 1), "colorFormatCMYK1"},
    {colorFormat(4, 2), "colorFormatCMYK2"},
    {colorFormat(4, 4), "colorFormatCMYK4"},
    {colorFormat(4, 8), "colorFormatCMYK8"},
    {colorFormat(4, 16), "colorFormatCMYK16"},
    {colorFormat(4, 32), "colorFormatCMYKf"},
    {colorFormat(4, 1, additive), "colorFormatRGBW1"},
    {colorFormat(4, 2, additive), "colorFormatRGBW2"},
    {colorFormat(4, 4, additive), "colorFormatRGBW4"},
    {colorFormat(4, 8, additive), "colorFormatRGBW8"},
    {colorFormat(4, 16, additive), "colorFormatRGBW16"},
    {colorFormat(4, 32, additive), "colorFormatRGBWf"},
    {colorFormat(3, 8, interleaved, 24), "colorFormatCMY8iP"},
    {colorFormat(3, 8, interleaved, 32), "colorFormatCMY8i"},
    {colorFormat(3, 16, interleaved, 48), "colorFormatCMY16i"},
    {colorFormat(3, 32, interleaved, 96), "colorFormatCMYfi"},
    {colorFormat(3, 8, additive | interleaved, 24), "colorFormatRGB8iP or colorFormatN3CLR8i"},
    {colorFormat(3, 8, additive | interleaved, 32), "colorFormatRGB8i"},
    {colorFormat(3, 16, additive | interleaved, 48), "colorFormatBL316i"},
    {colorFormat(3, 32, additive | interleaved, 96), "colorFormatRGBfi"},
    {colorFormat(4, 8, interleaved, 32), "colorFormatCMYK8i"},
    {colorFormat(4, 16, interleaved, 64), "colorFormatCMYK16i"},
    {colorFormat(4, 32, interleaved, 128), "colorFormatCMYKfi"},
    {colorFormat(4, 8, additive | interleaved, 32), "colorFormatRGBW8i or colorFormatN4CLR8i"},
    {colorFormat(4, 16, additive | interleaved, 64), "colorFormatRGBW16i"},
    {colorFormat(4, 32, additive | interleaved, 128), "colorFormatRGBWfi"},
    {colorFormat(5, 8, additive | interleaved, 40), "colorFormatN5CLR8i"},
    {colorFormat(6, 8, additive | interleaved, 48), "colorFormatN6CLR8i"},
    {colorFormat(7, 8, additive | interleaved, 56), "colorFormatN7CLR8i"},
    {colorFormat(8, 8, additive | interleaved, 64), "colorFormatN8CLR8i"},
    {colorFormatIllegal, "colorFormatIllegal"},
};

// Logs show the codes as numbers, which must stay the same.
static_assert(colorFormat(8, 8, additive | interleaved, 64) == 487367);
static_assert(colorFormat(4, 32, additive | interleaved, 128) == 229343);

}  // namespace

const char *DLcolorFormatName(DLcolorFormat format)
{
    const format_name *found =
        std::find_if(std::begin(names), std::end(names),
                     [format](const format_name &each) { return each.format == format; });
    return found == std::end(names) ? "Unknown" : found->name;
}
