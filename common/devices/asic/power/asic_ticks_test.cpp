#include "common/devices/asic/power/asic_ticks.h"

#include <gtest/gtest.h>

namespace {

TEST(SystemTicks, go_on_evenly_when_either_count_wraps)
{
    constexpr std::uint64_t usec_per_tick = 10'000, wrap = std::uint64_t{1} << 32;
    const struct {
        const char *name;
        std::uint64_t asleep;       // in ticks
        std::uint64_t kernel_lead;  // by so many ticks the kernel started before the hardware timer
        std::uint64_t ahead;        // how far the result is before the hardware timer
    } cases[] = {
        // The larger count is the result: the kernel's, until it has stood still for longer than
        // its lead.
        {"never asleep", 0, 0, 0},
        {"never asleep, the kernel first", 0, 3, 3},
        {"asleep for a minute", 6000, 3, 0},
        {"mostly asleep", wrap - 100'000, 3, 0},
    };
    for (const auto &[name, asleep, kernel_lead, ahead] : cases) {
        // The hardware timer's count wraps at the first of these ticks, the kernel's at the second.
        for (std::uint64_t middle : {wrap, wrap + asleep}) {
            for (std::uint64_t now = middle - 5; now < middle + 5; ++now) {
                auto kernel_ticks = static_cast<std::uint32_t>(now - asleep + kernel_lead);
                EXPECT_EQ(asic_ticks_at(now * usec_per_tick, asleep * usec_per_tick, kernel_ticks),
                          static_cast<std::uint32_t>(now + ahead))
                    << name << ", tick " << now;
            }
        }
    }
}

}  // namespace
