// insideness.h: a context that tells whether the shapes drawn into it cover one pixel.
//
// Its `status` becomes DLSTATUS_ENOUGH with the first hit, and stays so. Clips don't limit the
// test, and glyphs and patches never hit.
#pragma once

#include "interpreter/render/display_list/context.h"

// Null when memory is short.
RefPtr<DLcontext> DLInsidenessContextCreate(DLcolorFormat colorFormat, PMspace *space);

// With `anyHit`, every shape is a hit, wherever it lies.
void DLInsidenessSetPoint(DLcontext *context, int x, int y, bool anyHit);

// Whether there was a hit.
bool DLInsidenessResult(const DLcontext *context);
