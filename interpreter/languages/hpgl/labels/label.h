// label.h: text in a plot: labels (LB), and the symbols that mark plotted points (SM).
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/languages/hpgl/reader.h"

// Around each job. False without memory.
bool GLallocLabelBuffer();
void GLfreeLabelBuffer();

// Reads the parameters of DT: the code that ends a label, and whether it is printed too. A code
// that isn't allowed leaves both as they are, and is no error.
GLresult GLreadTerminator(int &terminator, bool &printed);

// Call GLsetupLabelFont() before the next two.

// Aligns a line of text with the pen (LO) and draws it. The pen ends behind the text if LO aligns
// the beginning, else it stays. The line isn't empty, and only its last code may be a CR or LF that
// the pen follows. Gives GL_OUT_OF_RANGE when a character can't be drawn, or when the job is
// cancelled.
GLresult GLlabelLine(std::span<const std::uint16_t> codes);

// Moves the pen by `spaces` blanks along the line, and by `lines` upward. Lines move the
// carriage-return point too.
void GLcharPlot(float spaces, float lines);

// Draws the symbol of SM, centred on the pen. The plotted path stays as it is.
void GLdrawSymbol();
