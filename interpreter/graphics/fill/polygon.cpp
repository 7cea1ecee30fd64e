/*
 * Builds paths of straight lines and reworks them for filling. Points enter through append(),
 * which keeps them finite and grows the box, whether they come from a polygon, a box or a
 * described path whose curves are flattened on the way. Simplifying compacts the segments where
 * they lie and gives rings the form that the rectangle test expects, while preclipping builds a
 * new path for each axis it has to clamp. A lack of memory stays recorded in the path, so callers
 * test failed().
 */
#include "interpreter/graphics/fill/polygon.h"

#include <cfloat>
#include <cmath>

#include "interpreter/graphics/curve/bezier.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/graphics/fill/fixed.h"
#include "interpreter/graphics/path/path.h"

namespace {

constexpr float least_flatness = 0.2f;

// NaN is tested first because std::clamp would hand it back unchanged. Infinities become plus or
// minus FLT_MAX.
float finite(float value)
{
    return std::isnan(value) ? 0 : std::clamp(value, -FLT_MAX, FLT_MAX);
}

void append(NFpath &path, PDIpoint point, NFoptype optype)
{
    point = {finite(point.x), finite(point.y)};
    // The first point starts the box afresh; extending the zero box would stretch it to the
    // origin.
    if (path.segments.empty()) {
        path.box = {point.x, point.y, point.x, point.y};
        optype = NF_MOVE;
    }
    path.box.extend(point);
    path.segments.push({point, optype});
}

void drop_final_move(NFpath &path)
{
    if (!path.segments.empty() && path.segments.back().optype == NF_MOVE)
        path.segments.truncate(path.segments.end() - 1);
}

void pathFlattenCurve(const PDIstate *state, NFpath &path, const PDIpoint (&curve)[4])
{
    // A Bézier curve and its chord both lie within the box around the control points. If that box
    // misses the clip, swapping one for the other changes nothing inside the clip.
    if (NFclassifyBox(state->ClipRegion, NFboxAround(curve)) == NF_OUT)
        return NFlineTo(path, curve[3]);
    auto add_line = [](void *context, PDIpoint to, PDIpoint) -> int {
        auto *flat = static_cast<NFpath *>(context);
        NFlineTo(*flat, to);
        return flat->failed();
    };
    // A flatness of 0.05 is raised to 0.2, while 1.0 stays.
    bezierFlatten({.flatness = std::max(least_flatness, state->line.flatness),
                   .wantsNormal = false,
                   .emit = add_line,
                   .context = &path},
                  curve[0], curve[1], curve[2], curve[3]);
}

bool is_between(float before, float value, float after)
{
    // Strict at both ends: a line from 0 to 10 doesn't cross a limit of 10, so it isn't cut there.
    return (before < value && value < after) || (before > value && value > after);
}

// Whether a horizontal or vertical line runs on through `point`.
bool runs_through(PDIpoint before, PDIpoint point, PDIpoint after)
{
    if (before.x == point.x && point.x == after.x)
        return is_between(before.y, point.y, after.y);
    return before.y == point.y && point.y == after.y && is_between(before.x, point.x, after.x);
}

// Writes a ring to `first`, which may be where it lies, and returns its new end. At least two
// points stay: under AnyPixelTouched they paint a dot.
NFsegment *simplify_ring(std::span<const NFsegment> ring, NFsegment *first)
{
    NFsegment *stop = first;
    *stop++ = ring[0];
    // Writing never overtakes reading, since each point read adds at most one, and `next` is a
    // copy. With x = 0, 5, 10 on one row, the 5 is taken back when the 10 arrives.
    for (NFsegment next : ring.subspan(1)) {
        if (next.point == stop[-1].point)
            continue;
        if (stop - first > 1 && runs_through(stop[-2].point, stop[-1].point, next.point))
            --stop;
        *stop++ = next;
    }
    // All points were equal. The ring had at least two, so there is room for the second.
    if (stop - first == 1)
        *stop++ = {first->point, NF_LINE};
    else if (stop - first > 2 && stop[-1].point == first->point)
        --stop;
    return stop;
}

// Clamps one coordinate of a path. A line that crosses a limit is cut there first.
class axis_clamp {
public:
    axis_clamp(float PDIpoint::*along, float PDIpoint::*across, float low, float high)
        : along(along), across(across), low(low), high(high)
    {
    }

    NFpath apply(const NFpath &path)
    {
        path.forEachSubPath([&](std::span<const NFsegment> ring) {
            ring_start = result.segments.size();
            // Begins with the closing line, so that it is cut at the limits too.
            PDIpoint from = ring.back().point;
            for (const NFsegment &to : ring) {
                add_line(from, to.point);
                from = to.point;
            }
        });
        // Moves the result out, so one object serves for one path.
        return std::move(result);
    }

private:
    void add_line(PDIpoint from, PDIpoint to)
    {
        bool rises = from.*along < to.*along;
        // The limits are tried in the direction of travel, which keeps the cuts in order. Clamping
        // alone would bend the line: from (0, 0) to (20, 20) with a limit of 10, it would run to
        // (10, 20) without passing (10, 10).
        for (float limit : {rises ? low : high, rises ? high : low})
            if (is_between(from.*along, limit, to.*along))
                add_point(crossing(from, to, limit));
        to.*along = std::clamp(to.*along, low, high);
        add_point(to);
    }

    // Interpolates from the nearer end: the other may be so far away that all precision is lost.
    PDIpoint crossing(PDIpoint a, PDIpoint b, double limit) const
    {
        if (std::abs(b.*along - limit) < std::abs(a.*along - limit))
            std::swap(a, b);
        // The limit lies strictly between the ends, so the divisor isn't zero, and a double holds
        // differences that would overflow a float. From (0, 0) to (10, 20) with a limit of 8, the
        // ends are swapped, `part` is (8 - 10) / (0 - 10) = 0.2, and the other coordinate is 20 -
        // 0.2 * 20 = 16.
        double part = (limit - a.*along) / (double{b.*along} - a.*along);
        a.*across += part * (double{b.*across} - a.*across);
        // Set exactly, not computed, because add_point() compares with ==.
        a.*along = limit;
        return a;
    }

    // Where several points in a row lie on a limit, only the first and the last are kept.
    void add_point(PDIpoint point)
    {
        NFarray<NFsegment> &segments = result.segments;
        int count = segments.size() - ring_start;
        float value = point.*along;
        if ((value == low || value == high) && count > 1 && segments.back().point.*along == value &&
            segments.end()[-2].point.*along == value)
            segments.truncate(segments.end() - 1);
        append(result, point, count == 0 ? NF_MOVE : NF_LINE);
    }

    float PDIpoint::*const along, PDIpoint::*const across;
    const float low, high;
    NFpath result;
    int ring_start = 0;
};

}  // namespace

void NFmoveTo(NFpath &path, PDIpoint to)
{
    drop_final_move(path);
    append(path, to, NF_MOVE);
}

void NFlineTo(NFpath &path, PDIpoint to)
{
    append(path, to, NF_LINE);
}

NFpath NFpathOfPoints(std::span<const PDIpoint> polygon)
{
    NFpath path;
    path.segments.reserve(polygon.size());
    for (PDIpoint point : polygon)
        NFlineTo(path, point);
    return path;
}

NFpath NFpathOfBox(const PDIbox &box)
{
    return NFpathOfPoints(
        {{{box.x0, box.y0}, {box.x1, box.y0}, {box.x1, box.y1}, {box.x0, box.y1}}});
}

NFpath NFpathCopy(const NFpath &path)
{
    NFpath copy{.box = path.box};
    copy.segments.reserve(path.segments.size());
    for (const NFsegment &segment : path.segments)
        copy.segments.push(segment);
    return copy;
}

bool NFpathEqual(const NFpath &a, const NFpath &b)
{
    return std::ranges::equal(a.segments, b.segments);
}

NFpath NFconvertPath(const PDIstate *state, const pathDescriptor &described)
{
    NFpath path;
    PDIpoint current{};
    for (pathSegment segment : described) {
        std::span<const PDIpoint> points = segment.points;
        bool ends_path = points.data() + points.size() == described.stop;
        if (segment.kind() == PATH_CURVETO)
            pathFlattenCurve(state, path, {current, points[0], points[1], points[2]});
        else if (segment.kind() == PATH_LINETO)
            NFlineTo(path, points[0]);
        else if (!ends_path)  // a move at the path's end draws nothing
            NFmoveTo(path, points[0]);
        // A curve segment holds only three points; its start is the end of the segment before.
        current = segment.end();
    }
    return path;
}

void NFpathSimplify(NFpath &path)
{
    // Rings slide down over what was dropped. Sub-paths of one point aren't visited, so they
    // vanish as well. The box isn't shrunk.
    NFsegment *stop = path.segments.begin();
    path.forEachSubPath([&](std::span<const NFsegment> ring) { stop = simplify_ring(ring, stop); });
    path.segments.truncate(stop);
}

bool NFpathIsRectangle(const NFpath &path, NFprecision precision)
{
    constexpr int corners = 4;
    if (path.segments.size() != corners)
        return false;
    // In whole pixels, 10.2 and 10.9 both count as 10; in fixed point they differ.
    int shift = precision == NF_WHOLE_PIXELS ? FIX_SHIFT : 0;
    FIX x[corners], y[corners];
    for (int i = 0; i < corners; ++i) {
        if (i > 0 && path.segments[i].optype != NF_LINE)
            return false;
        x[i] = ftofix(path.segments[i].point.x) >> shift;
        y[i] = ftofix(path.segments[i].point.y) >> shift;
    }
    // The first line may be vertical or horizontal.
    return (x[0] == x[1] && x[2] == x[3] && y[1] == y[2] && y[0] == y[3]) ||
           (y[0] == y[1] && y[2] == y[3] && x[1] == x[2] && x[0] == x[3]);
}

void NFpreclip(NFpath &path, const PDIbox &box)
{
    PDIbox limits = NFboxWidened(box, 1);
    if (!path.failed() && (path.box.x0 < limits.x0 || path.box.x1 > limits.x1))
        path = axis_clamp(&PDIpoint::x, &PDIpoint::y, limits.x0, limits.x1).apply(path);
    // Looks at the box that the first clamp left, and at whether that clamp ran out of memory.
    if (!path.failed() && (path.box.y0 < limits.y0 || path.box.y1 > limits.y1))
        path = axis_clamp(&PDIpoint::y, &PDIpoint::x, limits.y0, limits.y1).apply(path);
}
