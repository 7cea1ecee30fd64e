#include "interpreter/languages/hpgl/polygon.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path_copy.h"
#include "interpreter/languages/hpgl/arcs.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/fills.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/plot.h"
#include "interpreter/languages/hpgl/scaling.h"

GLpolygonState GLpolygonMode = GL_NOT_POLYGON;

namespace {

struct {
    pathCopyRecord polygonBuffer;
    PDIpoint polygonStartPoint;
    bool polygonPenState;
    int figure_start;  // how many points the path had when the figure began
} polygon;

void GLpolygonEnter()
{
    GLstrokePath();
    GL2data.dotPending = false;
    polygon.polygonStartPoint = GLpenPosition();
    polygon.polygonPenState = GL2data.penState;
    GLpolygonBeginFigure(polygon.polygonStartPoint);
}

// Moves the device's path into the buffer. The old polygon is freed first, to make room.
void GLpolygonStore()
{
    polygon.polygonBuffer = {};
    if (pathCopy(pPDIstate, polygon.polygonBuffer) == PDI_LIMCHEK)
        GLoutOfMemory();
    pathReset(pPDIstate);
}

// Makes the buffer the device's path while `paint` runs.
void with_polygon(auto paint)
{
    GLstrokePath();
    const pathDescriptor &figures = polygon.polygonBuffer.descriptor;
    if (figures.pointCount() < 2)
        return;
    pathScratch scratch{pPDIstate};
    if (pathAppend(pPDIstate, figures) == PDI_LIMCHEK)
        return GLoutOfMemory();
    PDI1beginObject(PDI_VECTOR);
    paint();
}

// Only areas follow PP. Lines and characters take every pixel that they touch.
void GLfillPolygon(NFfillRule rule)
{
    with_polygon([&] {
        PDI1setPixelPlacement(true);
        GLfillPath(GL2data.selectedPen, rule);
        PDI1setPixelPlacement(false);
    });
}

void GLedgePolygon()
{
    with_polygon([] {
        GLpenStyle style = GLselectedStyle();
        if (style.lineType.type == 0)  // only dots, at the corners
            style.lineType = GLsolidLT;
        GLstrokeWith(style);
    });
}

GLresult polygon_mode(const GLparams &params)
{
    switch (params.integer(0)) {
    case 0:
        if (GLpolygonMode == GL_NOT_POLYGON)
            GLpolygonEnter();
        return GL_OK;
    case 1:
        GLpolygonCloseFigure();
        return GL_OK;
    case 2:
        GLpolygonClose();
        return GL_OK;
    }
    return GL_OUT_OF_RANGE;
}

GLresult GLfillPolygonCommand(const GLparams &params)
{
    if (!GLisSwitch(params.integer(0)))
        return GL_OUT_OF_RANGE;
    GLfillPolygon(params.integer(0) ? NF_NON_ZERO : NF_EVEN_ODD);
    return GL_OK;
}

GLresult GLedgePolygonCommand(const GLparams &)
{
    GLedgePolygon();
    return GL_OK;
}

enum painting { filled, edged };

// Replaces the polygon by the one figure that `build` plots, and paints it.
void paint_figure(painting how, auto build)
{
    GLpolygonEnter();
    GL2data.penState = true;
    build();
    GLpolygonClose();
    if (how == filled)
        GLfillPolygon(NF_EVEN_ODD);
    else
        GLedgePolygon();
}

template <GLplottingMode mode, painting how>
GLresult GLrectangle(const GLparams &params)
{
    if (params.count == 0)
        return GL_OK;
    PDIpoint near = GLpenPosition(), far = GLdevicePoint(params.point(0), mode);
    paint_figure(how, [&] {
        for (PDIpoint corner : {PDIpoint{far.x, near.y}, far, PDIpoint{near.x, far.y}})
            GLlineToDevice(corner);
    });
    return GL_OK;
}

// A sweep of more than a full circle is a full circle for WG. For EW, and if it is negative, it is
// what is left after full circles. Beyond 360, the start angle counts in whole degrees.
template <painting how>
GLresult GLwedge(const GLparams &params)
{
    float radius = params.real(0), start = params.real(1), sweep = params.real(2);
    if (how == filled && sweep > 360)
        sweep = 360;
    else if (std::abs(sweep) > 360)
        sweep = std::fmod(sweep, 360);
    if (std::abs(start) > 360)
        start = std::trunc(start);

    PDIpoint center = GLpenPositionUser();
    PDIpoint rim = GLuserToDevice(GLpointOnCircle(center, radius, start));
    paint_figure(how, [&] {
        if (radius == 0)
            return;
        if (sweep == 360)
            GLpolygonBeginFigure(rim);
        else
            GLlineToDevice(rim);
        GLarcCenter(center, sweep, params.real(3, GL_DEFAULT_CHORD));
    });
    return GL_OK;
}

constexpr GLcommand commands[] = {
    {"PM", ",i", polygon_mode, GL_IN_POLYGON},
    {"FP", ",i", GLfillPolygonCommand},
    {"EP", "", GLedgePolygonCommand},
    {"RA", ",xx", GLrectangle<MODE_ABSOLUTE, filled>},
    {"RR", ",xx", GLrectangle<MODE_RELATIVE, filled>},
    {"RQ", ",xx", GLrectangle<MODE_RELATIVE, filled>},
    {"EA", ",xx", GLrectangle<MODE_ABSOLUTE, edged>},
    {"ER", ",xx", GLrectangle<MODE_RELATIVE, edged>},
    {"WG", "xrr,r", GLwedge<filled>},
    {"EW", "xrr,r", GLwedge<edged>},
};

}  // namespace

const GLcommandTable GLpolygonCommands = commands;

void GLpolygonBeginFigure(PDIpoint device)
{
    GLpolygonMode = GL_POLYGON;
    GLplacePen(device);
    pathMarkSubPath(pPDIstate);
    polygon.figure_start = pathPointCount(pPDIstate);
}

void GLpolygonResume()
{
    if (GLpolygonMode == GL_POLYGON_FIRST)
        GLpolygonBeginFigure(GLpenPosition());
}

// An invisible edge starts a sub-path of its own, so the start of the figure is marked.
void GLpolygonCloseFigure()
{
    if (GLpolygonMode != GL_POLYGON)
        return;
    if (pathPointCount(pPDIstate) > polygon.figure_start) {
        pathRestoreSubPath(pPDIstate);
        GLcloseSubpath();
    }
    GLpolygonMode = GL_POLYGON_FIRST;
}

void GLpolygonClose()
{
    if (GLpolygonMode == GL_NOT_POLYGON)
        return;
    GLpolygonCloseFigure();
    GLpolygonMode = GL_NOT_POLYGON;
    GLpolygonStore();
    GLplacePen(polygon.polygonStartPoint);
    GL2data.penState = polygon.polygonPenState;
}

void GLpolygonAbort()
{
    polygon.polygonBuffer = {};
    GLpolygonMode = GL_NOT_POLYGON;
}

void GLpolygonTransform(const PDImatrix &m)
{
    pathCopyRecord &buffer = polygon.polygonBuffer;
    for (PDIpoint &point : std::span(buffer.points.get(), buffer.descriptor.pointCount()))
        point = matrixTransformPoint(m, point);
}
