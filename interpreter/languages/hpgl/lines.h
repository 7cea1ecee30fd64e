// lines.h: strokes the device's path, with a pen's width (PW, WU), line type (LT, UL), ends and
// joins (LA).
#pragma once

#include "interpreter/languages/hpgl/state.h"

// All that a line's look depends on.
struct GLpenStyle {
    int pen;
    float width;                 // millimetres
    bool widthRelative = false;  // percent of the distance from P1 to P2 instead
    GLlineAttributes attributes{PDI_CAP_ROUND, PDI_JOIN_ROUND, GL2data.lineAttributes.miterLimit};
    GLLineType lineType;
    GLpaint paint;
};

GLpenStyle GLselectedStyle();

// Gives the style to the device. False when it paints nothing.
bool GLapplyStyle(const GLpenStyle &style);

// Paints the path, of which only the position of the pen remains.
void GLstrokeWith(const GLpenStyle &style);

// The same with the selected pen. Call it before changing a setting that lines depend on. It does
// nothing in polygon mode.
enum GLpatternEnd { GL_PATTERN_RESTARTS, GL_PATTERN_GOES_ON };
void GLstrokePath(GLpatternEnd end = GL_PATTERN_RESTARTS);

// Strokes the path to make room in it. False when that freed nothing, as in polygon mode.
bool GLflushFullPath();

void GLrestartLinePattern();
void GLresetLineTypes();  // to the patterns before any UL

// For the pens from `first` to `last`, inclusive. The width is in millimetres, or in percent, as WU
// says.
void GLsetPenWidths(float width, int first, int last);
