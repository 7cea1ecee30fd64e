/*
 * Turns the commands for user coordinates into the matrices that the rest of HP-GL/2 draws with.
 * IP, IR, SC and RO store their settings in GL2data, and GLapplyScaling() then rebuilds the
 * matrices and the clip from there; IW renews only the clip, and AC only the pattern anchor. A new
 * rotation also needs GLapplyAnchorCorner(), once the matrices are done. The handlers stroke the
 * pending path before they change anything, because the matrix that strokes run under is about to
 * be replaced.
 */
#include "interpreter/languages/hpgl/scaling.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/fills.h"
#include "interpreter/languages/hpgl/frame.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

// Far from the origin, P1 and P2 can be the same floats though they were set apart.
constexpr float least_factor = 1e-6f;

PDIpoint times(PDIpoint a, PDIpoint b)
{
    return {a.x * b.x, a.y * b.y};
}

// The frame stores its sizes without RO: a plot of 1000 by 800 measures 800 by 1000 along the axes
// at 90 degrees.
PDIpoint along_rotated_axes(PDIpoint size)
{
    return PDIisSideways(GL2data.rotation / 90) ? PDIpoint{size.y, size.x} : size;
}

// The matrix of RO: the origin goes round the corners of the plot, counter-clockwise.
PDImatrix GLrotateCTM()
{
    auto [width, height] = GL2data.frame.hardClip;
    switch (GL2data.rotation) {
    case 90:
        // (x, y) goes to (width - y, x), so the origin lands at (width, 0).
        return {0, 1, -1, 0, width, 0};
    case 180:
        return {-1, 0, 0, -1, width, height};
    case 270:
        return {0, -1, 1, 0, 0, height};
    default:
        return {};
    }
}

// The result takes scaleP1 to P1. The user range mustn't be zero in the types that divide by it;
// scale() rejects such ranges.
PDImatrix scale_matrix(const GLscaling &sc, PDIpoint p1, PDIpoint p2)
{
    PDIpoint plotter = p2 - p1, user = sc.scaleP2 - sc.scaleP1, factor = sc.scaleP2;
    // The distance can be 0 although GLsetP1P2() adds 1, since 16777216 + 1 is still 16777216 in a
    // float. A tiny factor then keeps the matrix invertible.
    if (sc.scaleType != SCALE_POINT_FACTOR)
        factor = {plotter.x ? plotter.x / user.x : least_factor,
                  plotter.y ? plotter.y / user.y : least_factor};
    if (sc.scaleType == SCALE_ISOTROPIC) {
        // The smaller factor serves both axes, and each keeps its sign, so a mirrored axis stays
        // mirrored. If P2 - P1 is (1000, 500) and the user range is 10 by 10, the factors 100 and
        // 50 both become 50. That leaves 500 units over in x, and a share of 0.5 moves P1 by 250.
        float common = std::min(std::abs(factor.x), std::abs(factor.y));
        factor = {std::copysign(common, factor.x), std::copysign(common, factor.y)};
        p1 = p1 + times(plotter - times(user, factor), {sc.isoLeft, sc.isoBottom});
    }
    PDIpoint origin = p1 - times(sc.scaleP1, factor);
    return {factor.x, 0, 0, factor.y, origin.x, origin.y};
}

// PCL 5's dots count from the corner of its page, not from that of the frame. Only a plot that is
// turned by 90 degrees follows the margins.
PDIpoint pcl_units_offset()
{
    PDIipoint piu{-GLlink->anchorX, GLlink->anchorY - DEFAULT_MARGIN_PIU};
    if (GL2data.rotation == 90)
        piu = piu + PDIipoint{printer.leftMargin_piu - DEFAULT_MARGIN_PIU, -printer.topMargin_piu};
    return PDItoReal(piu) * (PLU_PER_INCH / PIU_PER_INCH);
}

void GLsetFlatness()
{
    // A quarter turn moves the scale from a and d to b and c, so the largest of the four is taken.
    const PDImatrix &m = GL2data.inverseUCTM;
    GL2data.flatness = std::max({std::abs(m.a), std::abs(m.b), std::abs(m.c), std::abs(m.d)});
}

void GLsetSquarePCTM()
{
    GLdata &gl = GL2data;
    PDIpoint ratio = GLframeRatio();
    // With ratios of 2 and 1 the frame stretches x twice as much as y. Halving x first evens that
    // out, so coordinates given under squarePCTM must be multiplied by the aspect.
    float smaller = std::min(ratio.x, ratio.y);
    gl.aspect = {ratio.x / smaller, ratio.y / smaller};
    gl.squarePCTM = GLconcat(matrixScale(1 / gl.aspect.x, 1 / gl.aspect.y), gl.Saved_PCTM);
}

#define TRACE_MATRIX(format, m) GL_TRACE(MATRICES, format, m.a, m.b, m.c, m.d, m.tx, m.ty)

void trace_scaling()
{
    const GLdata &gl = GL2data;
    const GLscaling &sc = gl.scaling;
    if (gl.scalingOn) {
        GL_TRACE(SCALING, "GLsetScaling: (%g,%g), (%g,%g), %d, bot %g, left %g\n", sc.scaleP1.x,
                 sc.scaleP1.y, sc.scaleP2.x, sc.scaleP2.y, sc.scaleType, sc.isoBottom, sc.isoLeft);
        TRACE_MATRIX(" GLsetScaling: GL2data.scale [%g,%g;  %g,%g;  Tx %g, Ty %g]\n", gl.scale);
        GL_TRACE(SCALING, "GLsetScaling done, anchor (?) at %g/%g, %d\n", gl.anchorCorner.x,
                 gl.anchorCorner.y, 0);
    } else {
        GL_TRACE(SCALING, "GLresetScaling done\n");
        GL_TRACE(SCALING, "\t set GL2data.scaleP1, GL2data.scaleP2 to (%g,%g), (%g,%g)\n", gl.P1.x,
                 gl.P1.y, gl.P2.x, gl.P2.y);
    }
    if (gl.iwActive)
        GL_TRACE(SCALING, "   softclip window (%g,%g) to (%g,%g) %d\n", gl.iwWindow[0].x,
                 gl.iwWindow[0].y, gl.iwWindow[1].x, gl.iwWindow[1].y, gl.iwUserUnits);
    TRACE_MATRIX("\tCTM = GL2data.Saved_UCTM = [%g,%g;\t%g,%g;\tTx %g, Ty %g]\n", gl.Saved_UCTM);
    TRACE_MATRIX("\tGL2data.Saved_PCTM = [%g,%g;  %g,%g;  Tx %g, Ty %g]\n", gl.Saved_PCTM);
}

// The pen stays where it is on the page. The stored polygon keeps its user coordinates.
void GLrotate(int angle)
{
    GL_TRACE(FRAME, "GLrotate by %d degrees\n", angle);
    // Must be taken before GLapplyScaling() replaces it: the polygon goes from the old device
    // space to user units, and from there to the new device space.
    PDImatrix to_user = GL2data.inverseUCTM;
    bool turns = std::exchange(GL2data.rotation, angle) != angle;
    GLapplyScaling();
    GLapplyAnchorCorner();
    if (turns)
        GLpolygonTransform(GLconcat(to_user, GL2data.Saved_UCTM));
    GL2data.carriageReturnPoint = GLpenPosition();
}

// The points are kept apart in both axes.
void GLsetP1P2(PDIpoint one, PDIpoint two)
{
    if (two.x == one.x)
        two.x += 1;
    if (two.y == one.y)
        two.y += 1;
    GL2data.P1 = one;
    GL2data.P2 = two;
    GL_TRACE(SCALING, "GLsetP1P2() to (%g,%g), (%g,%g)\n", one.x, one.y, two.x, two.y);
}

// With one point, P2 keeps its distance from P1. `unit` is that of the parameters.
GLresult set_scaling_points(const GLparams &params, PDIpoint unit)
{
    // In PCL 5's dots the points follow from the page, so IP and IR are accepted but change
    // nothing.
    if (GL2data.inPCLUnits())
        return GL_OK;
    GLstrokePath();
    PDIpoint one = times(params.point(0), unit);
    // The count is 0, 2 or 4. Without parameters, P1 is (0, 0). If P1 was (0, 0) and P2 (1000,
    // 800), IP200,100 makes P2 (1200, 900).
    GLsetP1P2(one, params.count == 0   ? GLplotExtent()
                   : params.count == 2 ? one + GL2data.P2 - GL2data.P1
                                       : times(params.point(2), unit));
    GLapplyScaling();
    return GL_OK;
}

GLresult input_points(const GLparams &params)
{
    return set_scaling_points(params, {1, 1});
}

GLresult input_relative_points(const GLparams &params)
{
    auto [width, height] = GLplotExtent();
    return set_scaling_points(params, {width / 100, height / 100});
}

// A window that was given in user units stays where it is.
void GLresetScaling()
{
    GLdata &gl = GL2data;
    // The corners need the old scale, so this comes before GLapplyScaling() makes it the identity.
    if (std::exchange(gl.iwUserUnits, false))
        for (PDIpoint &corner : gl.iwWindow)
            corner = matrixTransformPoint(gl.scale, corner);
    gl.scalingOn = false;
    GLapplyScaling();
}

void GLsetScaling(const GLscaling &scaling)
{
    GL2data.scaling = scaling;
    GL2data.scalingOn = true;
    GLapplyScaling();
}

GLresult scale(const GLparams &params)
{
    GLstrokePath();
    GLhatching *hatching = GLselectedHatching();
    // Once the flag is cleared, GLapplyScaling() passes this hatching by, and its unit stays as
    // the last scale left it.
    if (params.count == 0) {
        if (hatching)
            hatching->hatchScaled = false;
        GLresetScaling();
        return GL_OK;
    }
    // SC gives both x values first, then both y values.
    PDIpoint low{params.real(0), params.real(2)}, high{params.real(1), params.real(3)};
    int type = params.integer(4);
    // For point factors, the second values are the factors themselves, so it is they that mustn't
    // be 0.
    PDIpoint span = type == SCALE_POINT_FACTOR ? high : high - low;
    if (type < SCALE_ANISOTROPIC || type > SCALE_POINT_FACTOR || span.x == 0 || span.y == 0)
        return GL_OUT_OF_RANGE;

    float left = params.real(5, 50) / 100, bottom = params.real(6, 50) / 100;
    if (hatching && type == SCALE_ISOTROPIC)
        hatching->hatchScaled = true;
    // Out of range, the left share is limited, but the bottom one becomes the default.
    GLsetScaling({.scaleP1 = low,
                  .scaleP2 = high,
                  .scaleType = GLscaleType(type),
                  .isoLeft = std::clamp(left, 0.0f, 1.0f),
                  .isoBottom = bottom >= 0 && bottom <= 1 ? bottom : 0.5f});
    return GL_OK;
}

GLresult rotate(const GLparams &params)
{
    GLstrokePath();
    int angle = params.integer(0);
    if (angle < 0 || angle > 270 || angle % 90 != 0)
        return GL_OUT_OF_RANGE;
    // The print direction has to be added to the angle, and the dots laid out anew along the
    // turned axes.
    if (GL2data.inPCLUnits())
        GLsetPCLUnitsScaling(angle);
    else
        GLrotate(angle);
    return GL_OK;
}

GLresult input_window(const GLparams &params)
{
    GLstrokePath();
    GL2data.iwActive = params.count > 0;
    // Tells GLresetScaling() whether the corners must be converted when the scaling ends.
    GL2data.iwUserUnits = GL2data.scalingOn;
    GL2data.iwWindow = {params.point(0), params.point(2)};
    GLsetSoftClip();
    return GL_OK;
}

GLresult GLsetAnchorCorner(const GLparams &params)
{
    GLstrokePath();
    // Kept in plotter units, so a later SC doesn't move the corner on the page.
    GL2data.anchorCorner =
        params.count ? matrixTransformPoint(GL2data.scale, params.point(0)) : PDIpoint{};
    GLapplyAnchorCorner();
    return GL_OK;
}

// A comma at the start lets the mnemonic stand alone. Numbers come in whole groups: ",xx,xx" can't
// yield 1 or 3, which set_scaling_points() relies on.
constexpr GLcommand commands[] = {
    {"IP", ",xx,xx", input_points}, {"IR", ",rr,rr", input_relative_points},
    {"SC", ",xxxx,i,r,r", scale},   {"RO", ",i", rotate},
    {"IW", ",xxxx", input_window},  {"AC", ",xx", GLsetAnchorCorner},
};

}  // namespace

const GLcommandTable GLscalingCommands = commands;

PDImatrix GLconcat(const PDImatrix &first, const PDImatrix &second)
{
    // matrixConcat() wants the matrix that is applied last as its first argument.
    return matrixConcat(pPDIstate, second, first);
}

PDImatrix GLinverse(const PDImatrix &m)
{
    PDIdmatrix inverse;
    matrixInvertDouble(matrixToDouble(m), inverse);
    return matrixFromDouble(inverse);
}

PDIpoint GLplotExtent()
{
    return along_rotated_axes(GL2data.frame.hardClip);
}

PDIpoint GLframeRatio()
{
    return along_rotated_axes(GL2data.frame.ratio);
}

void GLdefaultP1P2()
{
    GLsetP1P2({}, GLplotExtent());
}

void GLapplyScaling()
{
    GLdata &gl = GL2data;
    // Without SC, user units are plotter units, and P1 and P2 are their own user coordinates.
    if (!gl.scalingOn)
        gl.scaling = {gl.P1, gl.P2};
    gl.scale = gl.scalingOn ? scale_matrix(gl.scaling, gl.P1, gl.P2) : matrixIdentity();
    // The offset is in plotter units, so it is applied after the scale.
    if (gl.scalingOn && gl.inPCLUnits() && gl.scaling.scaleType != SCALE_ISOTROPIC) {
        auto [x, y] = pcl_units_offset();
        gl.scale = GLconcat(gl.scale, matrixTranslate(x, y));
    }
    gl.Saved_PCTM = GLconcat(GLrotateCTM(), gl.frame.matrix);
    gl.Saved_UCTM = GLconcat(gl.scale, gl.Saved_PCTM);
    // Snapped before it is inverted, so that the inverse belongs to the matrix in use.
    matrixSnapUnit(gl.Saved_UCTM);
    gl.inverseUCTM = GLinverse(gl.Saved_UCTM);
    GLsetFlatness();
    GLsetSquarePCTM();
    // The device gets the matrix for strokes, not Saved_UCTM; GLuserToDevice() converts user
    // coordinates.
    ctmSet(pPDIstate, gl.squarePCTM);

    for (GLhatching &hatching : gl.hatchings)
        if (hatching.hatchScaled)
            hatching.unit = std::abs(gl.scale.a);
    GLsetSoftClip();
    trace_scaling();
}

void GLapplyAnchorCorner()
{
    // Needs a current Saved_PCTM. That depends only on the rotation and the frame, so SC and IP
    // needn't call this again.
    int turns = GL2data.rotation / 90;
    PDIbrotate(PDIturns(-turns));
    PDIurotate(PDIturns(turns));
    auto [x, y] = matrixTransformPoint(GL2data.Saved_PCTM, GL2data.anchorCorner);
    PDIanchorcorner({PDItoInt(std::round(x)), PDItoInt(std::round(y))});
}

void GLsetPCLUnitsScaling(int angle)
{
    // Quarter turns: a print direction of 3 and an angle of 90 give 0. The rotation must be set
    // before GLdefaultP1P2(), whose plot extent follows it.
    int turns = (printer.printDir + angle / 90) % 4;
    GLrotate(turns * 90);
    GLdefaultP1P2();

    PDIipoint dpi = PDIturnSize(PDI1logicalResolution(), turns);
    // At 300 dots per inch, 2032 plotter units are 600 dots. User y is dots.y at P1 and 0 at P2,
    // so it runs downwards.
    PDIpoint dots = times(GLplotExtent(), {dpi.x / PLU_PER_INCH, dpi.y / PLU_PER_INCH});
    // On a plot that lies sideways, the dots begin half an inch (the default margin) before P1.
    float left = PDIisSideways(turns) ? dpi.x / 2.0f : 0;
    GLsetScaling({.scaleP1 = {left, dots.y}, .scaleP2 = {left + dots.x, 0}});
}

PDIpoint GLpercentOfP1P2(PDIpoint percent)
{
    return times(percent, GL2data.P2 - GL2data.P1) * 0.01f;
}

PDIpoint GLpercentToPlotter(PDIpoint percent)
{
    const GLscaling &sc = GL2data.scaling;
    if (!GL2data.scalingOn || sc.scaleType != SCALE_ISOTROPIC)
        return GLpercentOfP1P2(percent);
    // Transformed as a distance, without the origin. In a window of 10 by 10 user units at a
    // factor of 50, 10 percent is 50 plotter units.
    return matrixTransformDistance(GL2data.scale, times(percent, sc.scaleP2 - sc.scaleP1)) * 0.01f;
}
