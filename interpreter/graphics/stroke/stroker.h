// stroker.h: turns a path into the polygons that make up its wide line.
//
// Each sub-path becomes a list of vertices with offsets: vectors of half the line's width, across
// the segments. The outline runs along the vertices plus their offsets, around the end, and back
// along the vertices minus their offsets:
//
//            +------------------+ join
//        cap |  o-------------o |          o  vertex
//            +--------------+ | |
//                           | o |
//                           +---+ cap
//
// A CTM that keeps circles round is left out of this, and the outline is made in device space. With
// any other the pen is an ellipse, so the outline is made in user space and mapped afterwards.
// "Stroke space" is whichever of the two is in use. Curves are always flattened in device space.
#pragma once

#include <span>

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/graphics_state.h"
#include "interpreter/graphics/device/matrix.h"
#include "interpreter/graphics/fill/pool.h"
#include "interpreter/graphics/stroke/stroke.h"

struct pathDescriptor;

// Takes one polygon, in device space. Any result but PDI_OK ends the stroke.
using strokeConsumer = PDIresult (*)(PDIstate *state, std::span<const PDIpoint> polygon);

// The consumer that paints. With this one the stroker leaves out dashes beyond the clip, and paints
// rectangles itself.
PDIresult strokeFillOutline(PDIstate *state, std::span<const PDIpoint> polygon);

// `path` must stay valid while the consumer runs. PDI_LIMCHEK for every failure.
PDIresult strokePath(PDIstate *state, strokeConsumer consumer, const pathDescriptor &path);

// A vertex, in stroke space.
struct strokePoint {
    PDIpoint point;
    PDIpoint in, out;  // the offsets of the segments that arrive and leave
    bool isInCurve;    // between two pieces of a flattened curve, which are always joined round
};

// A sub-path, or one dash of it. A closed end gets no cap.
struct strokePiece {
    std::span<const strokePoint> points;
    bool startClosed, endClosed;
};

// The working record of one stroke. A failure is noted in it, and makes further work do nothing.
struct strokeState {
    PDIstate *state;
    strokeConsumer consumer;

    bool inUserSpace;
    PDImatrix CTM, inverse;
    float scale;  // from user space to stroke space

    float halfWidth;   // in stroke space
    float miterBound;  // the square of the longest distance from a vertex to its miter's tip
    float flatness;
    PDIlineCap cap;
    PDIlineJoin join;

    bool drawsLonePoints;  // a piece of a single vertex shows its two caps
    bool drawsOnlyDots;    // at the vertices: an adaptive line type without dashes
    bool isPerSegment;     // each segment and each join is a polygon of its own

    NFarray<PDIpoint> outline;  // the polygon that is being built
    bool hasFailed, isCancelled;

    bool hasEnded() const { return hasFailed || isCancelled; }

    PDIpoint toDevice(PDIpoint point) const
    {
        return inUserSpace ? matrixTransformPoint(CTM, point) : point;
    }
    PDIpoint fromDevice(PDIpoint point) const
    {
        return inUserSpace ? matrixTransformPoint(inverse, point) : point;
    }

    // The offset of a segment that runs in this direction of stroke space.
    PDIpoint offsetOf(PDIpoint direction) const
    {
        return PDIwithLength(PDIperpendicular(direction), halfWidth);
    }
};

// outline.cpp: these make whole polygons. The wedge joins the end of a closed sub-path to its
// start.
void strokeSubPath(strokeState &stroke, const strokePiece &piece);
void strokeClosingWedge(strokeState &stroke, std::span<const strokePoint> points);

// dash.cpp: outlines the dashes of a sub-path. Returns whether it is closed within a dash.
bool strokeDashedSubPath(strokeState &stroke, const strokePiece &subPath);

// corners.cpp: these add to the outline. A cap leads from `end` - `offset` to `end` + `offset`,
// around the start of a segment with that offset.
void strokeCap(strokeState &stroke, PDIlineCap cap, PDIpoint end, PDIpoint offset);

// Leads from the vertex plus its `in` to the vertex plus its `out`. `room` is the length of the
// shorter of the two segments.
void strokeJoin(strokeState &stroke, const strokePoint &vertex, float room);
