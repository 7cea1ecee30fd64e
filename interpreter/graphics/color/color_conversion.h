// color_conversion.h: turns the colours of PCL jobs into those that are printed.
#pragma once

#include <cstdint>

#include "interpreter/graphics/color/color_state.h"

// Converts pixels of a byte for each channel from pDev->InCS to pDev->OutCS; without source pixels,
// clears the output. `neutralAxis` is RM_NoNeutralAxis unless OutCS is Dev_CMYK. CS_REFUSED when
// there is nothing to write.
csResult csConvertPCLOut(int pixelCount, const std::uint8_t *source, std::uint8_t *output,
                         int neutralAxis, int colorTreatment, csState *pDev);

// Steps of a conversion, on pDev->pixel.
void csSRGBLookup(csState *pDev);       // applies the colour treatment to red, green and blue
void csLuminanceK(csState *pDev);       // cyan, magenta and yellow to one value of black
void csBlackGeneration(csState *pDev);  // cyan, magenta and yellow to CMYK
