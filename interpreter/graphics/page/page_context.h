// page_context.h: the display-list page of PCL 5 and PCL XL, from its first mark to the page queue.
#pragma once

#include <cstdint>

#include "interpreter/render/display_list/context.h"

struct PDIstate;

// At the start of a job or page: makes the device a page of the current paper, resolution and
// render model, with the whole of it as clip.
void PDI1setupPageContext();
void PDI1setupBands();  // sets only the size, the resolution and the bands

// The state's callback for new contexts. One that is created on demand is cleared, and gets black,
// the raster operation, the transparency and the screens.
DLresult PDI1contextOpened(PDIstate *state, DLcontext *context, bool onDemand);

// Queues the page, or drops it when it isn't to be printed. False when it was lost.
bool PDI1endDLPage();

// Drops the page that is being drawn, which frees its memory.
void DLabortpage();

// These set the context's fill directly. Languages use PDIsetfill() instead; code that draws with
// a temporary fill must call PDIsetBrushChanged() afterwards. Without a context, PDI1setFillColor()
// does nothing and the other two create one.
DLresult PDI1setFillColor(std::uint8_t ink);
DLresult PDI1setFillPattern(RefPtr<DLpatternDesc> pattern, bool inCurrentColor);
DLresult PDI1setFillPatternOrigin();  // to PDI1page.anchor
