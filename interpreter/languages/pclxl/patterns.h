// patterns.h: the raster patterns that a job defines for its brushes and pens.
//
// A pattern lasts for the session, for the page, or until the graphics state in which it was
// defined is popped. Of several with one ID, the shortest-lived one is found.
#pragma once

#include "interpreter/languages/pclxl/graphics_state.h"

struct XLrasterPattern {
    XLuse<XLpatternHandle> handle;
    PDIipoint destinationSize{};  // in user space
};

void doBeginRastPattern();
void doReadRastPattern();
void doEndRastPattern();

// Null when there is none. Valid until a pattern is defined or dropped.
const XLrasterPattern *XLfindRastPat(int patternDefineID);

// These drop the patterns whose persistence has ended.
void XLpopRastPatGS();  // when the graphics state has been popped
void XLendPageRastPats();
void XLendSessionRastPats();

bool XLsetupRastPatList();  // false without memory
void XLfreeRastPatList();
