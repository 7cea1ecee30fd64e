// Caps and joins.
//
// With the offsets a and b of two segments, of length h, the lines along their sides meet at
//
//     X = P + (a + b) h² / (h² + a·b)
//
// On the outer side of the turn this is the tip of the miter, and on the inner side the point where
// the two sides cut each other.
#include "interpreter/graphics/curve/bezier.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/stroke/stroker.h"

namespace {

// A thinner round cap is drawn square.
constexpr float thinnest_round_cap = 0.5f;

// Segments whose angle has a smaller sine run on straight, or straight back.
constexpr float least_turn = 1e-4f;

// HP-GL/2 bevels the miters whose squared length lies between these parts of the bound. The reason
// isn't known.
constexpr float bevelled_from = 0.9653063f, bevelled_to = 0.980496f;

// A miter that would be cut off shorter than this part of the half width is bevelled.
constexpr float least_cut_miter = 0.1f;

void add(strokeState &stroke, std::initializer_list<PDIpoint> points)
{
    for (PDIpoint point : points)
        stroke.outline.push(point);
}

PDIpoint pixel_of(const strokeState &stroke, PDIpoint point)
{
    point = stroke.toDevice(point);
    return {std::floor(point.x), std::floor(point.y)};
}

int strokeArcPoint(void *context, PDIpoint point, PDIpoint)
{
    auto &stroke = *static_cast<strokeState *>(context);
    return !stroke.outline.push(stroke.fromDevice(point));
}

// At most a quarter turn between two radii, as one cubic. Its start is not added.
void add_short_arc(strokeState &stroke, PDIpoint center, PDIpoint from, PDIpoint to)
{
    // 4/3 · tan(angle / 4), from the chord and the sum of the radii.
    float reach = 4.0 / 3 * PDIlength(to - from) / (2 * stroke.halfWidth + PDIlength(to + from));
    PDIpoint start = center + from, end = center + to;
    bezierFlatten({.flatness = stroke.flatness,
                   .wantsNormal = false,
                   .emit = strokeArcPoint,
                   .context = &stroke},
                  stroke.toDevice(start), stroke.toDevice(start - PDIperpendicular(from) * reach),
                  stroke.toDevice(end + PDIperpendicular(to) * reach), stroke.toDevice(end));
}

// The radius halfway round an outer corner, also of a half circle.
PDIpoint bisector(const strokeState &stroke, PDIpoint from, PDIpoint to)
{
    return stroke.offsetOf(to - from);
}

// Around an outer corner: at most half a turn.
void strokeRoundArc(strokeState &stroke, PDIpoint center, PDIpoint from, PDIpoint to)
{
    add(stroke, {center + from});
    if (pixel_of(stroke, center + from) == pixel_of(stroke, center + to))
        return add(stroke, {center + to});
    if (PDIdot(from, to) < 0) {
        PDIpoint middle = bisector(stroke, from, to);
        add_short_arc(stroke, center, from, middle);
        from = middle;
    }
    add_short_arc(stroke, center, from, to);
}

// From the vertex to X. The segments must not run straight back.
PDIpoint miter_of(const strokePoint &vertex)
{
    PDIpoint sum = vertex.in + vertex.out;
    return sum * (2 * PDIdot(vertex.in, vertex.in) / PDIdot(sum, sum));
}

// The overlap of the two segments is cut away where both are long enough to cover it. Otherwise the
// outline goes in to the vertex and out again, which the non-zero rule fills just as well.
void join_inside(strokeState &stroke, const strokePoint &vertex, float room)
{
    auto [center, in, out, _] = vertex;
    PDIpoint miter = miter_of(vertex);
    // How far X lies along a segment, and how far the square end of the other one reaches along it.
    double needed = std::max<double>(PDIlength(miter - in), PDIcross(in, out) / stroke.halfWidth);
    if (needed < room)
        add(stroke, {center + miter});
    else
        add(stroke, {center + in, center, center + out});
}

void join_mitered(strokeState &stroke, const strokePoint &vertex)
{
    auto [center, in, out, _] = vertex;
    PDIpoint miter = miter_of(vertex);
    float square = PDIdot(miter, miter), bound = stroke.miterBound;
    bool is_bevelled_early = stroke.join != PDI_JOIN_MITER && square > bevelled_from * bound &&
                             square < bevelled_to * bound;
    if (square <= bound && !is_bevelled_early)
        return add(stroke, {center + miter});

    // How much of the way from each side to the tip is kept. The rule doesn't cut exactly at the
    // limit, and its origin isn't known.
    float kept = 0;
    float limit = std::sqrt(bound), half_way = PDIlength(miter - in) / 2;
    if (stroke.join == PDI_JOIN_MITERED && square > bound &&
        limit > half_way + least_cut_miter * stroke.halfWidth)
        kept = std::min(2 * (limit - half_way) / std::sqrt(square), 1.0f);
    add(stroke, {center + (in + (miter - in) * kept), center + (out + (miter - out) * kept)});
}

// With AnyPixelTouched, a notch between neighbouring pixels is closed.
void join_notched(strokeState &stroke, const strokePoint &vertex)
{
    PDIpoint from = vertex.point + vertex.in, to = vertex.point + vertex.out;
    if (gsGetPixelPlacement(stroke.state) == CenterPixel ||
        PDIdiffer(pixel_of(stroke, from), pixel_of(stroke, to), 1))
        add(stroke, {from, vertex.point, to});
    else
        add(stroke, {from, to});
}

void join_outside(strokeState &stroke, const strokePoint &vertex, PDIlineJoin join)
{
    auto [center, in, out, _] = vertex;
    switch (join) {
    case PDI_JOIN_MITER:
    case PDI_JOIN_MITERED:
    case PDI_JOIN_MITERED_BEVELED:
        return join_mitered(stroke, vertex);
    case PDI_JOIN_ROUND:
        return strokeRoundArc(stroke, center, in, out);
    case PDI_JOIN_TRIANGULAR:
        return add(stroke, {center + in, center + bisector(stroke, in, out), center + out});
    case PDI_JOIN_NOTCHED:
        return join_notched(stroke, vertex);
    default:
        return add(stroke, {center + in, center + out});
    }
}

}  // namespace

void strokeCap(strokeState &stroke, PDIlineCap cap, PDIpoint end, PDIpoint offset)
{
    if (stroke.halfWidth == 0)
        return add(stroke, {end});
    if (cap == PDI_CAP_ROUND && !stroke.inUserSpace && stroke.halfWidth < thinnest_round_cap)
        cap = PDI_CAP_SQUARE;

    PDIpoint tip = PDIperpendicular(offset);
    add(stroke, {end - offset});
    switch (cap) {
    case PDI_CAP_BUTT:
        // The end point is a vertex too, so that a wedge there has exactly the same edges.
        return add(stroke, {end, end + offset});
    case PDI_CAP_SQUARE:
        return add(stroke, {end - offset + tip, end + offset + tip, end + offset});
    case PDI_CAP_TRIANGLE:
        return add(stroke, {end + tip, end + offset});
    case PDI_CAP_ROUND:
        add_short_arc(stroke, end, -offset, tip);
        add_short_arc(stroke, end, tip, offset);
    }
}

void strokeJoin(strokeState &stroke, const strokePoint &vertex, float room)
{
    auto [center, in, out, is_in_curve] = vertex;
    if (in == out)
        return add(stroke, {center + in});

    PDIlineJoin join = is_in_curve ? PDI_JOIN_ROUND : stroke.join;
    float sine = PDIcross(in, out) / (stroke.halfWidth * stroke.halfWidth);
    if (sine > least_turn)
        join_inside(stroke, vertex, room);
    else if (sine < -least_turn)
        join_outside(stroke, vertex, join);
    else if (join == PDI_JOIN_ROUND && PDIdot(in, out) < 0)
        strokeRoundArc(stroke, center, in, out);
    else
        add(stroke, {center + in, center + out});
}
