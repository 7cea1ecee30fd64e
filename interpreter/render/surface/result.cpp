/*
 * Turns a result code into its name: the code is the index into a table that follows the
 * enumeration in result.h, and a number outside it gives "Unknown".
 */
#include "interpreter/render/surface/result.h"

#include <iterator>

const char *DLresultName(int result)
{
    static constexpr const char *names[] = {
        "DL_SUCCESS",
        "DL_INIT",
        "DL_STOP",
        "DL_ALLOCFAIL",
        "DL_DECOMPRESSED",
        "DL_DECOMPRESSFAIL",
        "DL_COMPRESSED",
        "DL_COMPRESSFAIL",
        "DL_BUILDCONTEXT",
        "DL_SOLID0",
        "DL_SOLID1",
        "DL_COMPLEX_BUILDCONTEXT",
        "DL_INVALIDPLANE",
        "DL_INVALIDPARAM",
        "DL_UNCACHEABLE_PATTERN",
        "DL_ILLEGAL_PATTERN",
        "DL_FATAL",
        "DL_CORRUPT",
        "DL_PARAMERR",
        "DL_COLORSPACE_NOTFOUND",
        "DL_COLMGR_INTERNAL",
        "DL_COLMGR_CCMERR",
        "Unknown",  // there is no code 22
        "DL_NOOP",
        "DL_NO_OPTIMIZATION",
        "DL_CHANGE_OPTIMIZATION",
        "DL_PARTIAL_OPTIMIZATION",
        "DL_FULL_OPTIMIZATION",
        "DL_VALIDSTATE",
        "DL_UNSUPPORTED",
        "DL_NO_CLIP",
        "DL_UNCHANGED",
    };
    // Ties the table to the enumeration: DL_UNCHANGED is 31, so 32 names are needed. A code
    // inserted before it without a name stops the build.
    static_assert(std::size(names) == DL_UNCHANGED + 1);
    return result >= 0 && result <= DL_UNCHANGED ? names[result] : "Unknown";
}
