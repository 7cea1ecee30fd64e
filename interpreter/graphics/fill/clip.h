// clip.h: the region of device space outside of which nothing is drawn.
//
// A state has a stack of clip states, whose top is in force. The region is a shape in device space,
// and lets through the pixels that a fill of that shape would paint: with CenterPixel, the
// rectangle from 10 to 20 passes pixels 10 to 19, with AnyPixelTouched 10 to 20.
//
// Operations that return PDI_LIMCHEK, for lack of memory, leave the clip as it was.
#pragma once

#include <span>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"

struct NFclipState;
struct PDIstate;
struct savedPath;

// These replace the clip by the page, or by a part of it. The corners of a box may come in any
// order. PDI_NOPATHTABLE outside a job, PDI_OVERFLOW for a coordinate that isn't finite.
// clipSetQuad() is for PCL XL alone: in other languages it takes the page to begin at (0, 0).
PDIresult clipResetToPage(PDIstate *state);
PDIresult pathClipRectangle(PDIstate *state, const PDIbox &box);
PDIresult clipSetQuad(PDIstate *state, std::span<const PDIpoint, 4> corners);

// These narrow the clip to the inside of the current path, which is kept. An empty path leaves an
// empty clip.
PDIresult pathClipNonZero(PDIstate *state);
PDIresult pathClipEvenOdd(PDIstate *state);

// Replaces the current path by the outline of the clip. PDI_NOCLIP without a clip state.
PDIresult pathFromClip(PDIstate *state);

enum clipRelation { CLIP_OUTSIDE = -1, CLIP_PARTLY, CLIP_INSIDE };

// An empty box is outside.
clipRelation clipClassifyRect(PDIstate *state, const PDIbox &box);

// Whether the clip is one rectangle, and if so its edges, truncated: right and bottom are
// exclusive. `bounds` may be null.
bool clipGetBounds(const NFclipState *clip, PDIibox *bounds);

// Whether the clip is one rectangle, and if so the pixels that it passes, with both ends included.
bool clipGetPixels(const PDIstate *state, PDIibox &pixels);

// The box around the clip: in device space and rounded down (PDI_NOCLIP when the clip is empty), or
// in user space (PDI_NOCURPT when it is empty, PDI_SINGULAR).
PDIresult clipDeviceBox(const PDIstate *state, PDIbox &box);
PDIresult clipUserBox(const PDIstate *state, PDIbox &box);

// The box of device space in which drawing the current path can have an effect. When path and clip
// don't meet, it is the clip's box, or with `preferPath` the path's.
PDIresult clipPathBounds(const PDIstate *state, PDIbox &box, bool preferPath);

// The box around the current path in user space. PDI_NOCURPT or PDI_SINGULAR.
PDIresult pathBoundsUser(const PDIstate *state, PDIbox &box);

// These fill pixels, with both ends included, as far as the clip lets them.
PDIresult clipFillPixels(PDIstate *state, const PDIibox &pixels);
PDIresult clipSpanFill(PDIstate *state, int x0, int y, int x1);

// Saves the clip on the stack, which holds 51 at most.
PDIresult clipPushCopy(PDIstate *state);

// Pops the stack. The last clip is replaced by that of `saved`, if it has one; `saved` may be null.
PDIresult clipRestoreFromSaved(PDIstate *state, const savedPath *saved);

int clipStackDepth(const NFclipState *top);

// A copy of the whole stack. Null without memory, and for an empty stack.
NFclipState *clipStackCopy(PDIstate *state, const NFclipState *top);
void clipStackFree(PDIstate *state, NFclipState **top);

// Forgets the result of the last intersection.
void clipCacheFree(PDIstate *state);
