#include "common/scan/manager/scan_parts.h"

#include "common/scan/support/scanmem.h"

std::span<SCANERR (*const)()> scan_parts()
{
    static constexpr SCANERR (*parts[])() = {
        scanmem_init,
    };
    return parts;
}
