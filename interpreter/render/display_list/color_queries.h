// color_queries.h: in which colours a context that paints opaquely wants patches and patterns.
#pragma once

#include "interpreter/render/surface/color_format.h"
#include "interpreter/render/surface/result.h"

// The answer to DLQUERY_COLORSPACE: the space in which transparent objects are blended.
// A context that paints opaquely has none: null and false.
struct DLContextColorSpaces {
    const void *returnedColorSpace;
    bool usesTransparencySpace;
};

// Answers the codes of DLQueryValue() from DLQUERY_COLORSPACE to DLQUERY_PATTERN_COLORFORMAT, see
// context.h, for a device of that format. DL_UNSUPPORTED for other codes, and DL_UNCHANGED when a
// pattern may keep the format that it has.
DLresult DLQueryColorsOpaque(DLcolorFormat colorFormat, int code, void *valuePtr);
