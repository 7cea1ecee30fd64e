#include "common/devices/cpu/cpu_support.h"

#include "common/devices/config/hwconfig.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"
#include "testing/board_fixture.h"

class Cpu : public board_test {};

TEST_F(Cpu, nests_masked_sections)
{
    int outer = cpu_disable_interrupts();
    int inner = cpu_disable_interrupts();
    EXPECT_EQ(outer, 0);
    EXPECT_EQ(inner, 1);
    EXPECT_EQ(cpu_get_exec_context(), cpu_in_interrupt);
    cpu_restore_interrupts(inner);
    EXPECT_TRUE(cpu_irq_masked());
    cpu_restore_interrupts(outer);
    EXPECT_EQ(cpu_get_exec_context(), cpu_in_thread);
}

TEST_F(Cpu, spins_as_long_as_asked_even_when_the_counter_wraps)
{
    for (std::uint32_t start : {0u, UINT32_MAX - 1000}) {
        cpu_set_cycle_count(start);
        auto begin = machine::now();
        cpu_spin_delay_usec(50);
        auto took = machine::now() - begin;
        EXPECT_GE(took, 50us);
        EXPECT_LT(took, 51us);
    }
}

TEST_F(Cpu, refuses_to_invalidate_parts_of_cache_lines)
{
    alignas(32) static char buffer[64];
    cpu_dcache_invalidate_range(buffer, 64);
    EXPECT_HALT(cpu_dcache_invalidate_range(buffer + 4, 32),
                "0 == (((uint32_t) startAddr) % cache_line_size)");
    EXPECT_HALT(cpu_dcache_invalidate_range(buffer, 40), "0 == (sizeInBytes % cache_line_size)");
    // Uncached memory has no lines.
    cpu_dcache_invalidate_range(bus_pointer<char>(hwconfig_cached_end()) + 4, 3);
}
