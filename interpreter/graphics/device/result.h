// result.h: how operations of the device interface end.
#pragma once

enum PDIresult : int {
    PDI_OK = 0,
    PDI_INVALIDACCESS = 2,  // the path has PATH_NO_COPY
    PDI_NOCURPT = 3,        // the path is empty
    PDI_OVERFLOW = 6,       // a coordinate is not finite
    PDI_SINGULAR = 7,       // a matrix has no inverse
    PDI_TYPECHECK = 9,      // a glyph is no outline, or is damaged
    PDI_LIMCHEK = 10,       // no memory
    PDI_NOPATHSPACE = 11,   // also any other failure of the fill engine
    PDI_NOPATHTABLE = 12,   // not between PDIgstateBegin() and PDIgstateTerminate()
    PDI_NOCLIP = 13,        // there is no clip, or it is empty
};
