// label.h: text in a plot: labels (LB), and the symbols that mark plotted points (SM).
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/languages/hpgl/reader.h"

// Around each job. False without memory.
bool GLallocLabelBuffer();
void GLfreeLabelBuffer();

// Reads the parameters of DT. A terminator that isn't allowed leaves both as they are.
GLresult GLreadTerminator(int &terminator, bool &printed);

// Call GLsetupLabelFont() before the next two.

// Aligns and draws a line at the pen. Only its last code may be an active CR or LF.
GLresult GLlabelLine(std::span<const std::uint16_t> codes);

// Moves the pen by characters along the line, and up by lines.
void GLcharPlot(float spaces, float lines);

// Centred on the pen. The plotted path stays as it is.
void GLdrawSymbol();
