#include "common/network/link/ethernet/awake_estimator.h"

#include <algorithm>

#include "kits/kernel/kernel.h"

namespace {

// The terms of the formula in the header.
constexpr std::int32_t per_mille = 1000;
constexpr std::int32_t asleep_power = 550, awake_extra_power = 550, power_scale = 100;
constexpr std::int32_t sample_weight = 64;  // per mille
constexpr std::int32_t budget = 75'000;
constexpr std::int32_t gain = 1815;       // per mille
constexpr std::int32_t least_share = 50;  // per mille
constexpr std::int64_t shortest_wake_ms = 1000, longest_wake_ms = 5000;

struct period {
    std::int64_t awake_ms, asleep_ms;
    std::int64_t total_ms() const { return awake_ms + asleep_ms; }
};

period between(const asic_pwr_tick_snapshot &from, const asic_pwr_tick_snapshot &to)
{
    return {std::int64_t{to.kernel_ticks - from.kernel_ticks} * TX_MSEC_PER_TICK,
            std::int64_t{to.ticks_asleep - from.ticks_asleep} * TX_MSEC_PER_TICK};
}

}  // namespace

void awake_estimator::reset(const asic_pwr_tick_snapshot &now)
{
    *this = {};
    start_ = last_ = now;
}

void awake_estimator::update(const asic_pwr_tick_snapshot &now)
{
    auto seconds = static_cast<std::uint32_t>(between(start_, now).total_ms() / 1000);
    period recent = between(last_, now);
    if (seconds <= seconds_accounted_ || recent.asleep_ms == 0)
        return;

    auto share = static_cast<std::int32_t>(recent.awake_ms * per_mille / recent.total_ms());
    std::int32_t sample = (asleep_power + share * awake_extra_power / per_mille) * power_scale;
    if (seconds_accounted_ == 0)
        average_ = sample;
    for (; seconds_accounted_ < seconds; ++seconds_accounted_)
        average_ = (sample * sample_weight + average_ * (per_mille - sample_weight)) / per_mille;

    std::int32_t excess = (average_ - budget) * per_mille / budget;
    target_share_ = std::clamp(neutral_share - gain * excess / per_mille, least_share, per_mille);
    last_ = now;
}

std::uint32_t awake_estimator::wake_time_ms(const asic_pwr_tick_snapshot &now) const
{
    period recent = between(last_, now);
    std::int64_t share = std::min(target_share_, per_mille - 1);
    std::int64_t wake_ms =
        (share * recent.total_ms() - recent.awake_ms * per_mille) / (per_mille - share);
    return static_cast<std::uint32_t>(std::clamp(wake_ms, shortest_wake_ms, longest_wake_ms));
}
