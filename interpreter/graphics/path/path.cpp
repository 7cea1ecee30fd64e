/*
 * Builds and measures the current path as two parallel runs, segment codes and device-space
 * points, in the slot that CurrentPath selects. Single segments go through append(), which checks
 * the range and the current point and makes room before put_segment() writes, so a refused segment
 * leaves the path as it was. User-space calls transform their points and hand them to the
 * device-space ones. Positions are indexes rather than pointers, because growing may move the
 * arrays. The path begins at base; what lies below belongs to a saved path.
 */
#include "interpreter/graphics/path/path.h"

#include <cfloat>
#include <cmath>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path_copy.h"

namespace {

constexpr std::uint8_t closing_line = PATH_CLOSURE | PATH_LINETO;
constexpr float closing_gap = 0.05f;  // pixels

const pathSlot &slot_of(const PDIstate *state)
{
    return state->path.slots[state->path.CurrentPath.slot];
}

bool is_empty(const PDIstate *state)
{
    return pathPointCount(state) == 0;
}

// The code of the last segment, or of one before it; 0 when there is none.
std::uint8_t code_from_end(const PDIstate *state, int back = 0)
{
    const pathPosition &path = state->path.CurrentPath;
    int index = path.stop.code - 1 - back;
    return index >= path.start.code ? slot_of(state).codes[index] : 0;
}

// Also true of a pseudo closing line: 0x32 without the pseudo bit is 0x22, which is closing_line.
bool is_closure(std::uint8_t code)
{
    return (code & ~PATH_PSEUDO) == closing_line;
}

bool draws_pseudo_lines(const PDIstate *state)
{
    return state->path.penFlags & PATH_PSEUDO;
}

PDIresult check_range(std::span<const PDIpoint> points)
{
    for (PDIpoint point : points)
        if (pathOverflows({point.x, point.y}))
            return PDI_OVERFLOW;
    return PDI_OK;
}

// One entry always stays spare. A space never holds more codes than points.
PDIresult make_room(PDIstate *state, int points)
{
    if (!state->path.slots)
        return PDI_NOPATHTABLE;
    // With a capacity of 100 and 98 points in use, one more fits (98 + 1 + 1 - 100 = 0); with 99
    // in use, one is missing and the space grows. A freed slot has capacity 0, so it ends in
    // pathGrow(), which returns PDI_NOPATHSPACE.
    int missing = state->path.CurrentPath.stop.point + points + 1 - slot_of(state).capacity;
    return missing > 0 ? pathGrow(state, missing) : PDI_OK;
}

void put_segment(PDIstate *state, std::uint8_t code, std::span<const PDIpoint> points)
{
    const pathSlot &slot = slot_of(state);
    pathPosition &path = state->path.CurrentPath;
    slot.codes[path.stop.code++] = code;
    for (PDIpoint point : points)
        slot.points[path.stop.point++] = point;

    // After a closing line the next segment starts at the point it returned to, so that point
    // opens the next sub-path.
    bool pseudo_line = code == (PATH_PSEUDO | PATH_LINETO);
    if (code == PATH_MOVETO || is_closure(code) || pseudo_line)
        path.subPathStart = path.stop.point - 1;
}

PDIresult append(PDIstate *state, std::uint8_t code, std::initializer_list<PDIpoint> points)
{
    if (PDIresult error = check_range(points))
        return error;
    if (code != PATH_MOVETO && is_empty(state))
        return PDI_NOCURPT;
    // Moves in a row share one entry: the new point overwrites the old, which needs no room and
    // adds no code.
    if (code == PATH_MOVETO && code_from_end(state) == PATH_MOVETO) {
        pathSetCurrentPoint(state, *points.begin());
        state->path.CurrentPath.subPathStart = state->path.CurrentPath.stop.point - 1;
        return PDI_OK;
    }
    if (PDIresult error = make_room(state, points.size()))
        return error;
    put_segment(state, code, points);
    return PDI_OK;
}

// Walks a copy of a path from its end, and appends each segment reversed.
class reverser {
public:
    // The last code is found by walking, since a descriptor doesn't hold the number of segments.
    // The copy must have at least one, or code stays null.
    reverser(PDIstate *state, const pathDescriptor &copy) : state(state), copy(copy)
    {
        for (auto segment = copy.begin(); segment != copy.end(); ++segment)
            code = segment.code;
        if (*code == PATH_MOVETO) {  // one that ends the path is left out
            --code;
            --point;
        }
    }

    // Move A, line B, line C, close becomes move C, line B, line A, close. The move to A made
    // first is replaced when the closing line is met, because the reversed outline starts at its
    // other end, C. The loop stops short of the first code, the opening move, which has no point
    // before it.
    PDIresult run()
    {
        PDIresult result = pathMoveTo(state, *point);
        for (; code > copy.opcodeArray && result == PDI_OK; --code)
            result = step_back();
        return result ? result : close_if_pending();
    }

private:
    PDIresult step_back()
    {
        std::uint8_t pseudo = *code & PATH_PSEUDO;
        if ((*code & PATH_KIND) == PATH_CURVETO) {
            // Goes back from the end of the curve to the point it started from, just before its
            // own three. The two control points swap places.
            point -= 3;
            return append(state, pseudo | PATH_CURVETO, {point[2], point[1], point[0]});
        }
        --point;
        if (*code != PATH_MOVETO && !is_closure(*code))
            return append(state, pseudo | PATH_LINETO, {*point});

        // A move or a closing line ends the sub-path being written, so the closure it is still
        // owed must come before the next move.
        if (PDIresult error = close_if_pending())
            return error;
        closure = is_closure(*code) ? *code : 0;
        return pathMoveTo(state, *point);
    }

    PDIresult close_if_pending()
    {
        return closure ? append(state, closure, {pathSubPathStart(state)}) : PDI_OK;
    }

    PDIstate *state;
    pathDescriptor copy;
    const std::uint8_t *code = nullptr;
    // This is the member copy, which is declared earlier and therefore already initialised.
    const PDIpoint *point = copy.stop - 1;
    std::uint8_t closure = 0;  // the code that will close the sub-path being written
};

}  // namespace

bool pathOverflows(std::initializer_list<float> values)
{
    // The test is negated so that NaN, which fails both comparisons, is refused. -FLT_MAX passes,
    // but FLT_MAX doesn't.
    for (float value : values)
        if (!(value >= -FLT_MAX && value < FLT_MAX)) {
            DBGwarn(DBGPDI, "variable overflow, coordinate is larger than FLT_MAX\n");
            return true;
        }
    return false;
}

void pathReset(PDIstate *state)
{
    pathPosition &path = state->path.CurrentPath;
    path.start = path.stop = path.base;
    path.subPathStart = path.base.point;
    // One below the first point means that no sub-path is marked.
    path.SubPathGlpm = path.base.point - 1;
    path.pathFlags = 0;
    path.pathSerial = state->path.pathSerialCounter;
    // Added as unsigned, so that the serial wraps round instead of overflowing.
    state->path.pathSerialCounter = static_cast<std::uint32_t>(path.pathSerial) + 1;
}

pathDescriptor pathGetDescriptor(const PDIstate *state)
{
    const pathPosition &path = state->path.CurrentPath;
    // The null pointers compare equal and so form an empty range. The slot table isn't touched, as
    // there may be none.
    if (is_empty(state))
        return {.serial = path.pathSerial, .flags = path.pathFlags};
    const pathSlot &slot = slot_of(state);
    return {slot.points + path.start.point, slot.points + path.stop.point,
            slot.codes + path.start.code, path.pathSerial, path.pathFlags};
}

void pathSetFlags(PDIstate *state, std::int32_t flags)
{
    state->path.CurrentPath.pathFlags |= flags;
}

int pathPointCount(const PDIstate *state)
{
    return state->path.CurrentPath.stop.point - state->path.CurrentPath.start.point;
}

PDIpoint pathCurrentPoint(const PDIstate *state)
{
    if (is_empty(state))
        return {};
    return slot_of(state).points[state->path.CurrentPath.stop.point - 1];
}

PDIresult pathCurrentPointUser(const PDIstate *state, PDIpoint &point)
{
    if (is_empty(state))
        return PDI_NOCURPT;
    point = pathCurrentPoint(state);
    return ctmInverseTransformPoint(state, point);
}

void pathSetCurrentPoint(PDIstate *state, PDIpoint point)
{
    if (!is_empty(state))
        slot_of(state).points[state->path.CurrentPath.stop.point - 1] = point;
}

PDIpoint pathSubPathStart(const PDIstate *state)
{
    if (is_empty(state))
        return {};
    return slot_of(state).points[state->path.CurrentPath.subPathStart];
}

void pathMarkSubPath(PDIstate *state)
{
    pathPosition &path = state->path.CurrentPath;
    path.SubPathGlpm = is_empty(state) ? path.start.point - 1 : path.subPathStart;
}

void pathRestoreSubPath(PDIstate *state)
{
    pathPosition &path = state->path.CurrentPath;
    DBGassert(path.SubPathGlpm >= path.start.point - 1 && path.SubPathGlpm < path.stop.point);
    // A mark of start - 1 was made while the path was empty; the sub-path start then stays as it
    // is.
    if (path.SubPathGlpm >= path.start.point)
        path.subPathStart = path.SubPathGlpm;
}

void PDIsetPenFlags(PDIstate *state, std::uint8_t flags)
{
    state->path.penFlags = flags;
}

std::uint8_t PDIgetPenFlags(const PDIstate *state)
{
    return state->path.penFlags;
}

PDIresult pathMoveTo(PDIstate *state, PDIpoint to)
{
    return append(state, PATH_MOVETO, {to});
}

PDIresult pathLineToDevice(PDIstate *state, PDIpoint to)
{
    if (is_empty(state) && draws_pseudo_lines(state))
        return pathMoveTo(state, to);
    return append(state, state->path.penFlags | PATH_LINETO, {to});
}

PDIresult pathCurveToDevice(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to)
{
    return append(state, state->path.penFlags | PATH_CURVETO, {control1, control2, to});
}

PDIresult pathRelativeMoveDevice(PDIstate *state, PDIpoint delta)
{
    return is_empty(state) ? PDI_NOCURPT : pathMoveTo(state, pathCurrentPoint(state) + delta);
}

PDIresult pathRelativeLineDevice(PDIstate *state, PDIpoint delta)
{
    return is_empty(state) ? PDI_NOCURPT : pathLineToDevice(state, pathCurrentPoint(state) + delta);
}

// The closing line stores the start point again, so that becomes the current point.
PDIresult pathClose(PDIstate *state)
{
    if (is_empty(state) || is_closure(code_from_end(state)))
        return PDI_OK;
    return append(state, state->path.penFlags | closing_line, {pathSubPathStart(state)});
}

PDIresult pathAddBox(PDIstate *state, const PDIbox &box)
{
    const PDIpoint points[] = {
        {box.x0, box.y0}, {box.x1, box.y0}, {box.x1, box.y1}, {box.x0, box.y1}, {box.x0, box.y0}};
    constexpr std::uint8_t codes[] = {PATH_MOVETO, PATH_LINETO, PATH_LINETO, PATH_LINETO,
                                      closing_line};
    return pathAppend(state, {std::begin(points), std::end(points), codes});
}

PDIresult pathAddRectangle(PDIstate *state)
{
    auto [x0, y0, x1, y1] = PDIRpageBox(state);
    return pathAddBox(state, {float(x0), float(y0), float(x1), float(y1)});
}

// Sub-path starts and marks are indexes, so they follow the points without a change.
void pathTranslateDevice(PDIstate *state, PDIpoint delta)
{
    const pathPosition &path = state->path.CurrentPath;
    for (int i = path.start.point; i < path.stop.point; ++i)
        slot_of(state).points[i] = slot_of(state).points[i] + delta;
}

PDIresult pathLineTo(PDIstate *state, PDIpoint to)
{
    to = ctmTransformPoint(state, to);
    return draws_pseudo_lines(state) ? pathLineToDevice(state, to) : pathMoveTo(state, to);
}

// The offset is transformed by itself and added to the device-space point, so the current point
// needn't be taken back to user space.
PDIresult pathRelative(PDIstate *state, PDIpoint delta)
{
    delta = ctmTransformDelta(state, delta);
    return draws_pseudo_lines(state) ? pathRelativeLineDevice(state, delta)
                                     : pathRelativeMoveDevice(state, delta);
}

PDIresult pathLineToUser(PDIstate *state, PDIpoint to)
{
    return pathLineToDevice(state, ctmTransformPoint(state, to));
}

PDIresult pathRelativeLine(PDIstate *state, PDIpoint delta)
{
    return pathRelativeLineDevice(state, ctmTransformDelta(state, delta));
}

PDIresult pathCurveTo(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to)
{
    // Tests the user-space values. append() tests the transformed ones again, as a finite value
    // may still overflow when scaled.
    if (PDIresult error = check_range({{control1, control2, to}}))
        return error;
    return pathCurveToDevice(state, ctmTransformPoint(state, control1),
                             ctmTransformPoint(state, control2), ctmTransformPoint(state, to));
}

PDIresult pathRelativeCurveTo(PDIstate *state, PDIpoint control1, PDIpoint control2, PDIpoint to)
{
    if (PDIresult error = check_range({{control1, control2, to}}))
        return error;
    // This is (0, 0) for an empty path, which append() then refuses with PDI_NOCURPT.
    PDIpoint from = pathCurrentPoint(state);
    return pathCurveToDevice(state, from + ctmTransformDelta(state, control1),
                             from + ctmTransformDelta(state, control2),
                             from + ctmTransformDelta(state, to));
}

// Range and room are settled for the whole path first, so a failure leaves no part of it behind,
// and the moves in the loop can ignore their results.
PDIresult pathAppend(PDIstate *state, const pathDescriptor &other)
{
    if (PDIresult error = check_range({other.start, other.stop}))
        return error;
    if (PDIresult error = make_room(state, other.pointCount()))
        return error;
    // Moves take the longer way so that one can replace a move that ends the current path.
    for (pathSegment segment : other)
        if (segment.code == PATH_MOVETO)
            pathMoveTo(state, segment.end());
        else
            put_segment(state, segment.code, segment.points);
    pathSetFlags(state, other.flags);
    return PDI_OK;
}

PDIresult pathReverse(PDIstate *state)
{
    if (pathPointCount(state) < 2)
        return PDI_OK;
    // Copied first, because the reversed path is written over the entries it would be read from.
    pathCopyRecord copy;
    if (PDIresult error = pathCopy(state, copy))
        return error;
    pathReset(state);
    return reverser{state, copy.descriptor}.run();
}

bool pathEndsAtSubPathStart(const PDIstate *state)
{
    // The sub-path needs two segments after its move, so a single curve that returns to its start
    // doesn't count.
    std::uint8_t last = code_from_end(state);
    if (pathPointCount(state) < 3 || is_closure(last) || last == PATH_MOVETO ||
        last == (PATH_PSEUDO | PATH_LINETO) || code_from_end(state, 1) == PATH_MOVETO)
        return false;
    // Each axis is tested by itself: gaps of 0.04 and -0.03 are close enough, while 0.06 on either
    // axis isn't.
    PDIpoint gap = pathCurrentPoint(state) - pathSubPathStart(state);
    return std::abs(gap.x) < closing_gap && std::abs(gap.y) < closing_gap;
}

pathExtent pathBounds(const PDIstate *state, bool withTrailingMove)
{
    pathDescriptor path = pathGetDescriptor(state);
    DBGassert(path.pointCount() > 0);
    pathExtent extent{.box = {path.start->x, path.start->y, path.start->x, path.start->y}};
    for (pathSegment segment : path) {
        // An operator and two numbers for each point make 3 for a move or line and 7 for a curve;
        // a closing line is 1. A path from pathAddBox() thus has 3 + 3 * 3 + 1 = 13. A move that
        // ends the path is counted even when the box leaves it out.
        extent.size += segment.closes() ? 1 : 1 + 2 * segment.points.size();
        if (segment.code == PATH_MOVETO && &segment.points.back() == path.stop - 1 &&
            !withTrailingMove)
            break;
        for (PDIpoint point : segment.points)
            extent.box.extend(point);
    }
    return extent;
}

PDIresult pathBoundsOrEmpty(const PDIstate *state, PDIbox &box)
{
    if (is_empty(state))
        return PDI_NOCURPT;
    box = pathBounds(state).box;
    return PDI_OK;
}

pathExtent pathBoundsWidened(const PDIstate *state, bool widen)
{
    pathExtent extent = pathBounds(state);
    if (widen) {
        // The reach along each device axis, whichever way the miter points.
        const PDImatrix &m = state->transform.CTM;
        // Half the longest miter, in user units. A width of 2 and a limit of 10 give 10; a CTM
        // that only scales by 3 makes that 30 pixels on each side. The sums of absolute values
        // cover every direction, but may be larger than needed under a rotation.
        float miter = state->line.width * state->line.miterLimit * 0.5f;
        float dx = miter * (std::abs(m.a) + std::abs(m.c));
        float dy = miter * (std::abs(m.b) + std::abs(m.d));
        PDIbox &box = extent.box;
        box = {box.x0 - dx, box.y0 - dy, box.x1 + dx, box.y1 + dy};
    }
    return extent;
}
