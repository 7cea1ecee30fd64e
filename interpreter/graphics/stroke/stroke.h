// stroke.h: draws the current path as a line, with the attributes in PDIstate::line.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/result.h"

struct PDIstate;

// The ends of lines and dashes, as gsSetLineCap() and PDIdashEntry::cap take them.
enum PDIlineCap : std::uint32_t { PDI_CAP_BUTT, PDI_CAP_ROUND, PDI_CAP_SQUARE, PDI_CAP_TRIANGLE };

// The corners of lines, as PDIlineAttributes::join has them.
enum PDIlineJoin : std::int32_t {
    PDI_JOIN_MITER,  // bevelled beyond the miter limit
    PDI_JOIN_ROUND,
    PDI_JOIN_BEVEL,
    PDI_JOIN_NONE,  // each segment has its own caps
    PDI_JOIN_TRIANGULAR,
    PDI_JOIN_MITERED,          // HP-GL/2's: cut off at the miter limit
    PDI_JOIN_MITERED_BEVELED,  // HP-GL/2's: bevelled beyond it
    PDI_JOIN_NOTCHED,          // the stroker's own, for PDI_JOIN_NONE with butt caps
};

// Paints the line with the current fill, within the clip, and empties the path. A failure keeps the
// path: PDI_LIMCHEK without memory, PDI_INVALIDACCESS for a path with PATH_NO_COPY.
PDIresult pathStroke(PDIstate *state);

// Replaces the path by the outline of that line, to be filled by the non-zero rule.
// PDI_INVALIDACCESS leaves a path with PATH_NO_COPY as it is. After PDI_LIMCHEK the path may be a
// part of the outline.
PDIresult pathStrokeToPath(PDIstate *state);
