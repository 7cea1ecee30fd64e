#include "common/print/manager/print_memory.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/pages/job/print_job_api.h"
#include "common/print/manager/job_mgr.h"
#include "common/system/router/router.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t pause_ticks = 1;
constexpr std::uint32_t retry_ticks = 10;
constexpr unsigned retries_before_report = 10;

unsigned retries = 0;  // of all callers

// The job manager may be keeping pages for collating, and prints them then.
constexpr MESSAGE shortage{.msgType = MSG_OUT_OF_MEMORY};

void report_shortage()
{
    router_send_msg(JOBMGRID, &shortage);
}

// The scanner tries again by itself, and must not wait here. When it has enough, its client is slow
// to take the rows, and no page is to blame.
int scan_limiter_strategy(mlimiter_t *scan, std::uint32_t)
{
    if (scan->current < memory_for_a_scan && job_mgr_holds_pages())
        router_try_send_msg(JOBMGRID, &shortage);
    return 0;
}

}  // namespace

bool print_memory_has_left(std::uint32_t size)
{
    if (mem_get_limiter_headroom(print_mlimiter()) < size)
        mlimiter_recompute(print_mlimiter());
    return std::min(mem_get_limiter_headroom(print_mlimiter()), mem_get_free_size()) >= size;
}

bool print_memory_pause()
{
    if (print_memory_has_left(print_memory_reserve))
        return false;
    tx_thread_relinquish();  // whole pages may still lie in the job manager's mailbox
    if (!job_mgr_holds_pages())
        return false;
    report_shortage();
    tx_thread_sleep(pause_ticks);
    return true;
}

// Declared in print_job_api.h, for the modules below this one.
bool print_memory_wait_for(std::uint32_t size)
{
    constexpr std::uint32_t for_small_records = 512 * KiB;
    // A page may still be on its way to the job manager, and a scan may end that has the memory.
    constexpr unsigned most_vain_tries = 20 * TX_TICKS_PER_SECOND / retry_ticks;
    auto is_there = [=] {
        return print_memory_has_left(size + for_small_records) &&
               mlimiter_largest_block(print_mlimiter()) >= size;
    };
    for (unsigned tries = 1, vain_tries = 0; !is_there(); ++tries) {
        vain_tries = job_mgr_holds_pages() ? 0 : vain_tries + 1;
        if (vain_tries > most_vain_tries)
            return false;
        if (tries % retries_before_report == 0)
            report_shortage();
        tx_thread_sleep(retry_ticks);
    }
    return true;
}

int print_job_limiter_strategy(mlimiter_t *limiter, std::uint32_t size)
{
    DBG_ASSERT(limiter->active);
    if (mem_get_limiter_headroom(limiter) < size) {
        mlimiter_recompute(limiter);
        if (mem_get_limiter_headroom(limiter) >= size)
            return 1;
    }
    if (retries < retries_before_report) {
        ++retries;
        tx_thread_sleep(retry_ticks);
        return 1;
    }
    retries = 0;
    dbg_printf("[JMGR]memory low %ld bytes\n", mlimiter_available(limiter));
    report_shortage();
    return 1;
}

void print_memory_init()
{
    const std::uint32_t heap = mem_get_heap_max_footprint(nullptr);
    DBG_ASSERT(heap > memory_beside_printing + print_memory_reserve);
    mlimiter_init(print_mlimiter(), print_mlimiter()->lowest_max, heap - memory_beside_printing);
    mlimiter_recompute(print_mlimiter());
    for (const char *name : {"print", "ipage_print"})
        mlimiter_set_strategy(mlimiter_by_name(name), print_job_limiter_strategy);
    mlimiter_set_strategy(mlimiter_by_name("scan"), scan_limiter_strategy);
}
