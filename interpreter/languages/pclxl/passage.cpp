// Stands in for PCL 5: it is refused.
#include "interpreter/languages/pclxl/passage.h"

#include "interpreter/languages/pclxl/errors.h"

void PCLPassThrough()
{
    XLreportError(XLerror::IllegalTag);
}
void XLendPassage() {}
void XLselectPCLFont(byte_span)
{
    XLreportError(XLerror::IllegalAttribute);
}
void XLfollowPCLFont(int) {}
void XLnotePageStart() {}
void XLclosePCL() {}
