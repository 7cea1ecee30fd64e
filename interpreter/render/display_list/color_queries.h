// color_queries.h: in which colours a context that paints opaquely wants patches and patterns.
#pragma once

#include "interpreter/render/surface/color_format.h"
#include "interpreter/render/surface/result.h"

// The answer to DLQUERY_COLORSPACE: the space in which transparent objects are blended.
struct DLContextColorSpaces {
    const void *returnedColorSpace;
    bool usesTransparencySpace;
};

// Answers the four colour codes of DLQueryValue() for a device of that format. DL_UNSUPPORTED for
// other codes, and DL_UNCHANGED when a pattern may keep the format that it has.
DLresult DLQueryColorsOpaque(DLcolorFormat colorFormat, int code, void *valuePtr);
