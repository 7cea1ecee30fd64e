#include "common/asic/power/asic_ticks.h"

#include <algorithm>

#include "common/asic/power/asic_pwr.h"
#include "common/devices/timer/timer.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t usec_per_tick = 10000;

struct {
    bool tick_stopped = false;
    std::uint64_t stopped_at = 0;
    std::uint64_t usec_asleep = 0;
} sleep_time;

// The hardware's clock, which the power leaves alone. With interrupts masked a wrap may not have
// been counted yet.
std::uint64_t usec_since_start()
{
    static std::uint64_t last = 0;
    std::uint64_t wraps;
    std::uint32_t usec;
    do {
        wraps = timer_get_usec_wraps();
        usec = timer_get_usec();
    } while (wraps != timer_get_usec_wraps());

    irq_guard masked;
    std::uint64_t now = wraps << 32 | usec;
    if (now < last)
        now += std::uint64_t{1} << 32;
    return last = now;
}

}  // namespace

std::uint32_t asic_pwr_get_system_ticks()
{
    auto ticks = static_cast<std::uint32_t>(usec_since_start() / usec_per_tick);
    return std::max(ticks, tx_time_get());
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
    sleep_time.stopped_at = usec_since_start();
}

void asic_ticks_go_on()
{
    if (!sleep_time.tick_stopped)
        return;
    sleep_time.tick_stopped = false;
    sleep_time.usec_asleep += usec_since_start() - sleep_time.stopped_at;
}
