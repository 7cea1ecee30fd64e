// A rectangular clip only limits the window that is swept. Any other clip is swept along with the
// fill, by the same pixel placement, and the spans of the two are intersected row by row.
#include "interpreter/graphics/fill/scan.h"

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/graphics/fill/span_output.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/host/cancel.h"

namespace {

constexpr int rows_between_cancel_checks = 256;

// The pixels of the box around the clip.
PDIibox clip_window(const PDIstate *state, const PPRounding &rounding)
{
    const NFclipState &clip = *state->ClipRegion;
    auto [x0, y0, x1, y1] = clip.rectangle;
    // The rectangle's far edges are exclusive, the pixels inclusive: 0 to 600 gives columns 0 to
    // 599.
    PDIibox page{PDItoInt(x0), PDItoInt(y0), PDItoInt(x1) - 1, PDItoInt(y1) - 1};
    if (!clip.path)
        return page;

    // In PCL 5, a clip that ends with the logical page passes the column or row on its edge too.
    PDIibox window = NFpixelsOfBox(clip.path->outline.box, rounding);
    if (state->interpreter == PDI_PCL && rounding.rule == CenterPixel) {
        if (window.x1 + 1 == PDI1page.size.x)
            ++window.x1;
        if (window.y1 + 1 == PDI1page.size.y)
            ++window.y1;
    }
    // Comes after the widening, so the extra column or row passes only where the clip's rectangle
    // reaches that far.
    return NFboxIntersection(page, window);
}

// How these pixels, which lie within clip_window(), relate to the shape of the clip.
NFrelation relation_within_window(const NFclipState &clip, const PDIibox &pixels)
{
    if (NFboxIsEmpty(pixels))
        return NF_OUT;
    // The window was already cut to the rectangle, so nothing is left to test.
    if (clip.isRectangle())
        return NF_IN;
    // The last pixel reaches to the next coordinate: columns 3 to 5 cover 3.0 to 6.0.
    return NFclassifyBox(
        &clip, {float(pixels.x0), float(pixels.y0), float(pixels.x1 + 1), float(pixels.y1 + 1)});
}

// Both lists must run from left to right without overlaps. With {0,4}, {8,12} against {3,9}, the
// first pair gives {3,4}; 4 < 9 moves on in `a`, and the next pair gives {8,9}.
void NFclipSpans(std::span<const NFspan> a, std::span<const NFspan> b, NFarray<NFspan> &common)
{
    common.clear();
    for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
        NFspan both{std::max(i->x0, j->x0), std::min(i->x1, j->x1)};
        if (both.x0 <= both.x1)
            common.push(both);
        if (i->x1 < j->x1)
            ++i;
        else
            ++j;
    }
}

// `clip` may be null.
NFresult sweep(PDIstate *state, const PDIibox &window, NFline &shape, NFline *clip)
{
    NFspanOutput output{state};
    NFarray<NFspan> common;
    // nextRow() is called once per row on both shapes, so both must have been built for this same
    // window, or their rows would drift apart.
    for (int row = window.y0; row <= window.y1 && output.result() == NF_OK; ++row) {
        std::span<const NFspan> spans = shape.nextRow();
        if (clip) {
            NFclipSpans(spans, clip->nextRow(), common);
            spans = common;
        }
        // Tested before the row is handed on, so that a row with missing spans isn't drawn.
        // Clearing `common` for the next row doesn't reset its failure.
        if (shape.failed() || (clip && clip->failed()) || common.failed())
            return NF_NO_MEMORY;
        output.addRow(row, spans);
        // Goes by the row's number on the page, not by the rows done: a window from row 100 to 200
        // has no check.
        if (row % rows_between_cancel_checks == 0 && hostYieldAndCheckCancel())
            return NF_CANCELLED;
    }
    output.finish();
    return output.result();
}

// Reads clip.path, so it is meant for clips that aren't rectangles. Both callers have ruled those
// out through relation_within_window().
NFline sweep_of_clip(const NFclipState &clip, const PPRounding &rounding, const PDIibox &window)
{
    return {clip.path->outline, clip.path->rule, rounding, window};
}

NFresult fill_rectangle(PDIstate *state, const PDIbox &box, const PPRounding &rounding)
{
    PDIibox pixels = NFpixelsOfBox(box, rounding);
    // See PDI1page.LongScanPaper.
    if (state->interpreter == PDI_PCL && PDI1page.LongScanPaper) {
        // Both ends move, so the rectangle shifts by a column and keeps its width.
        ++pixels.x0;
        ++pixels.x1;
    }
    return NFfillPixels(state, pixels, rounding);
}

}  // namespace

PDIibox NFpixelsOfBox(const PDIbox &box, const PPRounding &rounding)
{
    return {rounding.x.start(ftofix(box.x0)), rounding.y.start(ftofix(box.y0)),
            rounding.x.end(ftofix(box.x1)), rounding.y.end(ftofix(box.y1))};
}

NFresult NFfillPixels(PDIstate *state, const PDIibox &pixels, const PPRounding &rounding)
{
    const NFclipState *clip = state->ClipRegion;
    if (!clip)
        return NF_OK;
    PDIibox window = NFboxIntersection(pixels, clip_window(state, rounding));
    switch (relation_within_window(*clip, window)) {
    case NF_OUT:
        return NF_OK;
    case NF_IN:
        // The whole window shows, so one rectangle replaces a sweep.
        return NFresultOfDrawing(PDIRrectfill(state, window));
    default:
        // The window is already the wanted rectangle cut to the clip's box, so the clip's own
        // spans within it are the result, and no second shape is needed.
        NFline clip_shape = sweep_of_clip(*clip, rounding, window);
        return sweep(state, window, clip_shape, nullptr);
    }
}

// Takes the path by value, because it is simplified and clamped on the way.
NFresult NFfillPath(PDIstate *state, NFpath path, NFfillRule rule, PDIpixelPlacement placement)
{
    if (path.failed())
        return NF_NO_MEMORY;
    // Must precede the rectangle test, which wants exactly four points: a rectangle with an
    // explicit line back to its start has five until now.
    NFpathSimplify(path);
    const NFclipState *clip = state->ClipRegion;
    if (!clip || !path.hasEdges())
        return NF_OK;
    PPRounding rounding = PDIgetPixelOps(state, placement);
    // Corners need to agree only in whole pixels, so a slightly skewed shape is painted as its box
    // too.
    if (rule != NF_EDGES_ALONE && NFpathIsRectangle(path, NF_WHOLE_PIXELS))
        return fill_rectangle(state, path.box, rounding);

    PDIibox window =
        NFboxIntersection(NFpixelsOfBox(path.box, rounding), clip_window(state, rounding));
    NFrelation relation = relation_within_window(*clip, window);
    if (relation == NF_OUT)
        return NF_OK;
    // Left until the path is known to touch the clip, so that invisible paths don't pay for it. It
    // may need memory, hence the second test for failure.
    NFpreclip(path, clip->rectangle);
    if (path.failed())
        return NF_NO_MEMORY;

    NFline shape{path, rule, rounding, window};
    if (relation == NF_IN)
        return sweep(state, window, shape, nullptr);
    // Uses the same window and rounding as `shape`, which lets sweep() intersect the two row by
    // row.
    NFline clip_shape = sweep_of_clip(*clip, rounding, window);
    return sweep(state, window, shape, &clip_shape);
}

bool clipGetPixels(const PDIstate *state, PDIibox &pixels)
{
    // `pixels` is left as it was when this returns false.
    if (!clipGetBounds(state->ClipRegion, nullptr))
        return false;
    pixels = clip_window(state, PDIgetPixelOps(state, gsGetPixelPlacement(state)));
    return true;
}
