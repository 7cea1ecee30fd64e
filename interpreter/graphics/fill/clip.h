// clip.h: the region of device space outside of which nothing is drawn.
//
// A state has a stack of clip states, whose top is in force.
#pragma once

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct NFclipState;
struct PDIstate;

// Replaces the clip by the page. PDI_NOPATHTABLE outside a job, PDI_LIMCHEK without memory.
PDIresult clipResetToPage(PDIstate *state);

enum clipRelation { CLIP_OUTSIDE = -1, CLIP_PARTLY, CLIP_INSIDE };

// An empty box is outside.
clipRelation clipClassifyRect(PDIstate *state, const PDIbox &box);

// Whether the clip is one rectangle, and if so its pixels; right and bottom are exclusive.
bool clipGetBounds(NFclipState *clip, PDIibox *bounds);

// Fills the pixels x0 to x1 of a row, as far as the clip lets it.
PDIresult clipSpanFill(PDIstate *state, int x0, int y, int x1);

// A copy of the whole stack. Null without memory, and for an empty stack.
NFclipState *clipStackCopy(PDIstate *state, const NFclipState *top);
void clipStackFree(PDIstate *state, NFclipState **top);

// Forgets the result of the last intersection.
void clipCacheFree(PDIstate *state);
