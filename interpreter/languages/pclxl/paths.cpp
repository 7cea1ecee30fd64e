/*
 * Turns path operators into calls on the path of pPDIstate, and paints that path. A handler takes
 * its points either from attributes or from the data embedded behind the operator, converts them
 * to reals and adds them. Lines, curves and relative moves start at the cursor, so the path must
 * already hold a point when they run. Painting fills first and strokes second, and both leave the
 * path in place for later operators. Errors are reported through XLcheck() and XLcheckDevice(),
 * and the loops over embedded points stop when XLfailed() turns true.
 */
#include "interpreter/languages/pclxl/paths.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/stroke/stroke.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/operators.h"

namespace {

using enum XLattr;

// The points that follow an operator.
struct point_list {
    int count;
    int type;  // an XLpointType

    // Three 16-bit points take 3 * 4 = 12 bytes, three 8-bit ones 3 * 2 = 6.
    std::uint32_t length() const { return count * XLpairSize(type); }

    PDIpoint read() const
    {
        // The braces matter: an initializer list is evaluated from left to right, so x is read
        // before y. The arguments of a call in parentheses would have no such order.
        PDIipoint point{XLreadCoordinate(type), XLreadCoordinate(type)};
        return PDItoReal(point);
    }
};

point_list get_point_list()
{
    int count = XLgetAttrUbyteOrUint16(NumberOfPoints);
    int type = XLgetAttrUbyte(PointType, XL_SINT16_POINTS);
    return {count, type};
}

// Whether the points are embedded. They must be that or all in the attributes, not both.
bool has_point_list(std::initializer_list<XLattr> points)
{
    int given = XLcountAttrs(points), of_list = XLcountAttrs({NumberOfPoints, PointType});
    // One of the two list attributes alone, or a list together with a single point, fits neither
    // case and is reported.
    bool all_given = given == std::ssize(points) && of_list == 0;
    bool all_embedded = given == 0 && of_list == 2;
    XLcheck(all_given || all_embedded, XLerror::IllegalAttributeCombination);
    return of_list != 0;
}

PDIpoint get_point(XLattr id)
{
    return PDItoReal(XLgetAttrXY(id));
}

void stroke()
{
    if (XLgs.pen.kind == XLBrushSource::NONE || !XLenablePen())
        return;
    // A line covers every pixel that it touches, so that thin ones don't break up.
    PDI1setPixelPlacement(false);
    // Filling and stroking work on the same path, so each holds a guard that keeps it for whoever
    // comes next.
    pathKept kept(pPDIstate);
    XLcheckDevice(pathStroke(pPDIstate));
    // Back to the setting that XLsetJobDefaults() makes, so that later painting isn't affected.
    PDI1setPixelPlacement(true);
}

}  // namespace

bool XLcheckCursor()
{
    return XLcheck(pathPointCount(pPDIstate) > 0, XLerror::CurrentCursorUndefined);
}

int XLreadCoordinate(int pointType)
{
    // The same bits differ by type: byte 0xff is -1 as XL_SBYTE_POINTS and 255 as XL_UBYTE_POINTS.
    bool is_signed = pointType == XL_SBYTE_POINTS || pointType == XL_SINT16_POINTS;
    if (pointType < XL_UINT16_POINTS) {
        int byte = XLreadByte();
        return is_signed ? static_cast<std::int8_t>(byte) : byte;
    }
    std::uint16_t word = XLReadUint16();
    // XLReadUint16() takes the low byte first. From a source with the high byte first, the bytes
    // 01 02 arrive as 0x0201 and are swapped to 0x0102, which is 258.
    if (!XLdataSource.lowByteFirst)
        word = __builtin_bswap16(word);
    return is_signed ? static_cast<std::int16_t>(word) : word;
}

void doNewPath()
{
    pathReset(pPDIstate);
}

void doCloseSubPath()
{
    XLcheckDevice(pathClose(pPDIstate));
}

void XLmoveTo(PDIpoint point)
{
    // This moves with the pen up (path.h).
    XLcheckDevice(pathLineTo(pPDIstate, point));
}

void doSetCursor()
{
    XLmoveTo(get_point(Point));
}

void doSetCursorRel()
{
    if (XLcheckCursor())
        XLcheckDevice(pathRelative(pPDIstate, get_point(Point)));
}

void doLinePath()
{
    auto add_line = XLoperatorIs(XLop::LineRelPath) ? pathRelativeLine : pathLineToUser;
    if (!XLcheckCursor())
        return;
    if (!has_point_list({EndPoint})) {
        XLcheckDevice(add_line(pPDIstate, get_point(EndPoint)));
        return;
    }
    point_list points = get_point_list();
    // A wrong length is reported as an error, which keeps the loop below from running. The loop
    // tests XLfailed() again for each point because the input may end between two of them.
    XLexpectData(points.length());
    for (int i = 0; i < points.count && !XLfailed(); ++i)
        XLcheckDevice(add_line(pPDIstate, points.read()));
}

void doBezierPath()
{
    auto add = XLoperatorIs(XLop::BezierRelPath) ? pathRelativeCurveTo : pathCurveTo;
    auto add_curve = [&](std::array<PDIpoint, 3> points) {
        XLcheckDevice(add(pPDIstate, points[0], points[1], points[2]));
    };
    if (!XLcheckCursor())
        return;
    if (!has_point_list({ControlPoint1, ControlPoint2, EndPoint}))
        return add_curve({get_point(ControlPoint1), get_point(ControlPoint2), get_point(EndPoint)});

    point_list points = get_point_list();
    // Each curve takes two control points and an end point, so 6 points make two curves and 7 are
    // refused.
    if (!XLcheck(points.count % 3 == 0, XLerror::IllegalDataLength))
        return;
    // A wrong length isn't the error here that XLexpectData() reports.
    std::uint32_t length = XLReadDataLength();
    // The data of a wrong length is skipped, so that its bytes aren't taken for attributes and
    // operators.
    if (!XLcheck(length == points.length(), XLerror::IllegalDataLength))
        XLskipBytes(length);
    for (int i = 0; i < points.count && !XLfailed(); i += 3)
        add_curve({points.read(), points.read(), points.read()});
}

void XLpaintFill()
{
    PDI1setObjectType(PDI_VECTOR);
    // Without a brush, only those raster operations paint that need none and change the page.
    bool paints = XLgs.brush.kind != XLBrushSource::NONE ||
                  (XLropIgnoresPattern(XLgs.rop) && XLgs.rop != ROP_DESTINATION);
    // The brush is enabled only when something will be painted with it.
    if (!paints || !XLenableBrush())
        return;
    pathKept kept(pPDIstate);
    XLcheckDevice(XLgs.fillMode == NF_EVEN_ODD ? PDIfillEvenOdd(pPDIstate)
                                               : PDIfillNonZero(pPDIstate));
}

void doPaintPath()
{
    if (!XLcheck(PDIRcontext(pPDIstate), XLerror::InsufficientMemory))
        return;
    // The fill comes first so that the line lies on top of it.
    XLpaintFill();
    stroke();
}
