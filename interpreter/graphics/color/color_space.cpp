/*
 * Answers questions about colour spaces from one table with a row for each value of csColorSpace
 * up to CS_ICC. Lookups go through info(), which turns any number into a row, so that its callers
 * need no range checks. Channels of 0 then pass through as the sign that a space has no fixed
 * pixel, for csPixelLayout() here and for csSetOutputSpace() in the state.
 */
#include "interpreter/graphics/color/color_space.h"

#include <iterator>

#include "interpreter/runtime/debug/dbg.h"

namespace {

// 0 can mark a missing equivalent because it is the value of CS_UNKNOWN, which is nobody's
// equivalent.
struct color_space {
    const char *name;
    std::uint8_t channels;
    bool additive;
    std::uint8_t device;  // its equivalent, or 0
};

constexpr color_space spaces[] = {
    {"Unknown", 0, false, 0},
    {"Dev_Gray", 1, true, Dev_Gray},
    {"Dev_RGB", 3, true, 0},
    {"Dev_CMY", 3, false, 0},
    {"Dev_RGBW", 4, true, 0},
    {"Dev_CMYK", 4, false, 0},
    {"Dev_HSB", 3, true, 0},
    {"Dev_MonoK", 1, false, 0},
    {"Dev_MonoC", 1, false, 0},
    {"Dev_MonoM", 1, false, 0},
    {"Dev_MonoY", 1, false, 0},
    {"Dev_MonoC5", 1, false, 0},
    {"Dev_MonoC6", 1, false, 0},
    {"Dev_MonoC7", 1, false, 0},
    {"Dev_MonoC8", 1, false, 0},
    {"Dev_N", 0, false, 0},
    {"PCL_RGB", 3, true, 0},
    {"PCL_ColRGB", 3, true, 0},
    {"PCL_Lab", 3, true, 0},
    {"PCL_LC", 3, true, 0},
    {"PCL_sRGB", 3, true, 0},
    {"CIE_L", 1, true, Dev_Gray},
    {"CIE_A", 1, true, Dev_Gray},
    {"CIE_ABC", 3, true, Dev_RGB},
    {"CIE_XYZ", 3, true, Dev_RGB},
    {"CIE_DEF", 3, false, Dev_RGB},
    {"CIE_DEFG", 4, false, Dev_CMYK},
    {"JPX_Jab", 3, true, Dev_RGB},
    {"JPX_SRGB", 3, true, Dev_RGB},
    {"JPX_SGRAY", 1, true, Dev_Gray},
    {"JPX_SYCC", 3, true, Dev_RGB},
    {"JPX_ESRGB", 3, true, Dev_RGB},
    {"JPX_ROMMRGB", 3, true, Dev_RGB},
    {"JPX_Lab", 3, true, Dev_RGB},
    {"ICCBasedA", 1, true, Dev_Gray},
    {"ICCBasedABC", 3, true, Dev_RGB},
    {"ICCBasedDEFG", 4, false, Dev_CMYK},
    {"ICCBasedN", 0, false, 0},
    {"ICCBasedTint", 0, false, 0},
    {"ICC_GRAY", 1, true, Dev_Gray},
    {"XPS_SCGRAY", 1, true, Dev_Gray},
    {"CS_SRGB", 3, true, Dev_RGB},
    {"CS_SCRGB", 3, true, Dev_RGB},
    {"ICC_RGB", 3, true, Dev_RGB},
    {"ICC_CMY", 0, false, 0},
    {"ICC_CMYK", 4, false, Dev_CMYK},
    {"CS_ICC", 0, false, 0},
};
// This catches a missing or surplus row, but not two that are swapped: the rows must follow the
// order of the enumeration.
static_assert(std::size(spaces) == CS_ICC + 1);

// With no channels and no equivalent, an invalid space has no layout and is its own equivalent.
constexpr color_space invalid = {"Invalid!!!", 0, false, 0};
constexpr color_space preset = {"RM_DefaultColorSpace", 0, false, 0};

const color_space &info(std::int32_t space)
{
    // 254 lies beyond the table, so without this test it would count as invalid.
    if (space == RM_DefaultColorSpace)
        return preset;
    return space >= 0 && space <= CS_ICC ? spaces[space] : invalid;
}

}  // namespace

const char *csSpaceName(std::int32_t space)
{
    return info(space).name;
}

int csSpaceChannels(std::int32_t space)
{
    return info(space).channels;
}

int csOutputChannels(std::int32_t space)
{
    // These spaces can describe a source, such as ICCBasedABC with three channels, but not an
    // output. The range depends on their order in the enumeration.
    if (space >= ICCBasedA && space <= ICCBasedTint)
        return 0;
    // Gray JPEG 2000 images come out with three channels.
    return space == JPX_SGRAY ? 3 : info(space).channels;
}

std::int32_t csDeviceEquivalent(std::int32_t space)
{
    // CIE_DEFG becomes Dev_CMYK, while PCL_sRGB has no equivalent in the table and stays.
    std::int32_t device = info(space).device;
    return device != 0 ? device : space;
}

std::int32_t csSpaceOfPCLCode(int code)
{
    // The code is the index, so the order matters. Code 1 gives Dev_CMY.
    static constexpr csColorSpace codes[] = {PCL_RGB, Dev_CMY, PCL_ColRGB, PCL_Lab, PCL_LC};
    return code >= 0 && code < int{std::size(codes)} ? codes[code] : PCL_RGB;
}

DLcolorFormat csPixelLayout(std::int32_t space, int BPC)
{
    DBGassert(BPC == 1 || BPC == 2 || BPC == 4 || BPC == 8 || BPC == 16 || BPC == 32);
    const color_space &known = info(space);
    if (known.channels == 0)
        return 0;
    DLcolorFormat flags = known.additive ? COLORFORMAT_ADDITIVE : 0;
    // A single channel has nothing to interleave, and channels of fewer than 8 bits aren't
    // interleaved either. Otherwise the size of the whole pixel is added: 24 bits for Dev_RGB with
    // 8 bits a channel.
    if (known.channels == 1 || BPC < 8)
        return colorFormat(known.channels, BPC, flags);
    return colorFormat(known.channels, BPC, flags | COLORFORMAT_INTERLEAVED, BPC * known.channels);
}
