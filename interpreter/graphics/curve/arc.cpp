// An arc of angle θ becomes a cubic whose inner control points lie on the tangents at its ends, at
// 4/3 · tan(θ/4) times the radius. Arcs are cut at the multiples of 90 degrees, where points are
// exact.
#include "interpreter/graphics/curve/arc.h"

#include <algorithm>
#include <cmath>

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"

namespace {

constexpr double quarter_turn = 90, full_turn = 360;
constexpr double longest_sweep = 100 * full_turn;
constexpr float negligible = 1e-5f;

// end() takes back what was appended, unless its result is PDI_OK.
class path_transaction {
public:
    explicit path_transaction(PDIstate *state) : path(state->path.CurrentPath), before(path) {}

    PDIresult end(PDIresult result)
    {
        if (result != PDI_OK)
            path = before;
        return result;
    }

private:
    pathPosition &path;
    const pathPosition before;
};

// From the centre to the point of the circle at that angle.
PDIpoint radius_at(float radius, double degrees)
{
    if (std::fmod(degrees, quarter_turn) == 0)
        return PDItoReal(PDIdirectionVector(PDIturns(degrees / quarter_turn))) * radius;
    double angle = degrees * PDI_RADIANS_PER_DEGREE;
    return {float(radius * std::cos(angle)), float(radius * std::sin(angle))};
}

PDIresult arcSegment(PDIstate *state, PDIpoint center, float radius, double from, double to)
{
    float reach = 4.0 / 3 * std::tan((to - from) * PDI_RADIANS_PER_DEGREE / 4);
    PDIpoint start = radius_at(radius, from), end = radius_at(radius, to);
    return pathCurveTo(state, center + start + PDIperpendicular(start) * reach,
                       center + end - PDIperpendicular(end) * reach, center + end);
}

// `direction` is 1 towards greater angles, else -1.
PDIresult append_arc(PDIstate *state, PDIpoint center, float radius, float from, float to,
                     int direction)
{
    if (pathOverflows({center.x, center.y, radius, from, to}))
        return PDI_OVERFLOW;
    double sweep = direction * (double{to} - from);
    if (sweep < 0)
        sweep = std::fmod(std::fmod(sweep, full_turn) + full_turn, full_turn);
    if (sweep > longest_sweep)
        return PDI_OVERFLOW;

    // Angles count in the arc's direction from here on.
    double angle = direction * std::fmod(double{from}, full_turn), last = angle + sweep;
    path_transaction transaction{state};
    PDIpoint start = center + radius_at(radius, direction * angle);
    // An empty path begins at the arc: pathLineTo() is a pen-up movement. Else a line leads there.
    PDIresult result =
        pathPointCount(state) == 0 ? pathLineTo(state, start) : pathLineToUser(state, start);

    // An arc of no length is a curve too, except on an axis.
    bool has_more = sweep > 0 || std::fmod(angle, quarter_turn) != 0;
    while (has_more && result == PDI_OK) {
        double next = std::min((std::floor(angle / quarter_turn) + 1) * quarter_turn, last);
        result = arcSegment(state, center, radius, direction * angle, direction * next);
        angle = next;
        has_more = angle < last;
    }
    return transaction.end(result);
}

bool is_negligible(const PDIstate *state, PDIpoint delta)
{
    PDIpoint device = ctmTransformDelta(state, delta);
    return PDIdot(device, device) < negligible;
}

}  // namespace

PDIresult pathArc(PDIstate *state, PDIpoint center, float radius, float from, float to)
{
    return append_arc(state, center, radius, from, to, 1);
}

PDIresult pathArcN(PDIstate *state, PDIpoint center, float radius, float from, float to)
{
    return append_arc(state, center, radius, from, to, -1);
}

PDIresult pathArcTo(PDIstate *state, PDIpoint corner, PDIpoint to, float radius,
                    pathTangents &tangents)
{
    if (pathOverflows({corner.x, corner.y, to.x, to.y, radius}))
        return PDI_OVERFLOW;
    PDIpoint from;
    if (PDIresult error = pathCurrentPointUser(state, from))
        return error;
    if (is_negligible(state, from - corner) || is_negligible(state, to - corner)) {
        tangents = {from, to};
        return pathLineToUser(state, to);
    }

    PDIpoint back = PDIwithLength(from - corner, 1), onward = PDIwithLength(to - corner, 1);
    float cosine = std::clamp(PDIdot(back, onward), -1.0f, 1.0f);
    float sine = std::abs(PDIcross(back, onward));
    if (sine < negligible || 1 - cosine < negligible) {
        tangents = {corner, corner};
        return pathLineToUser(state, corner);
    }

    // When θ is the corner's angle, the arc turns by 180° - θ and begins at radius / tan(θ/2) from
    // the corner. The factor 4/3 · tan((180° - θ)/4) of its control points is the same as
    // 4/3 · (1 - sin(θ/2)) / cos(θ/2). `tangent` and `control` are distances from the corner.
    float tangent = radius * sine / (1 - cosine);
    float half_sine = std::sqrt((1 - cosine) / 2), half_cosine = sine / (2 * half_sine);
    float control = tangent - radius * 4 / 3 * (1 - half_sine) / half_cosine;
    tangents = {corner + back * tangent, corner + onward * tangent};

    path_transaction transaction{state};
    if (!is_negligible(state, from - tangents.first))
        if (PDIresult error = pathLineToUser(state, tangents.first))
            return error;
    return transaction.end(
        pathCurveTo(state, corner + back * control, corner + onward * control, tangents.second));
}
