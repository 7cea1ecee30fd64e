// jpeg.h: data blocks that hold a JPEG image, decoded to gray by libjpeg.
//
// The end-of-image marker may be missing. Failures are reported with XLreportError().
#pragma once

#include "interpreter/languages/pclxl/row_decoder.h"

// The image must have this size. Calls take(row) for each row, 255 being white, until XLfailed().
// The two differ only in the name that the log has.
void XLReadJPEGImage(XLdataBlock &data, int width, int height, XLrowTaker take);
void XLReadJPEGPattern(XLdataBlock &data, int width, int height, XLrowTaker take);
