#include "common/scan/support/scanmem.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"
#include "common/scan/support/notaheap.h"

namespace {

// The processor can't reach the memory on the chip with pointers here, so the firmware's image has
// a place for it.
constexpr std::uint32_t fast_size = 64 * KiB;
alignas(32) std::uint8_t fast_memory[fast_size];

notaheap fast_region;

}  // namespace

SCANERR scanmem_init()
{
    notaheap_init(fast_region, fast_memory, fast_size);
    return SCANERR_NONE;
}

mlimiter_t *scanmem_limiter()
{
    static mlimiter_t *const scan_heap = mlimiter_by_name("scan");
    DBG_ASSERT(scan_heap);
    return scan_heap;
}

std::uint32_t scanmem_get_max()
{
    return scanmem_limiter()->max;
}

std::uint32_t scanmem_get_free()
{
    std::int32_t available = mlimiter_available(scanmem_limiter());
    return available > 0 ? static_cast<std::uint32_t>(available) : 0;
}

void *scanmem_fast_alloc(scanmem_fast_tag tag, std::uint32_t size, std::int32_t instance)
{
    return notaheap_alloc(fast_region, tag, static_cast<std::int32_t>(size), instance);
}

void scanmem_fast_free(scanmem_fast_tag tag, void *block, std::uint32_t size, std::int32_t instance)
{
    notaheap_free(fast_region, tag, block, static_cast<std::int32_t>(size), instance);
}
