// mlimiter.h: named budgets on a heap. Every allocation is charged to one.
//
// The limiters of the system heap share it: each started one is guaranteed its floor and gets an
// equal part of what is left, up to its cap. Starting and stopping shares the heap out again.
#pragma once

#include <cstdint>

#include "common/base/memory/memory.h"

constexpr std::uint32_t KiB = 1024;
constexpr std::uint32_t MiB = 1024 * KiB;

struct heap_t;

// Called without locks in the thread whose allocation failed; it may sleep. Returns 1 to try again.
using mlimiter_strategy_fn = int (*)(mlimiter_t *limiter, std::uint32_t size);

// The heap's lock guards what changes after the start-up, but for floor and cap.
struct mlimiter_t {
    heap_t *ms = nullptr;
    std::uint32_t max = 0;          // allocations beyond it are refused
    std::uint32_t highest_max = 0;  // the cap
    std::uint32_t lowest_max = 0;   // the floor
    mlimiter_strategy_fn strategy = nullptr;
    std::uint32_t active = 0;   // how often it was started and not stopped
    std::uint32_t current = 0;  // bytes in use, with all that the heap adds to a block
    std::uint32_t highwater = 0;
    // "syslimiter" for those that share its heap. It is only printed: blocks aren't charged to it.
    mlimiter_t *parent = nullptr;
    bool on_high_side = false;  // where its blocks lie in the heap, but for the brief ones
};

// --- the table: "uncached", "syslimiter", "sys_retry_forever", "print", "ipage_print", "scan",
// "fax", "thumbnails", "network", "lumeno"

// The limiters from this index on share the system heap.
constexpr int mlimiter_first_sharing = 2;

// Return null for what isn't in the table, or -1 as its index. The case of a name doesn't count.
mlimiter_t *mlimiter_by_name(const char *name);
mlimiter_t *mlimiter_by_index(int index);
const char *mlimiter_name(const mlimiter_t *limiter);
const char *mlimiter_name_at(int index);
int mlimiter_index_of_name(const char *name);

// --- use. Only mlimiter_dump() takes mem_system; for the others, the system's limiter is
// mlimiter_by_name("syslimiter").

void mlimiter_start(mlimiter_t *limiter);
void mlimiter_stop(mlimiter_t *limiter);
// What the limiter may still allocate, in bytes. Negative when its maximum was lowered below its
// use.
std::int32_t mlimiter_available(mlimiter_t *limiter);
// What one allocation could get now, given the budget and the heap's free chunks.
std::uint32_t mlimiter_largest_block(mlimiter_t *limiter);

// A block for DMA that is freed soon, though others of the limiter may stay for hours. It lies
// apart from them, so that it leaves no hole there. Null as from mem_malloc_limited().
void *mem_malloc_brief(mlimiter_t *limiter, std::uint32_t size, const char *file = __builtin_FILE(),
                       int line = __builtin_LINE());
// The opposite: a block that stays for long, though most of the system's don't.
void *mem_malloc_lasting(std::uint32_t size, const char *file = __builtin_FILE(),
                         int line = __builtin_LINE());

// Sets floor and cap. They take effect when the heap is shared out next.
void mlimiter_init(mlimiter_t *limiter, std::uint32_t lowest, std::uint32_t highest);
void mlimiter_set_strategy(mlimiter_t *limiter, mlimiter_strategy_fn strategy);
// Redistributes the system heap among all limiters; the argument is ignored.
void mlimiter_recompute(mlimiter_t *limiter);

// The lock of the limiter's heap. Taking it returns 1 when it was taken.
int mlimiter_lock(mlimiter_t *limiter);
void mlimiter_unlock(mlimiter_t *limiter);

void mlimiter_dump(mlimiter_t *limiter);

// --- strategies. Those with a warning log each failure.

int printf_warning_return_null_strategy(mlimiter_t *limiter, std::uint32_t size);
// Tries again every 10 ms.
int printf_warning_retry_forever_strategy(mlimiter_t *limiter, std::uint32_t size);
// Redistributes the heap and tries again, after 50 ms if the limiter has too little left.
int wait_retry_strategy(mlimiter_t *limiter, std::uint32_t size);
// Halts.
int printf_warning_dbgassert_return_null_strategy(mlimiter_t *limiter, std::uint32_t size);
