// Which polygons a sub-path or a dash is drawn with.
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/fill/polygon.h"
#include "interpreter/graphics/stroke/stroker.h"
#include "interpreter/host/cancel.h"

namespace {

// Up to this half width, in pixels, all caps look alike and only miters show.
constexpr float thin = 0.5f;

// Takes the outline that caps and joins have collected, turns it in place into device space and
// hands it to the consumer as one polygon. An outline that ran out of memory counts as a failure.
void strokeEmit(strokeState &stroke)
{
    stroke.hasFailed |= stroke.outline.failed();
    if (!stroke.hasEnded()) {
        for (PDIpoint &point : stroke.outline)
            point = stroke.toDevice(point);
        stroke.hasFailed = stroke.consumer(stroke.state, stroke.outline) != PDI_OK;
        stroke.isCancelled = hostYieldAndCheckCancel();
    }
    // Also emptied when nothing was handed over, because the next polygon is pushed onto the same
    // array.
    stroke.outline.clear();
}

// The vertex for the other side of the outline, which runs backwards.
strokePoint reversed(const strokePoint &vertex)
{
    // Swapping and negating flips the sign of the cross product, so a corner that strokeJoin()
    // takes as inner on the way out is outer on the way back.
    return {vertex.point, -vertex.out, -vertex.in, vertex.isInCurve};
}

// The shorter of the two segments at a vertex, by which join_inside() decides whether the sides
// may be cut where they cross. Needs a neighbour on both sides of `i`.
float room_at(std::span<const strokePoint> points, std::size_t i)
{
    return std::min(PDIlength(points[i].point - points[i - 1].point),
                    PDIlength(points[i + 1].point - points[i].point));
}

// From the first point to the last, with the joins between them.
void outline_run(strokeState &stroke, std::span<const strokePoint> points, PDIlineCap start_cap,
                 PDIlineCap end_cap)
{
    int last = points.size() - 1;
    strokeCap(stroke, start_cap, points[0].point, points[0].out);
    for (int i = 1; i < last; ++i)
        strokeJoin(stroke, points[i], room_at(points, i));
    // strokeCap() runs from `end - offset` to `end + offset`. Negating the offset makes this cap
    // start on the side just drawn and finish where the way back begins. With a single point, no
    // joins are added and the two caps alone form the dot.
    strokeCap(stroke, end_cap, points[last].point, -points[last].in);
    for (int i = last - 1; i >= 1; --i)
        strokeJoin(stroke, reversed(points[i]), room_at(points, i));
    strokeEmit(stroke);
}

// Fills the gap that two butt ends leave on the outer side of a turn.
void outline_wedge(strokeState &stroke, const strokePoint &vertex)
{
    if (vertex.in == vertex.out)
        return;
    // strokeJoin() draws the outer shape only for a negative cross product, so a turn the other
    // way is reversed first.
    strokePoint outer = PDIcross(vertex.in, vertex.out) > 0 ? reversed(vertex) : vertex;
    stroke.outline.push(outer.point);
    stroke.outline.push(outer.point + outer.in);
    strokeJoin(stroke, outer, 0);
    stroke.outline.push(outer.point + outer.out);
    strokeEmit(stroke);
}

void outline_dots(strokeState &stroke, std::span<const strokePoint> points)
{
    for (const strokePoint &vertex : points) {
        // The last point has no segment after it, so its offset comes from the one before.
        PDIpoint offset = &vertex == &points.back() ? vertex.in : vertex.out;
        strokePoint dot{vertex.point, offset, offset};
        outline_run(stroke, {&dot, 1}, stroke.cap, stroke.cap);
    }
}

// One horizontal or vertical segment needs no polygon. False when the piece is something else.
bool fill_as_rectangle(strokeState &stroke, std::span<const strokePoint> points)
{
    bool is_boxy = stroke.cap == PDI_CAP_BUTT || stroke.cap == PDI_CAP_SQUARE;
    // The rectangle is painted directly, bypassing the consumer, so this holds only for strokes
    // that would be filled anyway.
    if (points.size() != 2 || stroke.inUserSpace || stroke.consumer != strokeFillOutline ||
        !(is_boxy || stroke.halfWidth <= thin))
        return false;
    PDIpoint from = points[0].point, to = points[1].point, offset = points[0].out;
    bool is_vertical = from.x == to.x && offset.y == 0;
    if (!is_vertical && !(from.y == to.y && offset.x == 0))
        return false;

    // With half width 2 and square caps, a line from (10, 5) to (20, 5) becomes the box (8, 3) to
    // (22, 7); with butt caps it is (10, 3) to (20, 7).
    float across = stroke.halfWidth, along = stroke.cap == PDI_CAP_BUTT ? 0 : across;
    auto [dx, dy] = is_vertical ? PDIpoint{across, along} : PDIpoint{along, across};
    auto [x0, y0, x1, y1] = NFboxAround({{from, to}});
    stroke.hasFailed =
        mgFillRectangle(stroke.state, {x0 - dx, y0 - dy, x1 + dx, y1 + dy}) != PDI_OK;
    stroke.isCancelled = hostYieldAndCheckCancel();
    return true;
}

}  // namespace

void strokeSubPath(strokeState &stroke, const strokePiece &piece)
{
    std::span<const strokePoint> points = piece.points;
    // A piece needs at least one point, as the unsigned count would wrap round for none.
    std::size_t segments = points.size() - 1;
    if (stroke.hasEnded() || (segments == 0 && !stroke.drawsLonePoints))
        return;
    if (stroke.drawsOnlyDots || segments == 0)
        return outline_dots(stroke, points);
    if (fill_as_rectangle(stroke, points))
        return;

    PDIlineCap start_cap = piece.startClosed ? PDI_CAP_BUTT : stroke.cap;
    PDIlineCap end_cap = piece.endClosed ? PDI_CAP_BUTT : stroke.cap;
    if (stroke.join != PDI_JOIN_NONE && !stroke.isPerSegment)
        return outline_run(stroke, points, start_cap, end_cap);

    // Each segment becomes a polygon of its own. Without joins both its ends get the full cap;
    // otherwise inner ends are butt and a wedge fills each corner, so the caps appear only at the
    // ends of the piece.
    for (std::size_t i = 0; i < segments && !stroke.hasEnded(); ++i) {
        if (stroke.join == PDI_JOIN_NONE) {
            outline_run(stroke, points.subspan(i, 2), stroke.cap, stroke.cap);
            continue;
        }
        if (i > 0)
            outline_wedge(stroke, points[i]);
        outline_run(stroke, points.subspan(i, 2), i == 0 ? start_cap : PDI_CAP_BUTT,
                    i + 1 == segments ? end_cap : PDI_CAP_BUTT);
    }
}

void strokeClosingWedge(strokeState &stroke, std::span<const strokePoint> points)
{
    bool is_mitered = stroke.join == PDI_JOIN_MITER || stroke.join == PDI_JOIN_MITERED ||
                      stroke.join == PDI_JOIN_MITERED_BEVELED;
    // A miter can reach far beyond the half width at a sharp corner, so it matters even on a thin
    // line.
    bool shows = stroke.inUserSpace || stroke.halfWidth > thin || is_mitered;
    if (shows && points.size() > 2 && stroke.join != PDI_JOIN_NONE && !stroke.drawsOnlyDots)
        outline_wedge(stroke, {points[0].point, points.back().in, points[0].out});
}
