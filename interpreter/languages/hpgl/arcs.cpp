#include "interpreter/languages/hpgl/arcs.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/hpgl/scaling.h"

namespace {

constexpr float least_chord = 0.5f;
constexpr float infinity = GL_NUMBER_LIMIT;  // the largest coordinate

// Three points count as a line below this cross product, and when the centre of their circle is
// farther away than so many times the distance of the first two.
constexpr double least_determinant = 7.012859e-7, farthest_center = 2500;

// Chords that stray less than half a pixel from a small circle.
constexpr struct {
    int diameter;  // at most, in pixels
    float chord;
} coarse_chords[] = {{15, 40}, {64, 20}, {115, 15}, {261, 10}, {535, 7}};

// The chord angle as one from 0 to 180 degrees.
float folded(float chord)
{
    return std::abs(std::remainder(chord, 360));
}

// Chords above the default are taken as they are. Whether a small circle gets coarse ones depends
// on the offsets of the user scale: there is no geometrical reason, but plots are to come out that
// way.
float chord_for(float radius, float chord)
{
    if (chord > GL_DEFAULT_CHORD)
        return chord;
    float offset_x = std::abs(GL2data.scale.tx), offset_y = std::abs(GL2data.scale.ty);
    if (offset_x < 0.3f * offset_y || offset_x > 1.7f * offset_y)
        for (auto coarse : coarse_chords)
            if (PDItoInt(2 * std::abs(radius) / GL2data.flatness) <= coarse.diameter)
                return coarse.chord;
    return chord == 0 ? GL_DEFAULT_CHORD : std::max(chord, least_chord);
}

// With the intermediate point outside the other two, the arc is the rest of their line.
void GLcollinearArc(PDIpoint start, PDIpoint middle, PDIpoint end)
{
    if (PDIdot(middle - start, end - middle) > 0) {
        GLplotSegment(middle);
    } else if (middle != start && middle != end && start != end) {
        PDIpoint way = end - start;
        PDIpoint far = way * (infinity / std::max(std::abs(way.x), std::abs(way.y)));
        GLplotSegment(start - far);
        bool was_down = std::exchange(GL2data.penState, false);
        GLplotSegment(end + far);
        GL2data.penState = was_down;
    }
    GLplotSegment(end);
}

// Whether the arc between two points strays less than about a pixel from their chord.
//
// It strays by s, where h * h = s * (2 * a + s): h is half the chord, and a the length of the
// apothem, from the centre to the chord. 2 * a is estimated from the apothem's longer and shorter
// side, without a square root.
bool is_flat(PDIpoint center, PDIpoint from, PDIpoint to)
{
    PDIpoint apothem = center - (from + to) * 0.5f, half_chord = (to - from) * 0.5f;
    auto [shorter, longer] = std::minmax({std::abs(apothem.x), std::abs(apothem.y)});
    float pixel = GL2data.flatness;
    return PDIdot(half_chord, half_chord) < (2 * longer + shorter + pixel) * pixel;
}

// A negative tolerance asks for the default, and for chords even where the arc is flat.
void GLarcThreePoint(PDIpoint start, PDIpoint middle, PDIpoint end, float tolerance)
{
    float chord = tolerance < 0 ? GL_DEFAULT_CHORD : folded(tolerance);
    if (!PDIdiffer(start, end, std::max(GL_EPSILON, 2 * GL_EPSILON * GL2data.flatness))) {
        PDIpoint center = (end + middle) * 0.5f;
        if (!PDIdiffer(end, middle, GL_EPSILON))
            return GLplotSegment(end);
        return GLarcSegments(center, 360, GLangleOf(end - center), PDIlength(end - center), chord);
    }
    if (!PDIdiffer(middle, end, std::min(0.5f, GL2data.flatness)))
        middle = end;

    // The centre lies on the perpendicular bisector of the first chord, `t` chords from it.
    PDIpoint first = middle - start, second = end - middle;
    double determinant = double{first.x} * second.y - double{first.y} * second.x;
    double t = std::abs(determinant) < least_determinant
                   ? infinity
                   : PDIdot(end - start, second) / (2 * determinant);
    if (!(std::abs(t) <= farthest_center))  // also when t is not a number
        return GLcollinearArc(start, middle, end);
    PDIpoint center = start + first * 0.5f + PDIperpendicular(first) * t;

    if (tolerance >= 0 && is_flat(center, start, middle) && is_flat(center, middle, end)) {
        GLplotSegment(middle);
        return GLplotSegment(end);
    }
    float from = GLangleOf(start - center), sweep = GLangleOf(end - center) - from;
    if ((sweep > 0) != (determinant > 0))
        sweep += determinant > 0 ? 360 : -360;
    GLarcSegments(center, sweep, from, PDIlength(start - center), chord);
}

PDIpoint base_of(GLplottingMode mode)
{
    return mode == MODE_RELATIVE ? GLpenPositionUser() : PDIpoint{};
}

// A negative chord angle counts as the least one in AA. AR ignores its sign.
template <GLplottingMode mode>
GLresult arc(const GLparams &params)
{
    float chord = params.real(3, GL_DEFAULT_CHORD);
    GLpolygonResume();
    GLarcCenter(base_of(mode) + params.point(0), params.real(2),
                mode == MODE_ABSOLUTE ? std::max(chord, least_chord) : chord);
    return GL_OK;
}

template <GLplottingMode mode>
GLresult three_point_arc(const GLparams &params)
{
    GLpolygonResume();
    GLarcThreePoint(GLpenPositionUser(), base_of(mode) + params.point(0),
                    base_of(mode) + params.point(2), params.real(4, GL_DEFAULT_CHORD));
    return GL_OK;
}

// A closed figure of its own round the pen, which may be up. A negative chord angle counts one
// degree less, and isn't folded.
GLresult GLcircle(const GLparams &params)
{
    float radius = params.real(0), chord = params.real(1, GL_DEFAULT_CHORD);
    if (radius == 0)
        return GL_OUT_OF_RANGE;
    chord = chord >= 0 ? folded(chord) : std::clamp(std::fmod(-chord, 360.0f) - 1, 0.0f, 180.0f);

    GLpolygonCloseFigure();
    PDIpoint pen = GLpenPosition(), center = GLpenPositionUser();
    GLmoveToDevice(GLuserToDevice(GLpointOnCircle(center, radius, 0)));
    bool was_down = std::exchange(GL2data.penState, true);
    GLarcSegments(center, 360, 0, radius, chord);
    GLcloseSubpath();
    GL2data.penState = was_down;
    GLplacePen(pen);
    return GL_OK;
}

constexpr GLcommand commands[] = {
    {"AA", "xxr,r", arc<MODE_ABSOLUTE>, GL_IN_POLYGON},
    {"AR", "xx,r,r", arc<MODE_RELATIVE>, GL_IN_POLYGON},
    {"AT", "xxxx,r", three_point_arc<MODE_ABSOLUTE>, GL_IN_POLYGON},
    {"RT", "xxxx,r", three_point_arc<MODE_RELATIVE>, GL_IN_POLYGON},
    {"CI", "x,r", GLcircle, GL_IN_POLYGON},
};

}  // namespace

const GLcommandTable GLarcCommands = commands;

float GLangleOf(PDIpoint direction)
{
    return std::atan2(double{direction.y}, double{direction.x}) / PDI_RADIANS_PER_DEGREE;
}

PDIpoint GLpointOnCircle(PDIpoint center, float radius, double angle)
{
    double radians = std::fmod(angle, 360) * PDI_RADIANS_PER_DEGREE;
    return {float(center.x + radius * std::cos(radians)),
            float(center.y + radius * std::sin(radians))};
}

void GLarcSegments(PDIpoint center, float sweep, float start, float radius, float chord)
{
    int count = std::max(PDItoInt(std::ceil(std::abs(sweep) / chord_for(radius, chord))), 1);
    for (int i = 1; i <= count; ++i)
        GLplotSegment(GLpointOnCircle(center, radius, start + double{sweep} * i / count));
}

void GLarcCenter(PDIpoint center, float sweep, float chord)
{
    GL2data.dotPending = false;
    PDIpoint spoke = GLpenPositionUser() - center;
    chord = folded(chord);
    if (spoke != PDIpoint{})
        GLarcSegments(center, sweep, GLangleOf(spoke), PDIlength(spoke), chord == 0 ? 1 : chord);
}
