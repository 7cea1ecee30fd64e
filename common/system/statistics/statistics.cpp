#include "common/system/statistics/statistics.h"

#include "common/base/debug/assert.h"
#include "common/base/threads/threads.h"
#include "common/system/platform/platform.h"

namespace {

constexpr std::uint32_t ticks_an_hour = 60 * 60 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t stack_size = 2048;
constexpr unsigned priority = 30;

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
    tx_status status = threads_create(thread, "statistics", count_hours, 0, stack_size, priority,
                                      priority, 0, true);
    DBG_ASSERT_VALUE(status == TX_SUCCESS, status);
}
