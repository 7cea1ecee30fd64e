/*
 * Converts pixels one at a time, with the state as both settings and scratch memory.
 * csConvertPCLOut() stores the axis and the treatment in the state, then clears, copies or
 * converts. For a conversion, convert_pixel() answers two pairs of spaces directly; for the rest
 * read_pixel() brings the source to cyan, magenta and yellow in pDev->pixel, and one output step
 * changes them in place. As each pixel overwrites that array, two conversions can't use one state
 * at the same time.
 */
#include "interpreter/graphics/color/color_conversion.h"

#include <algorithm>
#include <cstring>

#include "interpreter/graphics/color/color_trace.h"
#include "interpreter/graphics/color/color_treatment.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

constexpr std::uint32_t trace_pixels = 0x200;

// A bit of the trace mask that changes the output: in CMYK, only grays get black.
constexpr std::uint32_t no_black_in_colors = 0x8000;

constexpr std::int32_t full = 255;

// The weights add up to 255, so the result stays between 0 and 254 and its complement fits a byte.
int srgb_luminance(const std::uint8_t *color)
{
    return (56 * color[0] + 178 * color[1] + 21 * color[2]) >> 8;
}

// Applying it twice restores the pixel. RGB to RGB relies on that: read_pixel() inverts,
// convert_pixel() inverts back, and what remains is the effect of the treatment.
void invert(std::int32_t *pixel)
{
    for (int i = 0; i < 3; ++i)
        pixel[i] = full - pixel[i];
}

// Cyan, magenta and yellow are equal before, and 0 afterwards.
void move_gray_to_black(std::int32_t *pixel)
{
    // The value has to be saved before the three colours are cleared.
    pixel[3] = pixel[0];
    std::fill_n(pixel, 3, 0);
}

// Every source becomes cyan, magenta and yellow first.
void read_pixel(const std::uint8_t *source, csState *pDev)
{
    std::int32_t *pixel = pDev->pixel;
    // One amount of black stands for equal amounts of three inks: 50 becomes 50, 50, 50.
    if (pDev->InCS == Dev_MonoK) {
        std::fill_n(pixel, 3, source[0]);
        return;
    }
    std::copy_n(source, 3, pixel);
    // The treatment works on red, green and blue, so it has to come before the inversion.
    if (pDev->InCS == PCL_sRGB)
        csSRGBLookup(pDev);
    if (pDev->InCS != Dev_CMY)
        invert(pixel);
}

void convert_pixel(const std::uint8_t *source, std::uint8_t *output, csState *pDev)
{
    std::int32_t *pixel = pDev->pixel;
    if (pDev->OutCS == Dev_MonoK && pDev->InCS == Dev_MonoK) {
        output[0] = source[0];
        return;
    }
    // This way bypasses csSRGBLookup(), so the colour treatment has no effect on it.
    if (pDev->OutCS == Dev_MonoK && pDev->InCS == PCL_sRGB) {
        output[0] = full - srgb_luminance(source);
        return;
    }
    read_pixel(source, pDev);
    // Dev_CMY matches no branch, because the pixel is already in that form.
    if (pDev->OutCS == Dev_RGB)
        invert(pixel);
    else if (pDev->OutCS == Dev_MonoK)
        csLuminanceK(pDev);
    else if (pDev->OutCS == Dev_CMYK && pDev->InCS == Dev_MonoK)
        move_gray_to_black(pixel);
    else if (pDev->OutCS == Dev_CMYK)
        csBlackGeneration(pDev);
    std::copy_n(pixel, csOutputChannels(pDev->OutCS), output);
}

// A state straight from csInitPCLState() has Dev_RGB as its source, which has no rule, so a source
// must be set before pixels are converted.
bool has_rule(const csState &state)
{
    bool output = state.OutCS == Dev_RGB || state.OutCS == Dev_CMY || state.OutCS == Dev_CMYK ||
                  state.OutCS == Dev_MonoK;
    bool input = state.InCS == Dev_CMY || state.InCS == Dev_MonoK || state.InCS == PCL_RGB ||
                 state.InCS == PCL_sRGB;
    return output && input;
}

}  // namespace

csResult csConvertPCLOut(int pixelCount, const std::uint8_t *source, std::uint8_t *output,
                         int neutralAxis, int colorTreatment, csState *pDev)
{
    if (!output || pixelCount <= 0)
        return CS_REFUSED;
    if (pDev->OutCS == Dev_CMYK) {
        DBGassert(neutralAxis == CS_GRAYS_IN_BLACK || neutralAxis == CS_GRAYS_IN_COLOR);
        // Only the shared state gets black generation by itself, and keeps it for later calls. For
        // another state the caller turns it on with csQueryDeviceColors().
        if (pDev == &csPCLState) {
            pDev->requestedModes |= CS_BLACK_GENERATION;
            pDev->activeModes |= CS_BLACK_GENERATION;
        }
    } else {
        DBGassert(neutralAxis == RM_NoNeutralAxis);
    }
    DBGassert(colorTreatment > RM_NoIntent && colorTreatment <= CS_UNCHANGED);
    // The steps take nothing but the state: csSRGBLookup() reads the treatment from it,
    // csBlackGeneration() the axis.
    pDev->neutralAxis = static_cast<std::uint8_t>(neutralAxis);
    pDev->colorTreatment = static_cast<std::uint8_t>(colorTreatment);

    std::size_t bytes = std::size_t(pixelCount) * pDev->outputChannels;
    // Zeros mean no ink in Dev_CMYK, but black in Dev_RGB.
    if (!source) {
        std::memset(output, 0, bytes);
        return CS_OK;
    }
    if (csNeedsConversion(pDev) == 0) {
        std::memcpy(output, source, bytes);
        return CS_OK;
    }
    DBGassert(has_rule(*pDev));
    int in_channels = csSpaceChannels(pDev->InCS);
    int out_channels = csSpaceChannels(pDev->OutCS);
    for (int i = 0; i < pixelCount; ++i)
        convert_pixel(source + i * in_channels, output + i * out_channels, pDev);
    if (DBGmask(DBGCOLOR) & trace_pixels)
        csTraceConversion(pixelCount, source, pDev->InCS, output, pDev->OutCS);
    return CS_OK;
}

void csSRGBLookup(csState *pDev)
{
    if (const csTreatmentTable *table = csTreatment(pDev->colorTreatment))
        csInterpolate(*table, pDev->pixel);
}

void csLuminanceK(csState *pDev)
{
    std::int32_t *pixel = pDev->pixel;
    // These weights add up to 256, so grays keep their value exactly. Pure red arrives as 0, 255,
    // 255 and gives (151 + 28) * 255 / 256, rounded down to 178.
    pixel[0] = csLuminance256(pixel[0], pixel[1], pixel[2]) >> 8;
    pixel[1] = pixel[2] = pixel[3] = 0;
}

void csBlackGeneration(csState *pDev)
{
    std::int32_t *pixel = pDev->pixel;
    pixel[3] = 0;
    if ((pDev->activeModes & CS_BLACK_GENERATION) == 0 || pDev->neutralAxis != CS_GRAYS_IN_BLACK)
        return;
    // Grays must be caught before the tables are used: the black table has 0 at 100, so 100, 100,
    // 100 would otherwise stay in three inks.
    if (pixel[0] == pixel[1] && pixel[0] == pixel[2]) {
        move_gray_to_black(pixel);
        return;
    }
    if (DBGmask(DBGCOLOR) & no_black_in_colors)
        return;
    // The least ink is the index of both tables, and is taken before the subtraction changes it.
    // In the tables of csInitPCLState() no entry exceeds its index, so the clamp matters only for
    // other tables.
    std::int32_t under = std::min({pixel[0], pixel[1], pixel[2]});
    if (pDev->underColor)
        for (int i = 0; i < 3; ++i)
            pixel[i] = std::clamp(pixel[i] - pDev->underColor[under], 0, full);
    if (pDev->black)
        pixel[3] = pDev->black[under];
}
