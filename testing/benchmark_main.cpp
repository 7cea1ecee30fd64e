// benchmark_main.cpp: runs the firmware's benchmarks in a kernel thread, with the system heap
// ready.
#include <benchmark/benchmark.h>

#include "kits/kernel/start.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"
#include "testing/kernel_start.h"
#include "testing/test_ram.h"

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    machine::fit_ram(product_ram_size);
    machine::context running;
    static tx_thread self;
    tx_kernel_enter_as(self, "benchmark", test_priority, make_one_heap);
    benchmark::RunSpecifiedBenchmarks();
}
