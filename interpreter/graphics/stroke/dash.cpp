// Cuts a sub-path into dashes.
//
// The elements of the pattern are on and off in turn, so a pattern with an odd count repeats after
// two rounds. Passing over whole periods changes neither the element nor what is left of it. That
// bounds the work: the dasher passes over the parts of a segment that lie outside the clip, and
// over a segment that has more dashes than the device could show, which is then drawn solid.
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/polygon.h"
#include "interpreter/graphics/stroke/stroker.h"

namespace {

// A boundary that lies this near behind a vertex is put at the vertex, unless it ends a dash of
// PCL 5.
constexpr double vertex_margin = 0.001;

// A segment is drawn solid when it has more elements for each pixel of its length than the first
// limit, or when its elements times the pen's reach (clamped to the range) exceed the second.
constexpr double elements_per_pixel = 4;
constexpr double most_painted_rows = 1 << 26;
constexpr double least_reach = 512, most_reach = 8192;

// A part of a segment, in fractions of its length. Empty unless `from` is less than `to`.
struct stretch {
    double from = 0, to = 1;

    // Keeps the part in which a coordinate that goes from `start` to `end` lies between `low` and
    // `high`.
    void limit(double start, double end, double low, double high)
    {
        if (start == end) {
            if (start < low || start > high)
                to = 0;  // nothing is left
            return;
        }
        double a = (low - start) / (end - start), b = (high - start) / (end - start);
        from = std::max(from, std::min(a, b));
        to = std::min(to, std::max(a, b));
    }
    double size() const { return std::max(to - from, 0.0); }
};

class dasher {
public:
    dasher(strokeState &stroke, const strokePiece &sub_path);
    bool run();

private:
    double length_of(int index) const
    {
        return std::max(0.0, double{dash.entries[index].length} * stroke.scale);
    }
    double dashed_length(const strokePoint &from, const strokePoint &to) const;
    void next_element();
    void apply_phase();
    bool is_on_at_end() const;
    bool reaches_boundary() const;
    void cross_boundary(const strokePoint &boundary);
    void walk_segment(const strokePoint &from, const strokePoint &to);
    stretch visible_part(PDIpoint from, PDIpoint to) const;
    void emit(bool end_closed);

    strokeState &stroke;
    const strokePiece &sub_path;
    const PDIdash &dash;
    double pattern_length = 0, period = 0;
    double pen_reach;  // how far a dash can paint from its segment, in pixels

    int element = 0;
    bool is_on = true, start_closed;
    double element_length;  // from the last boundary, or from the start
    double covered = 0;     // from there to the vertex ahead
    NFarray<strokePoint> piece;
};

dasher::dasher(strokeState &stroke, const strokePiece &sub_path)
    : stroke(stroke), sub_path(sub_path), dash(gsGetDash(stroke.state)),
      start_closed(sub_path.startClosed), element_length(length_of(0))
{
    for (int i = 0; i < dash.count; ++i)
        pattern_length += length_of(i);
    period = dash.count % 2 ? 2 * pattern_length : pattern_length;

    const PDImatrix &m = stroke.CTM;
    double stretching = stroke.inUserSpace ? PDIlength({m.a, m.b}) + PDIlength({m.c, m.d}) : 1;
    pen_reach = 2 * stroke.halfWidth * stretching + 1;
}

bool dasher::run()
{
    if (!(period > 0 && std::isfinite(period))) {
        strokeSubPath(stroke, sub_path);
        return true;
    }
    apply_phase();
    std::span<const strokePoint> points = sub_path.points;
    if (points.size() == 1) {
        if (is_on)
            strokeSubPath(stroke, sub_path);
        return is_on;
    }

    stroke.drawsLonePoints = true;
    strokePoint start{points[0].point, points[0].out, points[0].out};
    bool is_closed_in_dash = sub_path.endClosed && is_on && is_on_at_end();
    start_closed = start_closed && is_closed_in_dash;
    if (is_on)
        piece.push(start);
    // Elements that have no length, or next to none left, end at the start.
    for (int i = 0; i < 2 * dash.count && reaches_boundary(); ++i)
        cross_boundary(start);
    for (std::size_t i = 1; i < points.size() && !stroke.hasEnded(); ++i)
        walk_segment(points[i - 1], points[i]);
    if (is_on && covered > 0)
        emit(is_closed_in_dash);
    return is_closed_in_dash;
}

// The length of a segment, measured by the pattern. An adaptive pattern is squeezed until it fits a
// whole number of times.
double dasher::dashed_length(const strokePoint &from, const strokePoint &to) const
{
    double length = PDIlength(to.point - from.point);
    if (dash.mode == PDI_DASH_ADAPTIVE && std::abs(length - pattern_length) > vertex_margin)
        return std::ceil(length / pattern_length) * pattern_length;
    return length;
}

void dasher::next_element()
{
    element = (element + 1) % dash.count;
    element_length = length_of(element);
    is_on = !is_on;
}

// Only a dash that the phase cuts in two keeps the closed start. In PCL 5 and PCL XL, an element
// that the phase uses up exactly still comes first, with no length left.
void dasher::apply_phase()
{
    double phase = std::fmod(double{dash.phase} * stroke.scale, period);
    bool keeps_used_element = PDIisPCL(stroke.state);
    while (phase > 0 && (keeps_used_element ? element_length < phase : element_length <= phase)) {
        phase -= element_length;
        next_element();
    }
    if (phase > 0)
        element_length -= phase;
    start_closed = start_closed && phase > 0 && is_on;
}

bool dasher::is_on_at_end() const
{
    double distance = 0;
    for (std::size_t i = 1; i < sub_path.points.size(); ++i)
        distance += dashed_length(sub_path.points[i - 1], sub_path.points[i]);
    distance = std::fmod(distance + vertex_margin, period) - element_length;
    bool is_on_there = is_on;
    for (int i = element + 1; distance >= 0; ++i) {
        distance -= length_of(i % dash.count);
        is_on_there = !is_on_there;
    }
    return is_on_there;
}

bool dasher::reaches_boundary() const
{
    bool ends_exactly = is_on && stroke.state->interpreter == PDI_PCL;
    return covered >= element_length || (!ends_exactly && element_length - covered < vertex_margin);
}

void dasher::cross_boundary(const strokePoint &boundary)
{
    piece.push(boundary);
    if (is_on)
        emit(false);
    covered = std::max(covered - element_length, 0.0);
    next_element();
}

// The point that has the fraction `remaining` of the segment still ahead. Interpolates from the
// nearer end, so that a boundary at a vertex is exact.
strokePoint boundary_at(const strokePoint &from, const strokePoint &to, double remaining)
{
    PDIpoint way = to.point - from.point;
    PDIpoint point =
        remaining < 0.5 ? to.point - way * remaining : from.point + way * (1 - remaining);
    PDIpoint offset = to.in + (from.out - to.in) * remaining;
    return {point, offset, offset};
}

void dasher::walk_segment(const strokePoint &from, const strokePoint &to)
{
    double length = dashed_length(from, to);
    if (!std::isfinite(length))
        return;
    covered += length;

    PDIpoint start = stroke.toDevice(from.point), end = stroke.toDevice(to.point);
    stretch visible = visible_part(start, end);
    double elements = visible.size() * length / pattern_length * dash.count;
    double most = std::min(most_painted_rows / std::clamp(pen_reach, least_reach, most_reach),
                           elements_per_pixel * (visible.size() * PDIlength(end - start) + 1));
    bool is_too_fine = !(elements <= most);  // also for NaN

    // The count, with a few rounds to spare, ends the loop when `covered` is so large that
    // subtracting an element leaves it as it is.
    int boundaries_left = PDItoInt(is_too_fine ? 0 : elements) + 8 * dash.count;
    for (; boundaries_left > 0 && reaches_boundary() && !stroke.hasEnded(); --boundaries_left) {
        double remaining =
            length > 0 ? std::clamp((covered - element_length) / length, 0.0, 1.0) : 0;
        cross_boundary(boundary_at(from, to, remaining));
        // In a segment that is drawn solid, the first dash reaches into the last period.
        bool skips_to_last_period = is_too_fine ? is_on : 1 - remaining > visible.to;
        double hidden_ahead = covered - (1 - visible.from) * length;
        if (skips_to_last_period)
            covered = std::fmod(covered, period);
        else if (hidden_ahead > period)
            covered -= std::min(hidden_ahead - std::fmod(hidden_ahead, period), covered);
    }
    if (covered > period + element_length)
        covered = std::fmod(covered, period);
    if (is_on)
        piece.push(to);
}

stretch dasher::visible_part(PDIpoint from, PDIpoint to) const
{
    stretch part;
    PDIbox clip;
    if (stroke.consumer != strokeFillOutline || clipDeviceBox(stroke.state, clip) != PDI_OK)
        return part;
    part.limit(from.x, to.x, clip.x0 - pen_reach, clip.x1 + 1 + pen_reach);
    part.limit(from.y, to.y, clip.y0 - pen_reach, clip.y1 + 1 + pen_reach);
    return part.from < part.to ? part : stretch{0, 0};
}

void dasher::emit(bool end_closed)
{
    stroke.hasFailed |= piece.failed();
    if (!stroke.hasFailed)
        strokeSubPath(stroke, {piece, start_closed, end_closed});
    start_closed = false;
    piece.clear();
}

}  // namespace

bool strokeDashedSubPath(strokeState &stroke, const strokePiece &subPath)
{
    return dasher(stroke, subPath).run();
}
