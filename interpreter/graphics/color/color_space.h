// color_space.h: the colour spaces of the page languages and of the device.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/color_format.h"

// PCL 5 and PCL XL jobs use only Dev_Gray, Dev_CMY, Dev_MonoK, PCL_RGB and PCL_sRGB as sources.
enum csColorSpace : std::int32_t {
    CS_UNKNOWN,

    // Colours of an output device.
    Dev_Gray,
    Dev_RGB,
    Dev_CMY,
    Dev_RGBW,
    Dev_CMYK,
    Dev_HSB,
    Dev_MonoK,  // amounts of one ink: black here, then the others
    Dev_MonoC,
    Dev_MonoM,
    Dev_MonoY,
    Dev_MonoC5,
    Dev_MonoC6,
    Dev_MonoC7,
    Dev_MonoC8,
    Dev_N,  // any number of inks

    PCL_RGB,  // device RGB
    PCL_ColRGB,
    PCL_Lab,
    PCL_LC,  // luminance and chrominance
    PCL_sRGB,

    // Spaces of PostScript, JPEG 2000, ICC profiles and XPS.
    CIE_L,
    CIE_A,
    CIE_ABC,
    CIE_XYZ,
    CIE_DEF,
    CIE_DEFG,
    JPX_Jab,
    JPX_SRGB,
    JPX_SGRAY,
    JPX_SYCC,
    JPX_ESRGB,
    JPX_ROMMRGB,
    JPX_Lab,
    ICCBasedA,
    ICCBasedABC,
    ICCBasedDEFG,
    ICCBasedN,
    ICCBasedTint,
    ICC_GRAY,
    XPS_SCGRAY,
    CS_SRGB,
    CS_SCRGB,
    ICC_RGB,
    ICC_CMY,
    ICC_CMYK,
    CS_ICC,
    RM_DefaultColorSpace = 254  // has only a name
};

// 256 times the luminance of a device colour, for the caller to round.
constexpr int csLuminance256(int red, int green, int blue)
{
    return 77 * red + 151 * green + 28 * blue;
}

const char *csSpaceName(std::int32_t space);

// Channels of a pixel, 0 when their number varies.
int csSpaceChannels(std::int32_t space);
int csOutputChannels(std::int32_t space);  // 0 also when output in that space isn't possible

// Whether colours of the space are converted as device-independent ones. Those of the spaces from
// ICCBasedA on aren't: they count as the device's.
constexpr bool csIsCalibrated(std::int32_t space)
{
    return space >= PCL_ColRGB && space <= JPX_Lab;
}

// The gray, RGB or CMYK space of the device that comes nearest; other spaces stay as they are.
std::int32_t csDeviceEquivalent(std::int32_t space);

// The space that PCL calls `code` when it configures image data; PCL_RGB for an unknown code.
std::int32_t csSpaceOfPCLCode(int code);

// How pixels with BPC bits a channel are stored; 0 when the space has no pixels of its own.
DLcolorFormat csPixelLayout(std::int32_t space, int BPC);
