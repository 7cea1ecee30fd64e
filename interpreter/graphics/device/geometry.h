// geometry.h: points, boxes and quarter turns. In device space y grows downward.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <numbers>

template <class T>
struct PDIpointOf {
    T x, y;

    bool operator==(const PDIpointOf &) const = default;
    PDIpointOf operator+(PDIpointOf other) const { return {x + other.x, y + other.y}; }
    PDIpointOf operator-(PDIpointOf other) const { return {x - other.x, y - other.y}; }
    PDIpointOf operator-() const { return {-x, -y}; }
};

using PDIpoint = PDIpointOf<float>;
using PDIdpoint = PDIpointOf<double>;
using PDIipoint = PDIpointOf<std::int32_t>;  // whole pixels, or 1/7200 inch

constexpr PDIpoint PDItoReal(PDIipoint point)
{
    return {static_cast<float>(point.x), static_cast<float>(point.y)};
}

constexpr double PDI_RADIANS_PER_DEGREE = std::numbers::pi / 180;

// In a box of whole pixels, x1 and y1 are the last ones inside or the first ones behind, depending
// on the function that takes or returns it.
template <class T>
struct PDIboxOf {
    T x0, y0, x1, y1;

    bool operator==(const PDIboxOf &) const = default;

    void extend(PDIpointOf<T> point)
    {
        x0 = std::min(x0, point.x);
        y0 = std::min(y0, point.y);
        x1 = std::max(x1, point.x);
        y1 = std::max(y1, point.y);
    }
};

using PDIbox = PDIboxOf<float>;
using PDIibox = PDIboxOf<std::int32_t>;

// Clockwise quarter turns.
enum PDIrotation : int { RotNone, RotRight, Rot180, RotLeft };

constexpr PDIrotation PDIturns(int quarterTurns)
{
    return static_cast<PDIrotation>(quarterTurns & 3);
}

// Whether the rotation exchanges width and height.
constexpr bool PDIisSideways(int rotation)
{
    return rotation & 1;
}

// Where the x axis points after the turn.
constexpr PDIipoint PDIdirectionVector(PDIrotation rotation)
{
    constexpr PDIipoint vectors[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    return vectors[rotation];
}

// The angle as traces print it, -90 to 180.
constexpr int PDIdegrees(int rotation)
{
    return rotation == RotLeft ? -90 : rotation * 90;
}

// Where a pixel lies after its image was turned. `turned` is the size of the image after the turn.
template <class T>
constexpr PDIpointOf<T> PDIturnPixel(PDIpointOf<T> p, PDIrotation rotation, PDIipoint turned)
{
    T right = turned.x - 1, bottom = turned.y - 1;
    switch (rotation) {
    case RotRight:
        return {right - p.y, p.x};
    case Rot180:
        return {right - p.x, bottom - p.y};
    case RotLeft:
        return {p.y, bottom - p.x};
    default:
        return p;
    }
}

constexpr PDIipoint PDIturnSize(PDIipoint size, int rotation)
{
    return PDIisSideways(rotation) ? PDIipoint{size.y, size.x} : size;
}

// Coordinates stay within this bound, so that the sum of a few cannot overflow.
constexpr std::int32_t PDI_COORDINATE_LIMIT = 1 << 28;

// Truncates toward zero and saturates at the limit above. NaN gives 0.
constexpr std::int32_t PDItoInt(double value)
{
    constexpr double limit = PDI_COORDINATE_LIMIT;
    return value == value ? static_cast<std::int32_t>(std::clamp(value, -limit, limit)) : 0;
}

// value * multiplier / divisor, with halves rounded away from zero.
constexpr std::int32_t PDIscaleRounded(std::int64_t value, int multiplier, int divisor)
{
    std::int64_t scaled = (value * multiplier + (value < 0 ? -divisor : divisor) / 2) / divisor;
    return std::clamp<std::int64_t>(scaled, -PDI_COORDINATE_LIMIT, PDI_COORDINATE_LIMIT);
}

// The display list takes coordinates of 16 bits.
using DEVCOORD = std::int16_t;
constexpr std::int32_t DEVCOORD_MAX = std::numeric_limits<DEVCOORD>::max();
