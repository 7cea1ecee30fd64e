// font_hooks.h: what the device interface asks of the font store, which defines these.
#pragma once

#include "interpreter/graphics/device/geometry.h"

// The fonts' share of PDI1init(): installs the scaler and builds the font list of the current
// language. False after a message, with everything undone.
bool PDI1startFonts();
void PDI1endFonts();  // called by PDI1quit(), and by a PDI1init() that fails later

// Called by PDI1reset(). Resets symbol sets, text rotation, underline, advance and font.
void PDI1resetFonts();

// Called by PDI1reinit(), after PDI1res has changed.
void PDI1rescaleFonts();

// Activates the current font again after PDI1page.rotation may have changed.
void PDI1reactivateFont();

void PDI1spacingUpdate();  // the units of measure have changed

// Draws and closes the open run of underlining, if there is one.
void PDI1flushUnderline();

// The same before the cursor is set. The depth of a floating underline survives a move along the
// line, but not one to another line.
void PDI1flushUnderlineForMove(bool alongLine);
