#include "interpreter/graphics/pattern/dl_pattern.h"

#include "interpreter/graphics/page/page_state.h"

RefPtr<DLpatternDesc> CreatePatternXL(PDIipoint size, bool maskOnly)
{
    RefPtr<DLpatternDesc> pattern = DLPatternCreate(pPDIstate->space);
    if (!pattern) {
        DBGprint(DBGDISPLAYLIST, PDI1_TRACE_FILLS, "CreatePatternXL(): FAILED\n");
        return nullptr;
    }
    DLpatternPlanes planes = maskOnly ? DLPATTERN_MASK : DLPATTERN_COLOR_AND_MASK;
    if (DLPatternAllocate(pattern.get(), size.x, size.y, planes) != DL_SUCCESS) {
        DBGprint(DBGDISPLAYLIST, PDI1_TRACE_FILLS, "No memory to init pattern\n");
        return nullptr;
    }
    return pattern;
}

bool PDI1maskSuffices()
{
    // An opaque source is also painted where the mask is clear, and an operation may combine it
    // with the pattern's white there.
    return COLORFORMAT_BPC(pPDIstate->CurrentDevice.dlColorFormat) == 1 && !PDI1.patternOpaque &&
           !PDI1.sourceOpaque;
}
