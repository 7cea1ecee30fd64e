// The curve is halved (de Casteljau, t = 1/2) until both inner control points of a piece lie within
// the flatness of its chord.
#include "interpreter/graphics/curve/bezier.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int max_depth = 10;
constexpr float least_tangent = 0.0001f;
constexpr float least_chord = 0.001f;

bool is_between(float value, float a, float b, float margin)
{
    return value >= std::min(a, b) - margin && value <= std::max(a, b) + margin;
}

// The distance is measured across the chord's longer axis.
bool is_near_chord(bezierPoint point, bezierPoint from, bezierPoint to, float flatness)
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

bezierPoint middle(bezierPoint a, bezierPoint b)
{
    return {(a.x + b.x) * 0.5f, (a.y + b.y) * 0.5f};
}

bool differ(bezierPoint a, bezierPoint b, float least)
{
    return std::abs(a.x - b.x) > least || std::abs(a.y - b.y) > least;
}

bezierPoint normal_of(bezierPoint from, bezierPoint to)
{
    return {from.y - to.y, to.x - from.x};
}

bezierPoint end_normal(bezierPoint p0, bezierPoint p1, bezierPoint p2, bezierPoint p3, int depth)
{
    if (depth == 0 && differ(p0, p3, least_chord))
        return normal_of(p0, p3);
    for (bezierPoint before : {p2, p1, p0})
        if (differ(before, p3, least_tangent))
            return normal_of(before, p3);
    return {0, 0};
}

}  // namespace

int bezierFlatten(const bezierOperation &operation, bezierPoint p0, bezierPoint p1, bezierPoint p2,
                  bezierPoint p3, int depth)
{
    if (depth >= max_depth || (is_near_chord(p1, p0, p3, operation.flatness) &&
                               is_near_chord(p2, p0, p3, operation.flatness))) {
        bezierPoint normal =
            operation.wantsNormal ? end_normal(p0, p1, p2, p3, depth) : bezierPoint{0, 0};
        return operation.emit(operation.context, p3, normal);
    }
    bezierPoint p01 = middle(p0, p1);
    bezierPoint p12 = middle(p1, p2);
    bezierPoint p23 = middle(p2, p3);
    bezierPoint p012 = middle(p01, p12);
    bezierPoint p123 = middle(p12, p23);
    bezierPoint split = middle(p012, p123);
    if (int result = bezierFlatten(operation, p0, p01, p012, split, depth + 1))
        return result;
    return bezierFlatten(operation, split, p123, p23, p3, depth + 1);
}
