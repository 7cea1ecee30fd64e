// result.h: what the operations of the display list answer.
#pragma once

enum DLresult : int {
    DL_SUCCESS,
    DL_INIT,  // a walk has not done its first step yet
    DL_STOP,  // the job was cancelled
    DL_ALLOCFAIL,
    DL_DECOMPRESSED,  // never returned
    DL_DECOMPRESSFAIL,
    DL_COMPRESSED,            // never returned
    DL_COMPRESSFAIL,          // no memory could be freed
    DL_BUILDCONTEXT,          // the context holds entries, which must be replayed
    DL_SOLID0,                // nothing was rendered: all bits are 0
    DL_SOLID1,                // nothing was rendered: all bits are 1
    DL_COMPLEX_BUILDCONTEXT,  // recorded, but the band is over its budget
    DL_INVALIDPLANE,  // the surface has another size or other planes than the context renders
    DL_INVALIDPARAM,
    DL_UNCACHEABLE_PATTERN,  // never returned
    DL_ILLEGAL_PATTERN,      // it has no pixels that can be read
    DL_FATAL,
    DL_CORRUPT,              // never returned
    DL_PARAMERR,             // never returned
    DL_COLORSPACE_NOTFOUND,  // never returned
    DL_COLMGR_INTERNAL,      // never returned
    DL_COLMGR_CCMERR,        // never returned
    DL_NOOP = 23,            // never returned
    DL_NO_OPTIMIZATION,      // builder.h explains this and the next three
    DL_CHANGE_OPTIMIZATION,
    DL_PARTIAL_OPTIMIZATION,
    DL_FULL_OPTIMIZATION,
    DL_VALIDSTATE,  // never returned
    DL_UNSUPPORTED,
    DL_NO_CLIP,    // no clip to pop, or nothing is visible through the pushed one
    DL_UNCHANGED,  // nothing was drawn; in a query, the given value is right as it is
};

const char *DLresultName(int result);
