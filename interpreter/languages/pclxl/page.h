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

// A blank page with the default graphics state, for the device's paper, orientation and side.
void XLopenPage();

// Makes the page's default matrix fit those, and makes it the current one.
void XLsetPageTransform();

// Frees what lasts for one page. It leaves what is drawn.
void XLendPageCleanup();

// Prints a blank back when the last page was the front of a sheet.
void XLcompleteSheet();
