#include "testing/kernel_fixture.h"

#include "kits/board/cpu.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "testing/kernel_start.h"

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

}  // namespace

void kernel_test::SetUp()
{
    ASSERT_TRUE(tx_initialising()) << "The kernel starts once: run this through ctest";
    cpu_set_vectors({.irq = serve_tick, .fault = nullptr});
    tick.after(10ms);
    tx_kernel_enter_as(self, "test", test_priority, make_one_heap);
}
