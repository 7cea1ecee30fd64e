// geometry.h: boxes of device pixels, and the arithmetic of cells that repeat over the page.
#pragma once

#include <algorithm>

// All four edges are inclusive.
struct DLbox {
    int xMin;
    int yMin;
    int xMax;
    int yMax;

    static constexpr DLbox ofSize(int left, int top, int width, int height)
    {
        return {left, top, left + width - 1, top + height - 1};
    }

    constexpr bool empty() const { return xMin > xMax || yMin > yMax; }
    constexpr int width() const { return xMax - xMin + 1; }
    constexpr int height() const { return yMax - yMin + 1; }

    constexpr DLbox operator&(const DLbox &other) const
    {
        return {std::max(xMin, other.xMin), std::max(yMin, other.yMin), std::min(xMax, other.xMax),
                std::min(yMax, other.yMax)};
    }
    constexpr bool operator==(const DLbox &) const = default;
};

// The remainder from 0 to period - 1, also of a negative value.
template <class T>
constexpr int DLfloorMod(T value, int period)
{
    int rest = static_cast<int>(value % period);
    return rest < 0 ? rest + period : rest;
}

constexpr int DLfloorDiv(int value, int period)
{
    return (value - DLfloorMod(value, period)) / period;
}
