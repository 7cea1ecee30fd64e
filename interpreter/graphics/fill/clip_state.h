// clip_state.h: the clip as the fill engine sees it.
#pragma once

#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/fill/polygon.h"
#include "interpreter/runtime/records/ref_ptr.h"

// Never changes, so that the copies of a clip state can share it.
struct NFclipPath : RefCountObject {
    NFpath outline;  // reaches at most a pixel beyond the page
    NFfillRule rule;
    bool isRectangle;
};

struct NFclipState {
    PDIbox rectangle;         // the page
    RefPtr<NFclipPath> path;  // narrows it; may be null
    bool empty;
    NFclipState *next;  // the older one on the stack

    bool isRectangle() const { return !empty && (!path || path->isRectangle); }
    PDIbox extent() const
    {
        return path ? NFboxIntersection(rectangle, path->outline.box) : rectangle;
    }
};

enum NFrelation { NF_IN, NF_OUT, NF_PARTIAL };

// NF_PARTIAL is also the answer without a clip state.
NFrelation NFclassifyBox(const NFclipState *clip, const PDIbox &box);

// Narrows a clip to the inside of a path. Any failure leaves it as it was.
NFresult clipWithPath(PDIstate *state, NFpath path, NFclipState &clip, NFfillRule rule);

// The outline of what lies inside both paths, to be filled by the non-zero rule.
NFresult NFclipIntersect(const NFpath &a, NFfillRule ruleA, const NFpath &b, NFfillRule ruleB,
                         NFpath &common);
