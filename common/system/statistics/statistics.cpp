#include "common/system/statistics/statistics.h"

#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/system/platform/platform.h"

namespace {

constexpr std::uint32_t ticks_an_hour = 60 * 60 * TX_TICKS_PER_SECOND;

tx_thread thread;

void count_hours(std::uintptr_t)
{
    for (;;) {
        tx_thread_sleep(ticks_an_hour);
        plat_count_hour();
    }
}

}  // namespace

void statistics_config_init()
{
    tx_status status = threads_start(thread, "statistics", count_hours,
                                     {.stack_size = 2048, .priority = 30, .time_slice = 0});
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}
