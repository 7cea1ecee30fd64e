// Sets a stroke up, and walks the path to collect the vertices of each sub-path.
#include "interpreter/graphics/stroke/stroker.h"

#include "interpreter/graphics/curve/bezier.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/path/path.h"

namespace {

// In pixels.
constexpr float shortest_line = 0.001f, shortest_tangent = 0.0001f;
constexpr double pcl_hairline = 0.3;   // half widths below it become 0
constexpr float wide_half_width = 32;  // at 600 dpi
constexpr float wide_line_flatness = 0.15f;

constexpr std::uint32_t cap_bits = 3;  // of PDIdashEntry::cap

constexpr int most_points_in_one_polygon = 349;
constexpr int smallest_knot = 4, largest_knot = 17;  // points

// A piece of a curve is a sharp turn when its offsets differ by more than the angle with this
// cosine, or when they would cross within this many times their length.
constexpr float sharp_turn_cosine = 0.866f, sharp_turn_reach = 1.5f;

// Whether circles become ellipses.
bool matrixNotSimilar(const PDImatrix &m)
{
    PDIpoint x{m.a, m.b}, y{m.c, m.d};
    float margin = std::max({std::abs(m.a), std::abs(m.b), std::abs(m.c), std::abs(m.d)}) / 65536;
    return std::abs(PDIdot(x, y)) > margin || std::abs(PDIdot(x, x) - PDIdot(y, y)) > margin;
}

// A singular CTM strokes in device space. One that leaves the x axis no length takes its scale from
// the last regular one.
void choose_space(strokeState &stroke)
{
    PDImatrix m = stroke.CTM;
    stroke.inUserSpace = matrixNotSimilar(m) && matrixInvert(m, stroke.inverse) == PDI_OK;
    if (m.a == 0 && m.b == 0 && ctmInverseStatus(stroke.state) != PDI_OK)
        matrixInvert(stroke.state->transform.inverseCTM, m);
    stroke.scale = stroke.inUserSpace ? 1 : PDIlength({m.a, m.b});
}

// A knot is a path of a few points, all within the line's width of the first.
bool is_knot(const strokeState &stroke, const pathDescriptor &path)
{
    int count = path.pointCount();
    return count >= smallest_knot && count <= largest_knot && stroke.halfWidth > 1 &&
           std::none_of(path.start, path.stop, [&](PDIpoint point) {
               return PDIdiffer(point, *path.start, 2 * stroke.halfWidth);
           });
}

void choose_polygons(strokeState &stroke, const pathDescriptor &path)
{
    const PDIstate *state = stroke.state;
    if (gsGetDash(state).count > 0 || stroke.drawsOnlyDots)
        return;
    float device_half_width =
        stroke.halfWidth * (stroke.inUserSpace ? PDIlength({stroke.CTM.a, stroke.CTM.b}) : 1);
    auto [x_dpi, y_dpi] = state->CurrentDevice.resolution;
    // Grows with the resolution on purpose: at 1200 dpi, half as many pixels make a line wide.
    float weighted_half_width = (x_dpi + y_dpi) / 2 * device_half_width / 600;
    bool is_wide = path.pointCount() > 2 && weighted_half_width >= wide_half_width;

    stroke.isPerSegment =
        is_wide || is_knot(stroke, path) || path.pointCount() > most_points_in_one_polygon;
    if (is_wide && PDIisPCL(state))
        stroke.flatness = wide_line_flatness;
}

void set_up(strokeState &stroke, const pathDescriptor &path)
{
    const PDIlineAttributes &line = stroke.state->line;
    bool is_pcl5 = stroke.state->interpreter == PDI_PCL;
    stroke.cap = PDIlineCap(line.dash.entries[0].cap & cap_bits);
    stroke.join = PDIlineJoin(line.join);
    if (stroke.join == PDI_JOIN_NONE && stroke.cap == PDI_CAP_BUTT)
        stroke.join = PDI_JOIN_NOTCHED;
    if (stroke.join == PDI_JOIN_NONE && stroke.cap == PDI_CAP_ROUND)
        stroke.join = PDI_JOIN_ROUND;
    stroke.drawsLonePoints = is_pcl5 || stroke.cap == PDI_CAP_ROUND;
    stroke.drawsOnlyDots = line.dash.mode == PDI_DASH_ADAPTIVE && line.dash.count == 0;

    stroke.CTM = ctmGet(stroke.state);
    choose_space(stroke);
    stroke.halfWidth = stroke.scale * std::abs(line.width) / 2;
    if (is_pcl5 && !stroke.inUserSpace && stroke.halfWidth < pcl_hairline)
        stroke.halfWidth = 0;
    float longest_miter = stroke.halfWidth * line.miterLimit;
    stroke.miterBound = longest_miter * longest_miter;
    stroke.flatness = line.flatness;
    choose_polygons(stroke, path);
}

class path_walker {
public:
    explicit path_walker(strokeState &stroke) : stroke(stroke) {}
    void walk(const pathDescriptor &path);

private:
    PDIpoint offset_of(PDIpoint device_direction) const
    {
        return stroke.offsetOf(stroke.inUserSpace
                                   ? matrixTransformDistance(stroke.inverse, device_direction)
                                   : device_direction);
    }
    void begin_sub_path(PDIpoint point);
    void end_sub_path(bool is_closed);
    void add_line(PDIpoint to);
    void close(PDIpoint to);
    void add_curve(std::span<const PDIpoint> points);
    void strokeCurvePoint(PDIpoint point, PDIpoint normal);
    bool turns_sharply(const strokePoint &from, const strokePoint &to) const;

    strokeState &stroke;
    NFarray<strokePoint> vertices;
    PDIpoint start{}, current{};  // in device space
    bool is_drawn = false;
};

void path_walker::walk(const pathDescriptor &path)
{
    begin_sub_path(*path.start);
    for (pathSegment segment : path) {
        if (vertices.failed() || stroke.hasEnded())
            break;
        if (segment.kind() == PATH_MOVETO || segment.pseudo()) {
            end_sub_path(false);
            begin_sub_path(segment.end());
        } else if (segment.kind() == PATH_CURVETO) {
            add_curve(segment.points);
        } else if (segment.closes()) {
            close(segment.end());
        } else {
            add_line(segment.end());
        }
    }
    end_sub_path(false);
}

// These offsets orient the caps of a sub-path that stays a single point.
void path_walker::begin_sub_path(PDIpoint point)
{
    bool is_turned = stroke.state->interpreter == PDI_PCL && PDI1page.LongScanPaper;
    PDIpoint offset = is_turned ? PDIpoint{stroke.halfWidth, 0} : PDIpoint{0, stroke.halfWidth};
    vertices.clear();
    vertices.push({stroke.fromDevice(point), offset, offset});
    start = current = point;
    is_drawn = false;
}

void path_walker::end_sub_path(bool is_closed)
{
    stroke.hasFailed |= vertices.failed();
    if (!is_drawn || stroke.hasEnded())
        return;
    strokePiece sub_path{vertices, is_closed, is_closed};
    bool is_joined = is_closed;
    if (gsGetDash(stroke.state).count > 0)
        is_joined = strokeDashedSubPath(stroke, sub_path);
    else
        strokeSubPath(stroke, sub_path);
    if (is_joined)
        strokeClosingWedge(stroke, vertices);
}

void path_walker::add_line(PDIpoint to)
{
    is_drawn = true;
    if (!PDIdiffer(to, current, shortest_line))
        return;
    PDIpoint offset = offset_of(to - current);
    current = to;
    vertices.back().out = offset;
    vertices.push({stroke.fromDevice(to), offset, offset});
}

// In PCL 5 a closing line may miss the start, which leaves the sub-path open.
void path_walker::close(PDIpoint to)
{
    if (stroke.state->interpreter != PDI_PCL)
        to = start;
    add_line(to);
    end_sub_path(!PDIdiffer(to, start, shortest_line));
    begin_sub_path(current);
}

void path_walker::add_curve(std::span<const PDIpoint> points)
{
    is_drawn = true;
    auto ahead = std::ranges::find_if(
        points, [&](PDIpoint point) { return PDIdiffer(point, current, shortest_tangent); });
    if (ahead == points.end())
        return;
    vertices.back().out = offset_of(*ahead - current);

    auto add_point = [](void *context, PDIpoint point, PDIpoint normal) -> int {
        auto *walker = static_cast<path_walker *>(context);
        walker->strokeCurvePoint(point, normal);
        return walker->vertices.failed();
    };
    bezierFlatten(
        {.flatness = stroke.flatness, .wantsNormal = true, .emit = add_point, .context = this},
        current, points[0], points[1], points[2]);
    vertices.back().isInCurve = false;
    current = points[2];
}

// The offsets follow the curve's tangents. In a sharp turn that would twist the outline, and the
// piece is stroked as a straight line instead.
void path_walker::strokeCurvePoint(PDIpoint point, PDIpoint normal)
{
    strokePoint &previous = vertices.back();
    PDIpoint offset = normal == PDIpoint{} ? previous.out : offset_of(-PDIperpendicular(normal));
    strokePoint vertex{
        .point = stroke.fromDevice(point), .in = offset, .out = offset, .isInCurve = true};
    if (turns_sharply(previous, vertex)) {
        if (PDIdiffer(point, current, shortest_line))
            previous.out = offset_of(point - current);
        vertex.in = previous.out;
    }
    vertices.push(vertex);
    current = point;
}

bool path_walker::turns_sharply(const strokePoint &from, const strokePoint &to) const
{
    if (PDIdot(from.out, to.in) < sharp_turn_cosine * stroke.halfWidth * stroke.halfWidth)
        return true;
    PDIpoint chord = to.point - from.point;
    float reach = sharp_turn_reach * std::abs(PDIcross(from.out, to.in));
    return PDIcross(chord, from.out) < reach || PDIcross(chord, to.in) < reach;
}

}  // namespace

PDIresult strokePath(PDIstate *state, strokeConsumer consumer, const pathDescriptor &path)
{
    strokeState stroke{state, consumer};
    set_up(stroke, path);
    if (path.pointCount() > 0 && std::isfinite(stroke.halfWidth))
        path_walker(stroke).walk(path);
    return stroke.hasFailed ? PDI_LIMCHEK : PDI_OK;
}
