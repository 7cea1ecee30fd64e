// Times allocation and release beside the host's allocator.
#include <cstdlib>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "common/base/memory/memory.h"

namespace {

struct firmware {
    static void *allocate(std::uint32_t size) { return mem_malloc(size); }
    static void release(void *block) { mem_free(block); }
};

struct host {
    static void *allocate(std::uint32_t size) { return std::malloc(size); }
    static void release(void *block) { std::free(block); }
};

template <typename Memory>
void one_block(benchmark::State &state)
{
    auto size = static_cast<std::uint32_t>(state.range(0));
    for (auto _ : state) {
        void *block = Memory::allocate(size);
        benchmark::DoNotOptimize(block);
        Memory::release(block);
    }
}

// A typical service: many blocks of all sizes, freed in random order.
template <typename Memory>
void many_blocks(benchmark::State &state)
{
    struct replacement {
        std::uint32_t place;
        std::uint32_t size;
    };
    std::vector<void *> blocks(1000);
    std::vector<replacement> replacements(4096);
    std::mt19937 random{1};
    for (auto &[place, size] : replacements) {
        place = random() % blocks.size();
        std::uint32_t largest = 16u << (random() % 10);  // so that small ones are frequent
        size = 1 + random() % largest;
    }
    std::size_t step = 0;
    for (auto _ : state) {
        auto [place, size] = replacements[step % replacements.size()];
        Memory::release(blocks[place]);
        blocks[place] = Memory::allocate(size);
        ++step;
    }
    for (void *block : blocks)
        Memory::release(block);
}

BENCHMARK(one_block<firmware>)->Arg(32)->Arg(1000)->Arg(100000);
BENCHMARK(one_block<host>)->Arg(32)->Arg(1000)->Arg(100000);
BENCHMARK(many_blocks<firmware>);
BENCHMARK(many_blocks<host>);

}  // namespace
