// color_format.h: what the pixels of a page, a band or a picture look like, in one word.
#pragma once

#include <cstdint>

//  0-5   bits of a component, less 1
//  6-12  bits of a pixel in its plane, less 1
//  13    additive: white is the highest value
//  14    interleaved: all components lie in one plane
//  16-19 number of components, less 1
using DLcolorFormat = std::uint32_t;

constexpr DLcolorFormat COLORFORMAT_ADDITIVE = 1 << 13;
constexpr DLcolorFormat COLORFORMAT_INTERLEAVED = 1 << 14;

// `bits` are those of a component, `bitsPerPixel` those of a pixel in its plane: 0 when they are
// the same.
constexpr DLcolorFormat colorFormat(int components, int bits, DLcolorFormat flags = 0,
                                    int bitsPerPixel = 0)
{
    return (components - 1) << 16 | ((bitsPerPixel ? bitsPerPixel : bits) - 1) << 6 | (bits - 1) |
           flags;
}

constexpr int COLORFORMAT_BPC(DLcolorFormat format)
{
    return (format & 63) + 1;
}
constexpr int COLORFORMAT_BPP(DLcolorFormat format)
{
    return (format >> 6 & 127) + 1;
}
constexpr int COLORFORMAT_COMPONENTS(DLcolorFormat format)
{
    return (format >> 16 & 15) + 1;
}
constexpr bool IS_COLORFORMAT_INTERLEAVED(DLcolorFormat format)
{
    return (format & COLORFORMAT_INTERLEAVED) != 0;
}
constexpr int COLORFORMAT_PLANES(DLcolorFormat format)
{
    return IS_COLORFORMAT_INTERLEAVED(format) ? 1 : COLORFORMAT_COMPONENTS(format);
}

// The colour space of a format: its number of components, plus 8 when they are inks.
enum DLcolorSpace {
    COLORSPACE_W = 1,
    COLORSPACE_RGB = 3,
    COLORSPACE_RGBW = 4,
    COLORSPACE_K = 9,
    COLORSPACE_CMY = 11,
    COLORSPACE_CMYK = 12
};

// The layout of a format: its colour space, plus this when it is interleaved.
constexpr int COLORLAYOUT_INTERLEAVED = 16;

constexpr bool IS_COLORFORMAT_ADDITIVE(DLcolorFormat format)
{
    return (format & COLORFORMAT_ADDITIVE) != 0;
}
constexpr int COLORFORMAT_COLORSPACE(DLcolorFormat format)
{
    return (IS_COLORFORMAT_ADDITIVE(format) ? 0 : 8) | COLORFORMAT_COMPONENTS(format);
}
constexpr int COLORFORMAT_LAYOUT(DLcolorFormat format)
{
    return COLORFORMAT_COLORSPACE(format) |
           (IS_COLORFORMAT_INTERLEAVED(format) ? COLORLAYOUT_INTERLEAVED : 0);
}

// Halftoned output has fewer than 8 bits a component.
constexpr bool COLORFORMAT_SCREENED(DLcolorFormat format)
{
    return COLORFORMAT_BPC(format) < 8;
}

constexpr DLcolorFormat colorFormatK1 = colorFormat(1, 1);
constexpr DLcolorFormat colorFormatK2 = colorFormat(1, 2);
constexpr DLcolorFormat colorFormatK8 = colorFormat(1, 8);
constexpr DLcolorFormat colorFormatW1 = colorFormat(1, 1, COLORFORMAT_ADDITIVE);
constexpr DLcolorFormat colorFormatW8 = colorFormat(1, 8, COLORFORMAT_ADDITIVE);
constexpr DLcolorFormat colorFormatIllegal = 946110;  // not set; its bits mean nothing

const char *DLcolorFormatName(DLcolorFormat format);
