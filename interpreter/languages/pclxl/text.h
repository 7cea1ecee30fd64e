// text.h: the operators that choose a font, shape its characters and print with it.
//
// Characters don't advance by their widths: the job gives every step.
#pragma once

#include <optional>

#include "interpreter/fonts/pclxl/xl_fonts.h"

void doSetFont();
void doSetCharAngle();
void doSetCharScale();
void doSetCharShear();
void doSetCharBoldValue();
void doSetCharSubMode();
void doSetCharAttributes();
void doText();
void doTextPath();

void XLselectDefaultFont();

// The font must be derived again before its next character: it, or the matrix, has changed.
void XLinvalidateFont();

XLFontName XLgetAttrFontName();

// Reports an error or a warning with the font's name, and with a character code or a symbol set.
// NoProblem is ignored.
void XLreportFont(XLfontResult result, XLFontName name, std::optional<int> number = {});
