#include "interpreter/languages/hpgl/plot.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/labels/label.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/polygon.h"
#include "interpreter/languages/hpgl/scaling.h"

namespace {

// A longer path could leave too little memory to stroke it.
constexpr int longest_path = 4096;  // points

// When the path is full, painting it makes room. A polygon must stay whole, though.
void append(bool visible, auto step)
{
    if (pathPointCount(pPDIstate) >= longest_path)
        GLflushFullPath();
    PDIsetPenFlags(pPDIstate, visible ? 0 : PATH_PSEUDO);
    PDIresult result = step();
    if (result == PDI_OK)
        return;
    GL_WARN(result == PDI_LIMCHEK ? "path too long" : "path problem");
    if (result != PDI_LIMCHEK)
        return;
    if (GLflushFullPath() && step() == PDI_OK)
        return;
    GL_WARN("path not fixed");
    GLoutOfMemory();
}

// In a polygon, a step with the pen up is an edge too: it bounds the fill, but isn't stroked.
bool steps_are_edges()
{
    return GL2data.penState || GLpolygonMode == GL_POLYGON;
}

void step_to_device(PDIpoint to)
{
    GL2data.dotPending = false;
    if (steps_are_edges())
        append(GL2data.penState, [&] { return pathLineToDevice(pPDIstate, to); });
    else
        GLmoveToDevice(to);
    GL2data.carriageReturnPoint = GLpenPosition();
}

// When SC gives P1 and P2 their own plotter coordinates, and they aren't the corners of the plot,
// the job counts in plotter units of the frame. So the plot's fit into the frame is undone.
PDIpoint corrected_for_plot_size(PDIpoint user)
{
    const GLdata &gl = GL2data;
    if (!gl.scalingOn || gl.P1 != gl.scaling.scaleP1 || gl.P2 != gl.scaling.scaleP2 ||
        (gl.P1 == PDIpoint{} && gl.P2 == GLplotExtent()))
        return user;
    PDIpoint ratio = GLframeRatio();
    return {user.x / ratio.x, user.y / ratio.y};
}

// A line of no length is a dot. PR draws none, nor does PD with absolute coordinates; PD with
// relative ones does. A symbol or a corner of a polygon is placed there all the same.
void plot_if_it_moves(PDIpoint user)
{
    GLplottingMode mode = GL2data.plottingMode;
    if (GLdevicePoint(user, mode) != GLpenPosition() || GL2data.label.SymbolMode ||
        GLpolygonMode != GL_NOT_POLYGON)
        GLplotTo(user, mode);
}

GLresult plot_absolute(const GLparams &params)
{
    GL2data.plottingMode = MODE_ABSOLUTE;
    if (params.count)
        GLplotTo(params.point(0), MODE_ABSOLUTE);
    return GL_OK;
}

GLresult plot_relative(const GLparams &params)
{
    GL2data.plottingMode = MODE_RELATIVE;
    if (params.count)
        plot_if_it_moves(params.point(0));
    return GL_OK;
}

GLresult pen_down(const GLparams &params)
{
    GLsetPen(true);
    GL2data.dotPending = params.count == 0 && GLpolygonMode == GL_NOT_POLYGON;
    if (params.count && GL2data.plottingMode == MODE_ABSOLUTE)
        plot_if_it_moves(params.point(0));
    else if (params.count)
        GLplotTo(params.point(0), MODE_RELATIVE);
    return GL_OK;
}

GLresult pen_up(const GLparams &params)
{
    if (std::exchange(GL2data.dotPending, false))
        GLlineToDevice(GLpenPosition());
    GLsetPen(false);
    if (params.count)
        GLplotTo(params.point(0), GL2data.plottingMode);
    return GL_OK;
}

template <GLplottingMode mode>
GLresult bezier(const GLparams &params)
{
    if (params.count == 0)
        return GL_OK;
    GLpolygonResume();
    GL2data.dotPending = false;
    PDIpoint first = GLdevicePoint(params.point(0), mode);
    PDIpoint second = GLdevicePoint(params.point(2), mode);
    PDIpoint end = GLdevicePoint(params.point(4), mode);
    if (steps_are_edges())
        append(GL2data.penState, [&] { return pathCurveToDevice(pPDIstate, first, second, end); });
    else
        GLmoveToDevice(end);
    GL2data.carriageReturnPoint = GLpenPosition();
    return GL_OK;
}

constexpr std::uint8_t plots = GL_IN_POLYGON | GL_REPEATS;

constexpr GLcommand commands[] = {
    {"PA", ",xx", plot_absolute, plots},
    {"PR", ",xx", plot_relative, plots},
    {"PD", ",xx", pen_down, plots},
    {"PU", ",xx", pen_up, plots},
    {"BZ", ",xxxxxx", bezier<MODE_ABSOLUTE>, plots},
    {"BR", ",xxxxxx", bezier<MODE_RELATIVE>, plots},
};

}  // namespace

const GLcommandTable GLplotCommands = commands;

PDIpoint GLpenPosition()
{
    return pathCurrentPoint(pPDIstate);
}

PDIpoint GLpenPositionUser()
{
    return matrixTransformPoint(GL2data.inverseUCTM, GLpenPosition());
}

PDIpoint GLdevicePoint(PDIpoint user, GLplottingMode mode)
{
    if (mode == MODE_ABSOLUTE)
        return GLuserToDevice(user);
    return GLpenPosition() + matrixTransformDistance(GL2data.Saved_UCTM, user);
}

void GLmoveToDevice(PDIpoint to)
{
    append(true, [&] { return pathMoveTo(pPDIstate, to); });
}

void GLlineToDevice(PDIpoint to)
{
    append(true, [&] { return pathLineToDevice(pPDIstate, to); });
}

void GLcloseSubpath()
{
    // Outside a polygon, the beginning of the figure may have been painted already.
    auto is_back = [] { return pathEndsAtSubPathStart(pPDIstate); };
    append(GL2data.penState || is_back(), [&] {
        return GLpolygonMode != GL_NOT_POLYGON || is_back() ? pathClose(pPDIstate) : PDI_OK;
    });
}

void GLplacePen(PDIpoint device)
{
    GLmoveToDevice(device);
    GL2data.carriageReturnPoint = GLpenPosition();
}

void GLplotSegment(PDIpoint user)
{
    step_to_device(GLuserToDevice(user));
}

void GLplotTo(PDIpoint user, GLplottingMode mode)
{
    PDIpoint to = GLdevicePoint(corrected_for_plot_size(user), mode);
    if (GLpolygonMode == GL_POLYGON_FIRST)
        GLpolygonBeginFigure(to);
    else
        step_to_device(to);
    if (GL2data.label.SymbolMode && GLpolygonMode == GL_NOT_POLYGON)
        GLdrawSymbol();
}

void GLsetPen(bool down)
{
    if (!down && GL2data.penState) {
        if (GLpolygonMode != GL_POLYGON_FIRST && pathEndsAtSubPathStart(pPDIstate))
            GLcloseSubpath();
        GLrestartLinePattern();
    }
    GL2data.penState = down;
}
