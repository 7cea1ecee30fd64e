// vector.h: points as vectors of the plane.
#pragma once

#include <cmath>

#include "interpreter/graphics/device/geometry.h"

constexpr PDIpoint operator*(PDIpoint v, float factor)
{
    return {v.x * factor, v.y * factor};
}

constexpr float PDIdot(PDIpoint a, PDIpoint b)
{
    return a.x * b.x + a.y * b.y;
}

// Positive when the shorter turn from `a` to `b` goes the way that leads from the x to the y axis.
constexpr float PDIcross(PDIpoint a, PDIpoint b)
{
    return a.x * b.y - a.y * b.x;
}

// A quarter turn that way.
constexpr PDIpoint PDIperpendicular(PDIpoint v)
{
    return {-v.y, v.x};
}

inline double PDIlength(PDIpoint v)
{
    return std::sqrt(double{v.x} * v.x + double{v.y} * v.y);
}

// A vector of no length stays as it is.
inline PDIpoint PDIwithLength(PDIpoint v, double length)
{
    double own = PDIlength(v);
    return own > 0 ? PDIpoint{float(v.x / own * length), float(v.y / own * length)} : v;
}

// Whether two points differ by more than `margin` in x or in y.
inline bool PDIdiffer(PDIpoint a, PDIpoint b, float margin)
{
    return std::abs(a.x - b.x) > margin || std::abs(a.y - b.y) > margin;
}
