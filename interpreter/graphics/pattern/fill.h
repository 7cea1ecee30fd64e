// fill.h: which colour or pattern shapes and text are painted with.
//
// The setters only record the fill code (page_state.h). The next drawing installs it in the
// context: PDIRprepareDrawing() calls GetFillPat() while a change is pending.
#pragma once

#include <cstdint>

#include "interpreter/graphics/page/page_state.h"
#include "interpreter/render/surface/result.h"

void PDIsetfill(int fill);
void PDI1setCharFill(int fill);  // of PCL 5's text
void PDI1setPatternPenMode(PDIpenMode mode);
void PDIXLsetGrayLevel(std::uint8_t level);  // of FILLxlGray; 0 is black

// The fill looks different now, or the context has been given another: install it again.
void PDIsetBrushChanged();

// Installs the area fill. After a failure it is still pending.
DLresult GetFillPat();
