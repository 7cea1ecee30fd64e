// mlimiter_selftest.cpp: print, scan and fax take memory until scan is refused and its strategy
// frees somebody's block. Then requests beyond a limiter's maximum must fail.
#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/memory/log_ids.h"
#include "common/base/memory/memory_commands.h"
#include "common/base/memory/mlimiter.h"

namespace {

#define TELL(...) LOG_LINE(mlim_log_id, LOG_INFO, __VA_ARGS__)

// Every block that the test holds.
struct {
    std::span<void *> blocks;
    std::size_t count = 0;
    bool retried = false;
} test;

void take(mlimiter_t *limiter, std::uint32_t size)
{
    DBG_ASSERT(test.count < test.blocks.size());
    std::size_t slot = test.count++;
    test.blocks[slot] = mem_malloc_for(limiter, size);
}

int retry_test_strategy(mlimiter_t *, std::uint32_t)
{
    auto held = std::ranges::find_if(test.blocks, [](void *block) { return block != nullptr; });
    if (held == test.blocks.end())
        return 0;
    mem_free(*held);
    *held = nullptr;
    test.retried = true;
    LOG_LINE(mlim_log_id, LOG_ERR, "lim: alloc failed in retry_test_strategy %d\n",
             static_cast<int>(held - test.blocks.begin()));
    return 1;
}

int fail_test_strategy(mlimiter_t *, std::uint32_t)
{
    LOG_LINE(mlim_log_id, LOG_ERR, "lim: alloc failed in fail_test_strategy \n");
    return 0;
}

void dump()
{
    if (!logger_enabled(mlim_log_id, LOG_INFO))
        return;
    for (const char *name : {"sys_retry_forever", "print", "ipage_print"})
        mlimiter_dump(mlimiter_by_name(name));
}

}  // namespace

void mlimiter_test()
{
    constexpr std::uint32_t table_size = 4096;
    mlimiter_t *print = mlimiter_by_name("print");
    mlimiter_t *scan = mlimiter_by_name("scan");
    mlimiter_t *fax = mlimiter_by_name("fax");
    DBG_ASSERT(print);
    DBG_ASSERT(fax);
    auto **aptrs = static_cast<void **>(mem_calloc(1, table_size));
    DBG_ASSERT(aptrs);
    test = {.blocks = {aptrs, table_size / sizeof *aptrs}};
    mlimiter_strategy_fn scan_strategy = scan->strategy;
    auto tell_use = [=] {
        TELL("lim: Current print %x scan %x fax %x\n", print->current, scan->current, fax->current);
    };

    mlimiter_start(print);
    take(print, 1 * MiB);
    mlimiter_set_strategy(scan, retry_test_strategy);
    for (std::uint32_t size : {1 * MiB, 512 * KiB, 512 * KiB})
        take(print, size);
    dump();
    TELL("lim: print @ 3meg\n");
    TELL("lim: mlimiter: starting scan \n");
    mlimiter_start(scan);
    for (std::uint32_t size : {412 * KiB, 512 * KiB, 512 * KiB}) {
        take(print, 512 * KiB);
        take(scan, size);
    }
    TELL("lim: Current print %d scan %d fax %d printavail %d\n", print->current, scan->current,
         fax->current, mlimiter_available(print));

    mlimiter_start(fax);
    TELL("lim: started fax \n");
    for (int round = 0; round < 2; ++round) {
        take(print, 512 * KiB);
        take(fax, 512 * KiB);
        if (round == 0)
            dump();
        tell_use();
    }
    while (!test.retried)
        take(scan, 512 * KiB);
    tell_use();
    dump();
    for (void *&block : test.blocks.first(test.count)) {
        mem_free(block);
        block = nullptr;
    }
    test.count = 0;
    test.retried = false;
    dump();

    TELL("lim: test for allocation failure on inactive limiter.\n");
    mlimiter_stop(scan);
    mlimiter_set_strategy(scan, fail_test_strategy);
    aptrs[0] = mem_malloc_for(scan, scan->max + 1);
    DBG_ASSERT(aptrs[0] == 0);
    mlimiter_set_strategy(scan, scan_strategy);

    TELL("lim: test for allocation failure on HUGE alloc\n");
    aptrs[0] = mem_malloc_for(fax, fax->max + 1);
    DBG_ASSERT(aptrs[0] == 0);

    TELL("lim: test for allocation failure on limit \n");
    aptrs[0] = mem_malloc_for(fax, fax->max - 1 * KiB);
    aptrs[1] = mem_malloc_for(fax, 1 * KiB);  // too much: the heap adds a few bytes to each block
    TELL("lim:  [0] %p [1] %p \n", aptrs[0], aptrs[1]);
    DBG_ASSERT(aptrs[1] == 0);
    DBG_ASSERT(aptrs[0]);
    mem_free(aptrs[0]);

    mem_free(aptrs);
    mlimiter_stop(fax);
    mlimiter_stop(print);
    LOG_LINE(mlim_log_id, LOG_ERR, "lim: %s passed\n", "mlimiter_test");
}
