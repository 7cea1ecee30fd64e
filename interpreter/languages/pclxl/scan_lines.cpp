// Scan lines: runs of one unit's height, painted with the brush. The data of ScanLineRel is
//
//     type of the starts (a byte, XL_SINT16_POINTS), then for each line
//     x start, y start, number of pairs (16 bits each), type of the pairs (a byte),
//     and for each pair a gap and the length of a run
#include <cmath>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/trace.h"

namespace {

constexpr int line_header_size = 7;

struct scan {
    std::int64_t bytes_left;
    float height;  // of a line, in user space
    int origin;    // the x of user space's origin in device space, in user units

    // Call this before so many bytes are read. False after MissingData.
    bool expect(int count)
    {
        bytes_left -= count;
        return XLcheck(bytes_left >= 0, XLerror::MissingData);
    }

    // Positions wrap at 16 bits, counted from the origin of device space.
    int wrap(int x) const { return static_cast<std::int16_t>(origin + x) - origin; }
};

// One unit, but at least one dot.
float line_height()
{
    PDIpoint unit = ctmTransformDelta(pPDIstate, {0, 1});
    float dots = std::abs(unit.x) + std::abs(unit.y);
    bool is_upright = (unit.x == 0) != (unit.y == 0);
    return is_upright && dots < 1 ? 1 / dots : 1;
}

// The value for scan::origin.
int wrapping_origin()
{
    PDImatrix ctm = ctmGet(pPDIstate);
    PDIpoint origin{ctm.tx, ctm.ty};
    ctmInverseTransformDelta(pPDIstate, origin);
    DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "CTM.a : %f, b : %f\n", ctm.a, ctm.b);
    DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "CTM.c : %f, d : %f\n", ctm.c, ctm.d);
    DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "CTM.Tx: %f, Ty: %f\n", ctm.tx, ctm.ty);
    DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "X_origin: %f, X_origin32: %d\n", origin.x,
             PDItoInt(origin.x));
    return PDItoInt(origin.x);
}

void paint_run(PDIpoint start, PDIpoint size)
{
    doNewPath();
    XLmoveTo(start);
    for (PDIpoint side : {PDIpoint{size.x, 0}, PDIpoint{0, size.y}, PDIpoint{-size.x, 0}})
        XLcheckDevice(pathRelativeLine(pPDIstate, side));
    doCloseSubPath();
    if (!XLfailed())
        XLpaintFill();
    doNewPath();
}

void read_line(scan &scan)
{
    if (!scan.expect(line_header_size))
        return;
    int x = XLreadCoordinate(XL_SINT16_POINTS), y = XLreadCoordinate(XL_SINT16_POINTS);
    int pairs = XLreadCoordinate(XL_UINT16_POINTS), type = XLreadByte();
    DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "XStart, YStart:  %d %d\n", x, y);
    if (!XLcheck(type <= XL_UINT16_POINTS, XLerror::IllegalDataValue) ||
        !scan.expect(pairs * XLpairSize(type)))
        return;

    // Reads a number of a pair and moves x by it. The trace shows `which` one it is: 1 or 2.
    auto advance = [&](int which) {
        int step = XLreadCoordinate(type), before = x;
        x = scan.wrap(before + step);
        DBGprint(DBGPCLXL, XL_TRACE_SCAN_LINES, "X = %d + x%d(==%d) = %d\n", before, which, step,
                 x);
        return step;
    };
    for (int i = 0; i < pairs && !XLfailed(); ++i) {
        advance(1);
        PDIpoint start = PDItoReal({x, y});
        if (float length = advance(2); length != 0)
            paint_run(start, {length, scan.height});
    }
}

}  // namespace

void doBeginScan()
{
    XLcheckPageRotation();
}

void doScanLineRel()
{
    int lines =
        XLhasAttr(XLattr::NumberOfScanLines) ? XLgetAttrUint16(XLattr::NumberOfScanLines) : 1;
    if (XLfailed())
        return;
    scan scan{XLReadDataLength(), line_height(), wrapping_origin()};
    if (!scan.expect(1) || !XLcheck(XLreadByte() == XL_SINT16_POINTS, XLerror::IllegalDataValue))
        return;
    doNewPath();
    for (int i = 0; i < lines && !XLfailed() && !hostYieldAndCheckCancel(); ++i)
        read_line(scan);
    XLcheck(scan.bytes_left == 0, XLerror::ExtraData);
}
