// result.h: how operations of the device interface end.
#pragma once

enum PDIresult : int {
    PDI_OK = 0,
    PDI_INVALIDACCESS = 2,
    PDI_NOCURPT = 3,   // the path is empty
    PDI_OVERFLOW = 6,  // a coordinate is not finite
    PDI_SINGULAR = 7,  // a matrix has no inverse
    PDI_TYPECHECK = 9,
    PDI_LIMCHEK = 10,      // no memory
    PDI_NOPATHSPACE = 11,  // also any other failure of the fill engine
    PDI_NOPATHTABLE = 12,
    PDI_NOCLIP = 13,
};
