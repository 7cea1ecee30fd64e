/*
 * Holds the table of limiters, the memory budgets, and divides the system heap among those that
 * are started. The first start and the last stop of a limiter lead to mlimiter_recompute, which
 * sets aside what is in use or guaranteed and lets mlimiter_distribute turn the rest into new
 * values of max. The strategies at the end answer a refused allocation: 1 asks for another try, 0
 * gives up. Limiters on the same heap are guarded by that heap's lock.
 */
#include "common/base/memory/mlimiter.h"

#include <algorithm>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/base/map/key_table.h"
#include "common/base/memory/heap.h"
#include "common/base/memory/log_ids.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t no_bound = 0xFFFFFFFF;

mlimiter_t uncached{.max = MiB, .highest_max = MiB, .lowest_max = MiB};
// Its max and highest_max become the size of the system heap once that is created; lowest_max
// stays, as the part kept from the others.
mlimiter_t syslimiter{.max = no_bound, .highest_max = no_bound, .lowest_max = 2 * MiB};
mlimiter_t sys_retry_forever{.highest_max = 2 * MiB,
                             .lowest_max = 64 * KiB,
                             .strategy = printf_warning_retry_forever_strategy};
mlimiter_t print{.highest_max = no_bound, .lowest_max = MiB, .on_high_side = true};
// Unlike the others that share the heap, this one may allocate before its first start.
mlimiter_t ipage_print{.max = no_bound, .highest_max = no_bound, .lowest_max = MiB};
mlimiter_t scan{.highest_max = no_bound, .lowest_max = MiB};
// With lowest_max left at 0, a started fax is guaranteed nothing beyond its share.
mlimiter_t fax{.highest_max = 32 * MiB, .strategy = printf_warning_return_null_strategy};
mlimiter_t thumbnails{
    .highest_max = 8 * MiB, .lowest_max = MiB, .strategy = printf_warning_return_null_strategy};
mlimiter_t network{.highest_max = 400 * KiB,
                   .lowest_max = 256 * KiB,
                   .strategy = printf_warning_return_null_strategy};
mlimiter_t lumeno{.highest_max = 96 * MiB,
                  .lowest_max = 32 * MiB,
                  .strategy = printf_warning_return_null_strategy};

// The two tables run in parallel and end with null, so a new limiter needs the same place in both.
// Positions count: syslimiter must stay at index 1, and those that share its heap follow from
// mlimiter_first_sharing on.
constexpr const char *limiter_names[] = {
    "uncached", "syslimiter", "sys_retry_forever", "print",  "ipage_print", "scan",
    "fax",      "thumbnails", "network",           "lumeno", nullptr};
constexpr mlimiter_t *limiter_records[] = {
    &uncached, &syslimiter, &sys_retry_forever, &print,  &ipage_print, &scan,
    &fax,      &thumbnails, &network,           &lumeno, nullptr};
constexpr keyed_table<mlimiter_t> limiters{limiter_names, limiter_records};

// The limiter's ms must not change while a guard lives, as unlocking reads it again. A copy would
// unlock twice.
class limiter_guard {
public:
    explicit limiter_guard(mlimiter_t *limiter) : limiter_{limiter} { mlimiter_lock(limiter); }
    ~limiter_guard() { mlimiter_unlock(limiter_); }
    limiter_guard(const limiter_guard &) = delete;
    limiter_guard &operator=(const limiter_guard &) = delete;

private:
    mlimiter_t *limiter_;
};

// --- sharing the system heap

// The size that a started limiter is guaranteed. With `keeping_use`, at least its current use.
std::uint32_t floor_of(const mlimiter_t &limiter, bool keeping_use)
{
    return keeping_use ? std::max(limiter.current, limiter.lowest_max) : limiter.lowest_max;
}

std::uint32_t room_above_floor(const mlimiter_t &limiter, bool keeping_use)
{
    std::uint32_t floor = floor_of(limiter, keeping_use);
    // With the use counted in, the floor can lie above the cap; that leaves no room, where a plain
    // subtraction would wrap to a huge one.
    return limiter.highest_max > floor ? limiter.highest_max - floor : 0;
}

// Splits the pool among the started limiters, on top of their floors. The one closest to its cap is
// served first, and what it doesn't need goes to the others.
void mlimiter_distribute(std::uint32_t pool, bool keeping_use)
{
    std::vector<mlimiter_t *> started;
    for (int i = mlimiter_first_sharing; mlimiter_t *limiter = limiters.at(i); ++i) {
        if (limiter->active > 0)
            started.push_back(limiter);
    }
    std::ranges::stable_sort(
        started, {}, [=](mlimiter_t *limiter) { return room_above_floor(*limiter, keeping_use); });
    std::uint32_t waiting = started.size();
    for (mlimiter_t *limiter : started) {
        // Rooms of 5, 20 and 20 MiB and a pool of 25 give 5 first, as 25 / 3 is more than it can
        // take, then 20 / 2 = 10, then the last 10. Without the sorting, a small room served last
        // could not pass on its rest.
        std::uint32_t share = std::min(pool / waiting, room_above_floor(*limiter, keeping_use));
        limiter->max = std::min(floor_of(*limiter, keeping_use) + share, limiter->highest_max);
        pool -= share;
        --waiting;
    }
}

const char *status_text(const mlimiter_t &limiter)
{
    return limiter.active > 0 ? " " : "ERROR limiter not active!";
}

}  // namespace

// --- the table

mlimiter_t *mlimiter_by_name(const char *name)
{
    return limiters.by_name(name);
}

mlimiter_t *mlimiter_by_index(int index)
{
    return limiters.at(index);
}

const char *mlimiter_name(const mlimiter_t *limiter)
{
    return limiters.name_of(limiter);
}

const char *mlimiter_name_at(int index)
{
    return limiters.name_at(index);
}

int mlimiter_index_of_name(const char *name)
{
    return limiters.index_of(name);
}

// --- use

int mlimiter_lock(mlimiter_t *limiter)
{
    // Before its heap is assigned, a limiter has nothing to lock, and that counts as success; null
    // gives 0.
    return limiter && (!limiter->ms || heap_lock(limiter->ms));
}

void mlimiter_unlock(mlimiter_t *limiter)
{
    if (limiter && limiter->ms)
        heap_unlock(limiter->ms);
}

void mlimiter_start(mlimiter_t *limiter)
{
    DBG_ASSERT(limiter);
    limiter_guard guard{limiter};
    // Further starts only count. For a limiter on the system heap, the recompute takes the same
    // lock again under this guard, so the lock must let its own thread in twice.
    if (limiter->active++ == 0)
        mlimiter_recompute(limiter);
}

void mlimiter_stop(mlimiter_t *limiter)
{
    DBG_ASSERT(limiter);
    limiter_guard guard{limiter};
    if (limiter->active > 0)
        --limiter->active;
    // The stopped limiter keeps its max, and what it still holds stays reserved.
    if (limiter->active == 0)
        mlimiter_recompute(limiter);
}

std::int32_t mlimiter_available(mlimiter_t *l)
{
    DBG_ASSERT(l);
    limiter_guard guard{l};
    // A recompute may set max below the use, and the result is then negative: 1 MiB allowed and 3
    // in use give -2 MiB.
    return static_cast<std::int32_t>(l->max - l->current);
}

std::uint32_t mlimiter_largest_block(mlimiter_t *limiter)
{
    constexpr std::uint32_t overhead = 128;  // with the alignment for DMA
    // A block must fit both the budget left and the largest free piece of the heap, so the smaller
    // one decides.
    std::uint32_t most =
        std::min(mem_get_limiter_headroom(limiter), heap_largest_chunk(limiter->ms));
    return most > overhead ? most - overhead : 0;
}

void mlimiter_init(mlimiter_t *limiter, std::uint32_t lowest, std::uint32_t highest)
{
    // These are only the bounds; max follows with the next recompute.
    limiter->lowest_max = lowest;
    limiter->highest_max = highest;
}

void mlimiter_set_strategy(mlimiter_t *limiter, mlimiter_strategy_fn strategy)
{
    if (!limiter)
        return;
    limiter_guard guard{limiter};
    limiter->strategy = strategy;
}

void mlimiter_recompute(mlimiter_t *)
{
    limiter_guard guard{&syslimiter};
    std::uint32_t reserved = 0;
    std::uint32_t floors = 0;
    // Begins at syslimiter, while the distribution begins behind it: its floor or use is set
    // aside, but it gets no share.
    constexpr int syslimiter_index = 1;
    for (int i = syslimiter_index; mlimiter_t *limiter = limiters.at(i); ++i) {
        bool started = limiter->active > 0;
        reserved += started ? floor_of(*limiter, true) : limiter->current;
        floors += started ? limiter->lowest_max : 0;
    }
    std::uint32_t total = syslimiter.max;
    if (total < floors)
        LOG_LINE(mlim_log_id, LOG_ERR,
                 "lim: Minimum for all limiters (%d bytes) is greater than total system memory "
                 "(%d bytes)!",
                 floors, total);
    // If use and floors don't fit together, only the floors count, and a heavy user may get a max
    // below its use. Example where they fit: of 33 MiB, 2 are set aside for syslimiter, print has
    // a floor of 1 and no use, scan uses 20, and nothing else is started or held. That reserves
    // 23, and the 10 left are halved: print may have 6, scan 25.
    bool keeping_use = total >= reserved;
    // Without room for all floors the difference wraps, and all may grow up to their caps.
    mlimiter_distribute(total - (keeping_use ? reserved : floors), keeping_use);
}

void mlimiter_dump(mlimiter_t *limiter)
{
    if (!limiter)
        limiter = &syslimiter;
    dbg_printf(
        "LIM [%s] (%08p)\n   :       .ms 0x%08x     max %08d\n   :     h_max   %08d   "
        "l_max %08d  strategy 0x%08p\n   :    active   %08d  parent 0x%08p \n   : highwater  "
        " %08d current %08d\n",
        mlimiter_name(limiter), limiter, limiter->ms, limiter->max, limiter->highest_max,
        limiter->lowest_max, limiter->strategy, limiter->active, limiter->parent,
        limiter->highwater, limiter->current);
}

// --- strategies

int printf_warning_return_null_strategy(mlimiter_t *limiter, std::uint32_t size)
{
    LOG_LINE(mlim_log_id, LOG_ERR,
             "lim: alloc of %d failed in %s\n   : on limiter %s current %d max %d %s\n", size,
             __func__, mlimiter_name(limiter), limiter->current, limiter->max,
             status_text(*limiter));
    return 0;
}

int printf_warning_retry_forever_strategy(mlimiter_t *limiter, std::uint32_t size)
{
    LOG_LINE(mlim_log_id, LOG_ERR,
             "lim: alloc of %d failed in %s\n   : on limiter %p current %d max %d %s \n", size,
             __func__, limiter, limiter->current, limiter->max, status_text(*limiter));
    // Lets other threads run and free something. The tries have no limit, so a request that never
    // fits holds its thread for good.
    tx_thread_sleep(1);
    return 1;
}

int wait_retry_strategy(mlimiter_t *limiter, std::uint32_t size)
{
    constexpr std::uint32_t pause_ticks = 5;
    // What others have freed since the last recompute can raise this limiter's max at once, which
    // may spare the sleep.
    mlimiter_recompute(limiter);
    if (mem_get_limiter_headroom(limiter) < size)
        tx_thread_sleep(pause_ticks);
    return 1;
}

int printf_warning_dbgassert_return_null_strategy(mlimiter_t *lim, std::uint32_t size)
{
    LOG_LINE(mlim_log_id, LOG_ERR,
             "lim: alloc of %d failed in %s\n   : on limiter %p current %d max %d \n", size,
             __func__, lim, lim->current, lim->max);
    // Tells a limiter that isn't started from one that is used up; the next assertion fails in
    // either case.
    DBG_ASSERT(lim->active);
    DBG_ASSERT(0 == 1);
    return 0;
}
