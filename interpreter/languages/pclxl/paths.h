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

bool XLcheckCursor();  // reports CurrentCursorUndefined; true to go on
void XLpaintFill();    // with the brush alone; keeps the path

// A number of embedded data, of the type that PointType names: an unsigned or a signed byte, or the
// same in 16 bits.
int XLreadCoordinate(int pointType);
constexpr int XL_UINT16_POINTS = 2, XL_SINT16_POINTS = 3;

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
