// Rectangles, and shapes with arcs of the ellipse that fills a box.
//
// An ellipse is a circle of the box's height under a matrix that stretches x by width / height. An
// arc begins and ends on the rays from the centre through two given points.
#include <cmath>

#include "interpreter/graphics/curve/arc.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/operators.h"
#include "interpreter/languages/pclxl/paths.h"

namespace {

using enum XLattr;

constexpr float same_angle = 0.0001f;  // degrees

// What leads to the arc: a line from the current point, nothing, or a line from the centre.
enum arc_start { from_current_point, from_itself, from_centre };

struct arc {
    PDIbox box;
    PDIpoint from, to;
    arc_start start = from_itself;
    bool clockwise = false;  // on the page
};

PDIbox ordered(const PDIibox &corners)
{
    PDIpoint first = PDItoReal({corners.x0, corners.y0});
    PDIbox box{first.x, first.y, first.x, first.y};
    box.extend(PDItoReal({corners.x1, corners.y1}));
    return box;
}

void line_to(PDIpoint point)
{
    XLcheckDevice(pathLineToUser(pPDIstate, point));
}

// Half a dot of the device in user units, along a unit vector of user space.
float half_dot(PDIpoint unit)
{
    PDIpoint device = ctmTransformDelta(pPDIstate, unit);
    return 0.5f / std::hypot(device.x, device.y);
}

void XLellipseArc(const arc &arc)
{
    const PDIbox &box = arc.box;
    float width = box.x1 - box.x0, height = box.y1 - box.y0;
    if (height == 0)
        height = half_dot({0, 1});
    if (width == 0 || !std::isnormal(width / height))
        return;
    float aspect = width / height, radius = height / 2;
    PDIpoint centre{box.x0 + width / 2, box.y0 + radius};
    if (arc.from == centre || arc.to == centre)
        return;

    auto XLpointAngle = [&](PDIpoint point) -> float {
        return std::atan2(point.y - centre.y, (point.x - centre.x) / aspect) /
               PDI_RADIANS_PER_DEGREE;
    };
    float from = XLpointAngle(arc.from), to = XLpointAngle(arc.to);
    // Points on the same ray give the whole ellipse.
    if (std::abs(from - to) < same_angle)
        to = from + (arc.clockwise ? 360 : -360);

    PDImatrix ctm = ctmGet(pPDIstate);
    ctmTranslate(pPDIstate, centre.x, centre.y);
    ctmScale(pPDIstate, aspect, 1);
    double radians = from * PDI_RADIANS_PER_DEGREE;
    if (arc.start == from_centre)
        XLmoveTo({});
    else if (arc.start == from_itself)
        XLmoveTo({float(radius * std::cos(radians)), float(radius * std::sin(radians))});
    auto add_arc = arc.clockwise ? pathArc : pathArcN;
    XLcheckDevice(add_arc(pPDIstate, {}, radius, from, to));
    ctmSet(pPDIstate, ctm);
}

// Its corners in the order given. Without a box there is no arc.
PDIibox given_box()
{
    return XLhasAttr(BoundingBox) ? XLgetAttrBox(BoundingBox) : PDIibox{};
}

arc get_arc()
{
    return {ordered(given_box()), PDItoReal(XLgetAttrXY(StartPoint)),
            PDItoReal(XLgetAttrXY(EndPoint))};
}

// Adds a closed shape to the path, or paints it alone. The cursor then goes to `corner`.
void add_or_paint(XLop painting_form, PDIpoint corner, auto add_shape)
{
    if (XLfailed())
        return;
    bool paints = XLoperatorIs(painting_form);
    if (paints)
        doNewPath();
    add_shape();
    if (paints && !XLfailed()) {
        doPaintPath();
        doNewPath();
    }
    XLmoveTo(corner);
}

void add_closed_arc(const arc &arc)
{
    XLellipseArc(arc);
    doCloseSubPath();
}

void add_rectangle(const PDIbox &box)
{
    XLmoveTo({box.x0, box.y0});
    line_to({box.x0, box.y1});
    line_to({box.x1, box.y1});
    line_to({box.x1, box.y0});
    doCloseSubPath();
}

// Counter-clockwise, from the top of the left side.
void XLroundRectangle(const PDIbox &box, PDIpoint ellipse)
{
    auto [left, top, right, bottom] = box;
    float dx = ellipse.x / 2, dy = ellipse.y / 2;
    // A quarter of an ellipse, between two offsets from its centre.
    auto corner = [&](PDIpoint centre, PDIpoint from, PDIpoint to) {
        PDIbox around{centre.x - dx, centre.y - dy, centre.x + dx, centre.y + dy};
        XLellipseArc({around, centre + from, centre + to, from_current_point});
    };
    XLmoveTo({left, top + dy});
    corner({left + dx, bottom - dy}, {-dx, 0}, {0, dy});
    corner({right - dx, bottom - dy}, {0, dy}, {dx, 0});
    corner({right - dx, top + dy}, {dx, 0}, {0, -dy});
    corner({left + dx, top + dy}, {0, -dy}, {-dx, 0});
    doCloseSubPath();
}

}  // namespace

void XLaddRectangle(const PDIibox &box)
{
    add_rectangle(ordered(box));
}

void doArcPath()
{
    arc arc = get_arc();
    arc.clockwise =
        XLhasAttr(ArcDirection) && XLgetAttrUbyte(ArcDirection, eCounterClockwise) == eClockwise;
    if (!XLfailed())
        XLellipseArc(arc);
}

void doChord()
{
    arc arc = get_arc();
    PDIibox given = given_box();
    add_or_paint(XLop::Chord, PDItoReal({given.x0, given.y0}), [&] { add_closed_arc(arc); });
}

void doPie()
{
    arc arc = get_arc();
    arc.start = from_centre;
    PDIibox given = given_box();
    // Nobody knows a reason for this, but existing jobs are drawn so: a box that is given from
    // right to left mirrors the points in y, and one that is given upward mirrors them in x.
    for (PDIpoint *point : {&arc.from, &arc.to}) {
        if (given.x0 > given.x1)
            point->y = given.y0 + given.y1 - point->y;
        if (given.y0 > given.y1)
            point->x = given.x0 + given.x1 - point->x;
    }
    add_or_paint(XLop::Pie, {arc.box.x0, arc.box.y0}, [&] { add_closed_arc(arc); });
}

void doEllipse()
{
    PDIbox box = ordered(XLgetAttrBox(BoundingBox));
    bool is_point = box.x0 == box.x1 && box.y0 == box.y1;
    if (box.x0 == box.x1 && !is_point)
        box.x1 += half_dot({1, 0});
    PDIpoint leftmost{box.x0, (box.y0 + box.y1) / 2};
    add_or_paint(XLop::Ellipse, {box.x0, box.y0}, [&] {
        if (!is_point)
            add_closed_arc({box, leftmost, leftmost});
    });
}

void doRectangle()
{
    PDIbox box = ordered(XLgetAttrBox(BoundingBox));
    add_or_paint(XLop::Rectangle, {box.x0, box.y0}, [&] { add_rectangle(box); });
}

void doRoundRectangle()
{
    PDIbox box = ordered(XLgetAttrBox(BoundingBox));
    PDIpoint ellipse = PDItoReal(XLgetAttrXY(EllipseDimension));
    XLcheck(ellipse.x <= box.x1 - box.x0 && ellipse.y <= box.y1 - box.y0,
            XLerror::IllegalAttributeValue);
    add_or_paint(XLop::RoundRectangle, {box.x0, box.y0}, [&] {
        if (ellipse.x > 0 && ellipse.y > 0)
            XLroundRectangle(box, ellipse);
        else
            add_rectangle(box);
    });
}
