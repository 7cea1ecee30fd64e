// paths.h: the operators that build the current path, paint it and clip with it.
//
// Where two operators share a handler, it asks XLoperatorIs() which one it serves.
#pragma once

#include <cstdint>

#include "interpreter/graphics/device/geometry.h"

// paths.cpp
void doNewPath();
void doCloseSubPath();
void doSetCursor();
void doSetCursorRel();
void doLinePath();
void doBezierPath();
void doPaintPath();  // keeps the path

bool XLcheckCursor();  // reports CurrentCursorUndefined for an empty path; true to go on
void XLmoveTo(PDIpoint point);
void XLpaintFill();  // with the brush alone; keeps the path

// The values of PointType: what the numbers of embedded points are.
enum XLpointType : std::uint8_t {
    XL_UBYTE_POINTS,
    XL_SBYTE_POINTS,
    XL_UINT16_POINTS,
    XL_SINT16_POINTS,
};

// The bytes of two such numbers: of a point, or of a pair in a scan line.
constexpr int XLpairSize(int pointType)
{
    return pointType >= XL_UINT16_POINTS ? 4 : 2;
}

// Reads a number of that type from embedded data, in the byte order of the data source.
int XLreadCoordinate(int pointType);

// shapes.cpp
void doArcPath();
void doChord();
void doPie();
void doEllipse();
void doRectangle();
void doRoundRectangle();

void XLaddRectangle(const PDIibox &box);  // its corners may come in any order

// clip.cpp
void doSetClipReplace();
void doSetClipIntersect();
void doSetClipRectangle();
void doSetClipToPage();
void doSetPathToClip();

// scan_lines.cpp
void doBeginScan();
void doScanLineRel();
