// color_conversion.h: turns the colours of PCL jobs into those that are printed.
#pragma once

#include <cstdint>

#include "interpreter/graphics/color/color_state.h"

// Converts pixels as `pDev` says; without source pixels, clears the output. Returns 1 when there
// is nothing to write, else 0.
int csConvertPCLOut(int pixelCount, const std::uint8_t *source, std::uint8_t *output,
                    int neutralAxis, int colorTreatment, csState *pDev);

// Steps of a conversion, on the pixel in `pDev`.
void csSRGBLookup(csState *pDev);
void csLuminanceK(csState *pDev);
void csBlackGeneration(csState *pDev);
