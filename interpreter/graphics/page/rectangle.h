// rectangle.h: PCL 5's rules, painted with the area fill and limited only by the page.
#pragma once

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/render/surface/result.h"

// `at` counts dots from the corner of the logical page along the device's axes. The size is
// positive.
DLresult DLsolidrect(PDIipoint at, PDIipoint size);

// From the cursor to the far corner, in piu (1/7200 inch) on the logical page. The far corner's dot
// is painted, too, unless pixels are placed by their centres.
DLresult PDIrectangle(PDIipoint corner);
