#include "common/devices/asic/power/asic_ticks.h"

#include <algorithm>

#include "common/devices/asic/power/asic_pwr.h"
#include "common/devices/timer/timer.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t usec_per_tick = 1000 * TX_MSEC_PER_TICK;

struct {
    bool tick_stopped = false;
    std::uint64_t stopped_at = 0;
    std::uint64_t usec_asleep = 0;
} sleep_time;

}  // namespace

// The hardware timer's time in ticks, or the kernel's count where that is ahead. The kernel counts
// in 32 bits, and not during sleep. So its count is close to the time spent awake, which tells how
// often it has wrapped.
std::uint32_t asic_ticks_at(std::uint64_t usec_since_start, std::uint64_t usec_asleep,
                            std::uint32_t kernel_ticks)
{
    auto ticks = static_cast<std::int64_t>(usec_since_start / usec_per_tick);
    auto awake = ticks - static_cast<std::int64_t>(usec_asleep / usec_per_tick);
    auto kernel_lead = static_cast<std::int32_t>(kernel_ticks - static_cast<std::uint32_t>(awake));
    return static_cast<std::uint32_t>(std::max(ticks, awake + kernel_lead));
}

std::uint32_t asic_pwr_get_system_ticks()
{
    std::uint64_t usec = timer_get_usec_since_start();
    return asic_ticks_at(usec, sleep_time.usec_asleep, tx_time_get());
}

void asic_pwr_get_tick_snapshot(asic_pwr_tick_snapshot *snapshot)
{
    irq_guard masked;
    snapshot->kernel_ticks = tx_time_get();
    snapshot->ticks_asleep = static_cast<std::uint32_t>(sleep_time.usec_asleep / usec_per_tick);
}

void asic_ticks_stop()
{
    sleep_time.tick_stopped = true;
    sleep_time.stopped_at = timer_get_usec_since_start();
}

void asic_ticks_go_on()
{
    if (!sleep_time.tick_stopped)
        return;
    sleep_time.tick_stopped = false;
    sleep_time.usec_asleep += timer_get_usec_since_start() - sleep_time.stopped_at;
}
