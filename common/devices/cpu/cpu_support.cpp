#include "common/devices/cpu/cpu_support.h"

#include "common/base/debug/assert.h"
#include "common/devices/config/hwconfig.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

namespace {

constexpr std::uint32_t cache_line_size = cpu_cache_line_size;
constexpr std::uint32_t cache_size = 64 * 4 * cache_line_size;  // 64 sets of 4 ways

}  // namespace

int cpu_disable_interrupts()
{
    if (cpu_irq_masked())
        return 1;
    cpu_set_irq_masked(true);
    return 0;
}

void cpu_restore_interrupts(int were_masked)
{
    if (were_masked == 0)
        cpu_set_irq_masked(false);
}

std::uint32_t cpu_get_cycle_count()
{
    return cpu_read_cycle_counter();
}

void cpu_set_cycle_count(std::uint32_t value)
{
    cpu_write_cycle_counter(value);
}

void cpu_spin_delay_usec(std::uint32_t usec)
{
    cpu_spin(usec * hwconfig_cpu_mhz());
}

void cpu_dcache_clean_range(const void *address, std::uint32_t size)
{
    cpu_maintain_cache(size + bus_address(address) % cache_line_size);
}

void cpu_dcache_invalidate_range(const void *address, std::uint32_t sizeInBytes)
{
    std::uint32_t startAddr = bus_address(address);
    if (!hwconfig_is_cached_addr(startAddr))
        return;
    DBG_ASSERT_TEXT("0 == (((uint32_t) startAddr) % cache_line_size)",
                    startAddr % cache_line_size == 0);
    DBG_ASSERT(0 == (sizeInBytes % cache_line_size));
    cpu_maintain_cache(sizeInBytes);
}

void cpu_dcache_clean_all()
{
    cpu_maintain_cache(cache_size);
}

std::uint32_t cpu_get_dcache_line_size()
{
    return cache_line_size;
}

cpu_context_t cpu_get_exec_context()
{
    return cpu_irq_masked() ? cpu_in_interrupt : cpu_in_thread;
}
