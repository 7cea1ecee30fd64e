// page.h: the start and end of a page, the sides of a sheet, and the page's coordinate system.
//
// User space begins at the top left corner of the paper as the orientation has it, with y downward.
#pragma once

void doBeginPage();
void doEndPage();
void doSetPageDefaultCTM();
void doSetPageOrigin();
void doSetPageRotation();
void doSetPageScale();

// Begins a blank page for the device's paper, orientation and side, in the default graphics state.
void XLopenPage();

// Computes the page's default matrix for that paper, orientation and side, and makes it current.
void XLsetPageTransform();

// Frees the page's graphics states, patterns and open image. The display list stays.
void XLendPageCleanup();

// Prints a blank back when the last page was the front of a sheet.
void XLcompleteSheet();
