// clip_mask.h: applies the clip region to glyphs and images, which the display list draws whole.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/device/result.h"
#include "interpreter/render/display_list/context.h"

struct PDIstate;

// Draws the clip region into a 1-bit mask that covers `box`, in device space with both ends
// included. Rows are whole words, and the first bit is the left edge.
PDIresult PDIclipToMask(PDIstate *state, const PDIibox &box, std::uint32_t *mask);

// While it exists, what is drawn inside `box` is limited to the clip region: by a rectangle where
// that will do, else by a mask. With DL_SUCCESS the device's context exists and holds the fill.
class PDIclipScope {
public:
    PDIclipScope(PDIstate *state, const PDIibox &box);
    PDIclipScope(const PDIclipScope &) = delete;
    ~PDIclipScope() { end(); }

    // DL_SUCCESS: draw. DL_NO_CLIP: nothing would show. Else an error.
    DLresult result() const { return status; }

    // Ends it early, for callers that want to know whether that worked.
    DLresult end();

private:
    RefPtr<DLcontext> pushed_on;
    DLresult status;
};
