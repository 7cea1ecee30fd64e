// fill.h: paints the inside of a shape with the current fill, within the clip.
//
// A cancelled job ends a fill early, without an error.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/pixel_placement.h"
#include "interpreter/graphics/device/result.h"

struct PDIstate;

enum NFfillRule : std::uint8_t {
    NF_NON_ZERO,
    NF_EVEN_ODD,
    NF_EDGES_ALONE,  // only the pixels that the outline touches
};

constexpr bool NFisInside(int winding, NFfillRule rule)
{
    if (rule == NF_EVEN_ODD)
        return winding % 2 != 0;
    return rule == NF_NON_ZERO && winding != 0;
}

// Called at the start and the end of each job, for the clip stack and the memory that fills share.
// The start can't fail.
PDIresult fill_prolog(PDIstate *state);
void fill_epilog(PDIstate *state);

// These fill the current path and empty it, unless they fail.
PDIresult PDIfillNonZero(PDIstate *state);
PDIresult PDIfillEvenOdd(PDIstate *state);

// These take device space and leave the current path alone. The polygon is filled by the non-zero
// rule, the box with the state's pixel placement.
PDIresult NFfillPoints(PDIstate *state, std::span<const PDIpoint> polygon,
                       PDIpixelPlacement placement);
PDIresult mgFillRectangle(PDIstate *state, const PDIbox &box);
