// Stands in for images: they are refused.
#include "interpreter/languages/pclxl/images.h"

#include "interpreter/languages/pclxl/errors.h"

void doBeginImage()
{
    XLreportError(XLerror::IllegalTag);
}
void doReadImage() {}
void doEndImage() {}
void XLimageRelease() {}
