// polygon.h: the fill engine's own paths: straight lines in device space, with every sub-path
// closed.
#pragma once

#include <span>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/graphics/fill/pool.h"
#include "interpreter/graphics/fill/result.h"

struct PDIstate;
struct pathDescriptor;

enum NFoptype : std::int32_t { NF_MOVE = 1, NF_LINE };

struct NFsegment {
    PDIpoint point;
    NFoptype optype;

    bool operator==(const NFsegment &) const = default;
};

// All coordinates are finite. A path that lacked memory while it was built has failed().
struct NFpath {
    PDIbox box{};  // around all points, including those that were dropped again
    NFarray<NFsegment> segments;

    bool failed() const { return segments.failed(); }
    bool hasEdges() const { return segments.size() > 1; }

    // Calls visit(segments) for each sub-path of at least two points.
    template <class Visitor>
    void forEachSubPath(Visitor visit) const
    {
        const NFsegment *first = segments.begin();
        while (first != segments.end()) {
            const NFsegment *stop = first + 1;
            while (stop != segments.end() && stop->optype == NF_LINE)
                ++stop;
            if (stop - first > 1)
                visit(std::span{first, stop});
            first = stop;
        }
    }

    // Calls visit(from, to) for each line, the closing ones included.
    template <class Visitor>
    void forEachEdge(Visitor visit) const
    {
        forEachSubPath([&](std::span<const NFsegment> ring) {
            PDIpoint from = ring.back().point;
            for (const NFsegment &to : ring) {
                visit(from, to.point);
                from = to.point;
            }
        });
    }
};

// A move replaces a move that ends the path. A line on an empty path is a move.
void NFmoveTo(NFpath &path, PDIpoint to);
void NFlineTo(NFpath &path, PDIpoint to);

NFpath NFpathOfPoints(std::span<const PDIpoint> polygon);
NFpath NFpathOfBox(const PDIbox &box);
NFpath NFpathCopy(const NFpath &path);
bool NFpathEqual(const NFpath &a, const NFpath &b);

// Flattens the curves, except those outside the state's clip, which become their chords.
NFpath NFconvertPath(const PDIstate *state, const pathDescriptor &described);

// Removes repeated points, points in the middle of a horizontal or vertical line, a line back to
// the start of a sub-path, and a move that ends the path.
void NFpathSimplify(NFpath &path);

// Whether a simplified path is one upright rectangle, with coordinates compared in whole pixels or
// in 24.8 fixed point.
enum NFprecision { NF_WHOLE_PIXELS, NF_EXACT };
bool NFpathIsRectangle(const NFpath &path, NFprecision precision);

// Widens `box` by a pixel, and moves what lies outside onto its edges. Every point inside keeps its
// winding number.
void NFpreclip(NFpath &path, const PDIbox &box);

// Boxes include their edges.
constexpr bool NFboxContains(const PDIbox &outer, const PDIbox &inner)
{
    return inner.x0 >= outer.x0 && inner.y0 >= outer.y0 && inner.x1 <= outer.x1 &&
           inner.y1 <= outer.y1;
}

template <class T>
constexpr PDIboxOf<T> NFboxIntersection(const PDIboxOf<T> &a, const PDIboxOf<T> &b)
{
    return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

// Also true with a NaN.
template <class T>
constexpr bool NFboxIsEmpty(const PDIboxOf<T> &box)
{
    return !(box.x0 <= box.x1 && box.y0 <= box.y1);
}

constexpr PDIbox NFboxWidened(const PDIbox &box, float margin)
{
    return {box.x0 - margin, box.y0 - margin, box.x1 + margin, box.y1 + margin};
}

// `points` must not be empty.
constexpr PDIbox NFboxAround(std::span<const PDIpoint> points)
{
    PDIbox box{points[0].x, points[0].y, points[0].x, points[0].y};
    for (PDIpoint point : points)
        box.extend(point);
    return box;
}
