#include "common/network/interface/net_iface.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/system/platform/platform.h"

int net_iface_get_phys_addr(std::uint8_t *phys_addr, std::uint8_t count)
{
    if (count == 0)
        return 0;
    DBG_ASSERT(NULL != phys_addr);
    std::memset(phys_addr, 0, count);
    const std::uint8_t *address;
    plat_get_mac_address(&address);
    std::copy_n(address, std::min<std::size_t>(count, 6), phys_addr);
    return 0;
}
