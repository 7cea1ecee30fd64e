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
    bool indexed;        // pixels are palette entries, else grays

    bool operator==(const PDIrastPatFormat &) const = default;
};

// The pixels of a new pattern, for the caller to fill. They stay where they are as long as the
// pattern has a use.
struct PDIrastPatPixels {
    int id;  // 0 when there is no room for the pattern

    // One byte a pixel, zeros at first: a palette index, or a gray with 255 for white.
    int rowBytes;
    std::span<std::uint8_t> bytes;
};

// A new pattern with one use. The host is told when memory is lacking.
PDIrastPatPixels PDIstartRastPatEntry(const PDIrastPatFormat &format);

// Ends a definition, whose pixels may not be written any more. Returns its ID, or that of an equal
// older pattern, which takes over the use. Indexed patterns are compared only with `force`.
int PDIXLfindDuplicateRasterPattern(int ID, bool force);

PDIrastPatFormat PDIXLgetRasterPattern(int ID);
void PDIXLmarkRasterPatternDirty(int ID);  // its palette has changed

// A pattern without uses stays until memory is needed.
void PDIXLholdRasterPattern(int ID);
void PDIXLreleaseRasterPatternUse(int ID);

// The matrix that gives a pattern the size `destination` in user space. It leads from the pattern's
// pixels to device space, without the CTM's offset.
PDImatrix PDIXLsetPatternScale(int ID, PDIipoint destination);

// For the next fill: that matrix, and whether an indexed pattern takes the palette of the brush or
// of the pen.
void PDIXLsetPatternMatrix(const PDImatrix &matrix);
void PDIXLselectBrushPalette(bool brush);

// For GetFillPat(): gives the pattern to the drawing context. DL_ILLEGAL_PATTERN when it has no use
// any more, or a pixel that its palette lacks.
DLresult PDIgetRasPatTile(int ID);

// Frees the patterns and the downloaded dither matrices that have no use; or all, and the adjusted
// matrices too. Returns their number, or 0 while a PDItablesBusy exists.
int PDIXLfreeUserData(bool all);

// Between these two calls, PDIXLfreeUserData(false) also runs whenever memory is short.
void PDIXLregisterUDReclaim();
void PDIXLunregisterUDReclaim();

bool PDIsetupRastPatTable();  // false without memory
void PDIfreeRastPatTable();
