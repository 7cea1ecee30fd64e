// hatch.h: a context that finds where horizontal hatch lines cross a shape.
//
// The lines lie at the multiples of the spacing. Draw the shape into the context, then take the
// spans. A glyph or a patch stops the interpreter. Changes of fill, raster operation and
// transparency go on to the child.
#pragma once

#include "interpreter/render/display_list/context.h"

struct DLhatchSpan {
    std::int32_t row;
    std::int32_t x1;
    std::int32_t x2;  // inclusive
    float offset;     // of the hatch line from the row, -0.5 to 0.5
};

// `height` is the number of rows that shapes are expected to span. Taller ones only take longer.
// Null when memory is short.
RefPtr<DLcontext> DLHatchContextCreate(DLcolorFormat colorFormat, PMspace *space, int height);

// `child` may be null. The context holds no reference to it.
void DLHatchSetChild(DLcontext *hatch, DLcontext *child);

// Starts an empty table of spans, which grows as needed: a drawing that finds no room for it
// answers DL_ALLOCFAIL. Returns 0 when memory is short, else 1.
int DLHatchSetSpacing(DLcontext *hatch, float spacing);

// The spans in the order in which they were begun. They last until the next call on the context.
std::span<const DLhatchSpan> DLHatchSpans(const DLcontext *hatch);
int DLHatchSpanCount(const DLcontext *hatch);

// Hands the table over. The caller frees it with DLAllocatorFree().
DLhatchSpan *DLHatchTakeSpans(DLcontext *hatch);
