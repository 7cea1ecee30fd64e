// stick_fonts.h: HP-GL/2's own two fonts, whose characters are strokes of the pen.
//
// Coordinates are in cells, with y upward: a capital is 1 high, and in the fixed font about 1 wide.
#pragma once

#include "interpreter/graphics/device/geometry.h"

// Around each job. A font whose file is missing or damaged stays closed, and has no characters.
void GLopenStickFonts();
void GLcloseStickFonts();
bool GLstickFontIsOpen(bool proportional);

struct GLstickGlyph {
    bool proportional;
    int symbolSet;  // 0E and 0U are the halves of Roman-8; any other prints as Roman-8
    int code;
};

// Gets the end of each move and each line. The first is a move.
class GLstickPen {
public:
    virtual void stepTo(PDIpoint to, bool isLine) = 0;

protected:
    ~GLstickPen() = default;
};

// A code without a glyph gives no steps.
void GLstickRunGlyph(const GLstickGlyph &glyph, GLstickPen &pen);

// The point of the glyph that lies on the plotted point when it is drawn as a symbol (SM).
PDIpoint GLstickCenter(const GLstickGlyph &glyph);

// The room for a character of the proportional font, and the gap after it.
float GLpropStickWidth(int code);
float GLpropStickSpacing(int code);
