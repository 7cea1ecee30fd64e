#include "interpreter/graphics/pattern/dl_pattern.h"

#include "interpreter/graphics/page/page_state.h"
#include "interpreter/render/display_list/trace.h"

RefPtr<DLpatternDesc> CreatePatternXL(PDIipoint size, bool maskOnly)
{
    RefPtr<DLpatternDesc> pattern = DLPatternCreate(pPDIstate->space);
    if (!pattern) {
        DLtrace(DLTRACE_FILLS, "CreatePatternXL(): FAILED\n");
        return nullptr;
    }
    DLpatternPlanes planes = maskOnly ? DLPATTERN_MASK : DLPATTERN_COLOR_AND_MASK;
    if (DLPatternAllocate(pattern.get(), size.x, size.y, planes) != DL_SUCCESS) {
        DLtrace(DLTRACE_FILLS, "No memory to init pattern\n");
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

std::uint16_t PDI1patternChecksum(std::span<const std::uint8_t> bytes)
{
    std::uint16_t sum = 0;
    std::size_t following = bytes.size();
    for (std::uint8_t byte : bytes) {
        --following;
        sum += byte << (following + following / 8) % 8;  // so that the order of the bytes counts
    }
    return sum | 0x8000;
}
