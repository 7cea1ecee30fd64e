#include "interpreter/graphics/pattern/dl_pattern.h"

#include "interpreter/graphics/page/page_state.h"

namespace {

constexpr std::uint32_t trace_fills = 0x400;

}  // namespace

RefPtr<DLpatternDesc> CreatePatternXL(PDIipoint size, bool maskOnly)
{
    RefPtr<DLpatternDesc> pattern = DLPatternCreate(pPDIstate->space);
    if (!pattern) {
        DBGprint(DBGDISPLAYLIST, trace_fills, "CreatePatternXL(): FAILED\n");
        return nullptr;
    }
    DLpatternPlanes planes = maskOnly ? DLPATTERN_MASK : DLPATTERN_COLOR_AND_MASK;
    if (DLPatternAllocate(pattern.get(), size.x, size.y, planes) != DL_SUCCESS) {
        DBGprint(DBGDISPLAYLIST, trace_fills, "No memory to init pattern\n");
        return nullptr;
    }
    return pattern;
}

bool PDI1maskSuffices()
{
    return COLORFORMAT_BPC(pPDIstate->CurrentDevice.dlColorFormat) == 1 && !PDI1.patternOpaque;
}
