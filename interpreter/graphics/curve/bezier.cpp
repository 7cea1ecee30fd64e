// The curve is halved (de Casteljau, t = 1/2) until both inner control points of a piece lie within
// the flatness of its chord.
#include "interpreter/graphics/curve/bezier.h"

#include <algorithm>
#include <cmath>

#include "interpreter/graphics/curve/vector.h"

namespace {

constexpr int max_depth = 10;
constexpr float least_tangent = 0.0001f;
constexpr float least_chord = 0.001f;

bool is_between(float value, float a, float b, float margin)
{
    return value >= std::min(a, b) - margin && value <= std::max(a, b) + margin;
}

// The distance is measured across the chord's longer axis.
bool is_near_chord(PDIpoint point, PDIpoint from, PDIpoint to, float flatness)
{
    if (!is_between(point.x, from.x, to.x, flatness) ||
        !is_between(point.y, from.y, to.y, flatness))
        return false;
    float dx = to.x - from.x;
    float dy = to.y - from.y;
    if (dx == 0 && dy == 0)
        return true;
    float x = point.x - from.x;
    float y = point.y - from.y;
    float distance = std::abs(dy) <= std::abs(dx) ? y - x * dy / dx : x - y * dx / dy;
    return std::abs(distance) <= flatness;
}

PDIpoint middle(PDIpoint a, PDIpoint b)
{
    return (a + b) * 0.5f;
}

// A curve that was never halved is drawn as its chord, and has the chord's normal.
PDIpoint end_normal(PDIpoint p0, PDIpoint p1, PDIpoint p2, PDIpoint p3, int depth)
{
    if (depth == 0 && PDIdiffer(p0, p3, least_chord))
        return PDIperpendicular(p3 - p0);
    for (PDIpoint before : {p2, p1, p0})
        if (PDIdiffer(before, p3, least_tangent))
            return PDIperpendicular(p3 - before);
    return {0, 0};
}

}  // namespace

int bezierFlatten(const bezierOperation &operation, PDIpoint p0, PDIpoint p1, PDIpoint p2,
                  PDIpoint p3, int depth)
{
    if (depth >= max_depth || (is_near_chord(p1, p0, p3, operation.flatness) &&
                               is_near_chord(p2, p0, p3, operation.flatness))) {
        PDIpoint normal =
            operation.wantsNormal ? end_normal(p0, p1, p2, p3, depth) : PDIpoint{0, 0};
        return operation.emit(operation.context, p3, normal);
    }
    PDIpoint p01 = middle(p0, p1);
    PDIpoint p12 = middle(p1, p2);
    PDIpoint p23 = middle(p2, p3);
    PDIpoint p012 = middle(p01, p12);
    PDIpoint p123 = middle(p12, p23);
    PDIpoint split = middle(p012, p123);
    if (int result = bezierFlatten(operation, p0, p01, p012, split, depth + 1))
        return result;
    return bezierFlatten(operation, split, p123, p23, p3, depth + 1);
}
