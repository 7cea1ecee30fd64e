// logical_page.h: the logical page and its margins, which `printer` (state.h) has.
#pragma once

#include "interpreter/graphics/device/geometry.h"

// After a change of paper, orientation or length: default margins, picture frame and vertical
// format, and the cursor at home. `lengthOverride` is in piu (1/7200 inch), or HP_LENGTH_OF_PAPER.
// With `setDuplex`, duplex is as in the settings again, if the paper allows it.
void HPInitLogicalPage(int lengthOverride, bool setDuplex);

// Follows the size of the device's logical page. Margins at its edges move along; with
// `resetMargins`, the others too when the size has changed.
void HPSetupLogicalPage(bool resetMargins = true);

// Call the first before the cursor moves, and the second before something is drawn. They note it in
// `pageState` (state.h). While nothing is drawn yet, they also call HPSetupLogicalPage().
void HPTouchPage();
void HPMarkPage();

void HPDefaultMargins();  // for the present size
void HPClearHorizontalMargins();

// Codes are those of OMpaper and OMpaperSource. After another size, call HPInitLogicalPage().
void HPSetPaperSize(int paperCode);
void HPSetPaperSource(int sourceCode);

// These take values as `printer` has them. Another orientation ends the page.
void HPSetOrientation(int orientation);
void HPSetPrintDirection(int newDir);

// Expresses the margins, the size and the pattern reference point in the frame of another print
// direction.
void HPRotateMargins(int oldDir, int newDir);

// From the frame of the print direction to that of the orientation, which the device's cursor has.
PDIipoint HPToPageFrame(PDIipoint point);

void HPSetUnits(PDIipoint unitsPerInch);
void HPDefaultUnits();

// Whether raster rows run across the lines of text; and telling the device so.
bool HPRasterRotated();
void HPApplyRasterRotation();

// The first line when the page was last set up. The form feed checks whether it has moved.
extern int lastHomeRow_piu;
