// raster_patterns.h: PCL XL's raster patterns, scaled and turned to the page when they are used.
//
// They have IDs from UDFP_MIN on, which are fill codes for PDIsetfill().
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/matrix.h"
#include "interpreter/render/surface/result.h"

struct PDIrastPatFormat {
    PDIipoint size;
    std::uint8_t depth;  // bits of a pixel as the job sent it: 1, 4 or 8
    bool indexed;

    bool operator==(const PDIrastPatFormat &) const = default;
};

// Stays where it is as long as the pattern has a use.
struct PDIrastPatPixels {
    int id;  // 0 when there is no room for the pattern

    // One byte a pixel, zeros at first: a palette index, or a gray with 255 for white.
    int rowBytes;
    std::span<std::uint8_t> bytes;
};

// A new pattern with one use.
PDIrastPatPixels PDIstartRastPatEntry(const PDIrastPatFormat &format);

// Ends a definition. Returns its ID, or that of an equal older pattern, which takes over the use.
// Indexed patterns are compared only with `force`.
int PDIXLfindDuplicateRasterPattern(int ID, bool force);

PDIrastPatFormat PDIXLgetRasterPattern(int ID);
void PDIXLmarkRasterPatternDirty(int ID);  // its palette has changed

// A pattern without uses stays until memory is needed.
void PDIXLholdRasterPattern(int ID);
void PDIXLreleaseRasterPatternUse(int ID);

// The matrix from the pattern's pixels to device space, for a size in user space.
PDImatrix PDIXLsetPatternScale(int ID, PDIipoint destination);

// For the next fill: that matrix, and whose palette the pattern uses.
void PDIXLsetPatternMatrix(const PDImatrix &matrix);
void PDIXLselectBrushPalette(bool brush);

// For GetFillPat(): gives the pattern to the drawing context.
DLresult PDIgetRasPatTile(int ID);

// Frees the patterns and dither matrices that have no use, or all. Returns their number.
int PDIXLfreeUserData(bool all);

void PDIXLregisterUDReclaim();
void PDIXLunregisterUDReclaim();

bool PDIsetupRastPatTable();  // false without memory
void PDIfreeRastPatTable();
