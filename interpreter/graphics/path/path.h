// path.h: the current path, which the languages build and then fill, stroke or clip with.
//
// Points are kept in device space: a later change of the CTM doesn't move them. Operations that
// append return PDI_NOCURPT when they need a current point and the path is empty, PDI_OVERFLOW for
// a coordinate that isn't finite, PDI_LIMCHEK without memory and PDI_NOPATHTABLE outside a job. The
// path is then unchanged.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <iterator>
#include <span>

#include "interpreter/graphics/path/path_space.h"

// One code for each segment. A curve has three points, the others one.
enum : std::uint8_t {
    PATH_MOVETO = 1,
    PATH_LINETO = 2,
    PATH_CURVETO = 3,
    PATH_KIND = 0x0f,     // mask of the three above
    PATH_PSEUDO = 0x10,   // bounds a fill or clip, but isn't stroked
    PATH_CLOSURE = 0x20,  // with PATH_LINETO: back to the start of the sub-path
};

// Flags of a whole path.
enum : std::int32_t {
    PATH_NO_COPY = 1,    // copies and strokes are refused
    PATH_CHARACTER = 2,  // a character outline
    PATH_FAST_FILL = 4,  // the fast character fill may be used
};

struct pathSegment {
    std::uint8_t code;
    std::span<const PDIpoint> points;

    int kind() const { return code & PATH_KIND; }
    bool closes() const { return code & PATH_CLOSURE; }
    bool pseudo() const { return code & PATH_PSEUDO; }
    PDIpoint end() const { return points.back(); }
};

// A view of a path, which is also the range of its segments. That of the current path is valid
// until the next allocation, or as long as a pathBusy exists and nothing is appended.
struct pathDescriptor {
    const PDIpoint *start, *stop;
    const std::uint8_t *opcodeArray;
    std::int32_t serial;  // each pathReset() gives the next path another
    std::int32_t flags;

    struct iterator {
        const PDIpoint *point, *stop;
        const std::uint8_t *code;

        std::size_t size() const { return (*code & PATH_KIND) == PATH_CURVETO ? 3 : 1; }
        pathSegment operator*() const { return {*code, {point, size()}}; }
        void operator++()
        {
            point += size();
            ++code;
        }
        // A segment that lacks points ends the path, too.
        bool operator==(std::default_sentinel_t) const
        {
            return point >= stop || size() > static_cast<std::size_t>(stop - point);
        }
    };

    iterator begin() const { return {start, stop, opcodeArray}; }
    std::default_sentinel_t end() const { return {}; }
    int pointCount() const { return stop - start; }
};

// Whether a value is too large for a path, or no number. Warns of it.
bool pathOverflows(std::initializer_list<float> values);

void pathReset(PDIstate *state);
pathDescriptor pathGetDescriptor(const PDIstate *state);
void pathSetFlags(PDIstate *state, std::int32_t flags);  // adds them

int pathPointCount(const PDIstate *state);
PDIpoint pathCurrentPoint(const PDIstate *state);  // (0, 0) when the path is empty
PDIresult pathCurrentPointUser(const PDIstate *state, PDIpoint &point);
void pathSetCurrentPoint(PDIstate *state, PDIpoint point);  // moves the last point, if there is one
PDIpoint pathSubPathStart(const PDIstate *state);

// Remember the start of the sub-path, and make it the start again.
void pathMarkSubPath(PDIstate *state);
void pathRestoreSubPath(PDIstate *state);

// With PATH_PSEUDO, lines start a sub-path of their own and may start an empty path.
void PDIsetPenFlags(PDIstate *state, std::uint8_t flags);  // 0 or PATH_PSEUDO
std::uint8_t PDIgetPenFlags(const PDIstate *state);

// Device space. A move replaces a move that ends the path.
PDIresult pathMoveTo(PDIstate *state, PDIpoint to);
PDIresult pathLineToDevice(PDIstate *state, PDIpoint to);
PDIresult pathCurveToDevice(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to);
PDIresult pathRelativeMoveDevice(PDIstate *state, PDIpoint delta);
PDIresult pathRelativeLineDevice(PDIstate *state, PDIpoint delta);
PDIresult pathClose(PDIstate *state);                      // an empty or closed path stays as it is
PDIresult pathAddBox(PDIstate *state, const PDIbox &box);  // as a closed sub-path
PDIresult pathAddRectangle(PDIstate *state);               // the box of the whole page
void pathTranslateDevice(PDIstate *state, PDIpoint delta);

// User space. pathLineTo() and pathRelative() are pen-up movements: moves, or pseudo lines while
// the pen flags hold PATH_PSEUDO. The three offsets of a relative curve share the current point.
PDIresult pathLineTo(PDIstate *state, PDIpoint to);
PDIresult pathRelative(PDIstate *state, PDIpoint delta);
PDIresult pathLineToUser(PDIstate *state, PDIpoint to);
PDIresult pathRelativeLine(PDIstate *state, PDIpoint delta);
PDIresult pathCurveTo(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to);
PDIresult pathRelativeCurveTo(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to);

// Appends a path that lies outside the current space, such as a copy.
PDIresult pathAppend(PDIstate *state, const pathDescriptor &other);

// Makes every sub-path run backwards, the last one first.
PDIresult pathReverse(PDIstate *state);

// Whether the sub-path has come back to within 0.05 pixels of its start without being closed.
bool pathEndsAtSubPathStart(const PDIstate *state);

struct pathExtent {
    PDIbox box;  // of all points, control points included
    int size;    // how many operators and numbers it takes to write the path
};

// The path must not be empty. The box leaves out a move that ends the path, unless it is asked for.
pathExtent pathBounds(const PDIstate *state, bool withTrailingMove = false);
PDIresult pathBoundsOrEmpty(const PDIstate *state, PDIbox &box);  // PDI_NOCURPT for an empty path
pathExtent pathBoundsWidened(const PDIstate *state, bool widen);  // by the longest possible miter
