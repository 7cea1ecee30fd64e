// benchmark_main.cpp: runs the firmware's benchmarks in a kernel thread, with the system heap
// ready.
#include <benchmark/benchmark.h>

#include "common/base/memory/memory.h"
#include "kits/kernel/start.h"
#include "machine/core/context.h"
#include "machine/core/memory.h"

namespace {

constexpr std::uint32_t ram_size = 128 * 1024 * 1024;

void make_heap(void *first_free_memory)
{
    auto *start = static_cast<std::byte *>(first_free_memory);
    std::byte *end = machine::ram().data() + machine::ram().size();
    mem_init_sys_heap(start, static_cast<std::uint32_t>(end - start));
}

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    machine::fit_ram(ram_size);
    machine::context running;
    static tx_thread self;
    tx_kernel_enter_as(self, "benchmark", 16, make_heap);
    benchmark::RunSpecifiedBenchmarks();
}
