#include "testing/kernel_test.h"

#include "common/base/memory/memory.h"
#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "machine/core/memory.h"

namespace {

using namespace std::chrono_literals;

void raise_tick();
machine::event tick{raise_tick};

void raise_tick()
{
    machine::set_irq_line(true);
    tick.after(10ms);
}

void serve_tick()
{
    tx_irq_enter();
    machine::set_irq_line(false);
    tx_tick_interrupt(0);
    tx_irq_leave();
}

void make_heap(void *first_free_memory)
{
    auto *start = static_cast<std::byte *>(first_free_memory);
    std::byte *end = machine::ram().data() + machine::ram().size();
    mem_init_sys_heap(start, static_cast<std::uint32_t>(end - start));
}

}  // namespace

void kernel_test::SetUp()
{
    ASSERT_TRUE(tx_initialising()) << "The kernel starts once: run this through ctest";
    cpu_set_vectors({.irq = serve_tick, .fault = nullptr});
    tick.after(10ms);
    tx_kernel_enter_as(self, "test", 16, make_heap);
}
