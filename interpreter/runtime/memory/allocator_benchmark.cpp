// The block allocator in a pool that is fragmented, beside the host's malloc.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "interpreter/runtime/memory/block_allocator.h"

namespace {

constexpr std::size_t pool_size = 64 << 20;

struct pool_memory {
    pool_memory() : memory(pool_size) { bitfieldProlog(memory.data(), memory.size()); }
    static void *allocate(std::size_t size) { return bitfieldMalloc(size); }
    static void free(void *block) { bitfieldFree(block); }
    std::vector<std::uint8_t> memory;
};

struct host_memory {
    static void *allocate(std::size_t size) { return std::malloc(size); }
    static void free(void *block) { std::free(block); }
};

// Replaces one of many live blocks after another. Most are small records, some are rows of pixels
// or glyphs, a few are bands.
template <class Memory>
void churn(benchmark::State &state)
{
    Memory memory;
    std::mt19937 random(1);
    auto next_size = [&random] {
        std::uint32_t kind = random() % 100;
        return random() % (kind < 80 ? 200 : kind < 99 ? 3000 : 60000) + 1;
    };
    std::vector<void *> live(state.range(0));
    for (void *&block : live)
        block = memory.allocate(next_size());
    std::vector<std::size_t> sizes(1 << 16);
    std::vector<std::uint32_t> places(sizes.size());
    for (std::size_t i = 0; i < sizes.size(); ++i) {
        sizes[i] = next_size();
        places[i] = random() % live.size();
    }
    std::size_t at = 0;
    for (auto _ : state) {
        void *&block = live[places[at]];
        memory.free(block);
        block = memory.allocate(sizes[at]);
        at = (at + 1) % sizes.size();
    }
    for (void *block : live)
        memory.free(block);
    state.SetItemsProcessed(state.iterations());
}

BENCHMARK(churn<pool_memory>)->Arg(1000)->Arg(20000)->Arg(60000);
BENCHMARK(churn<host_memory>)->Arg(1000)->Arg(20000)->Arg(60000);

}  // namespace
