// awake_estimator.h: how long a sleeping printer stays awake when the network has woken it.
//
// Power use is estimated, in a unit of its own, from the share of time awake, a (in per mille), as
//
//     sample = 55,000 + 55 a        average = 0.064 sample + 0.936 average, once a second
//
// The budget is 75,000, which a = 363 just meets. The target share r is corrected by the excess,
// x = (average - 75,000) / 75, as r = 363 - 1.815 x. A wake-up then lasts until the share since the
// last update has reached r. So quiet networks get long wake-ups, and busy ones short ones.
#pragma once

#include <cstdint>

#include "common/devices/asic/power/asic_pwr.h"

class awake_estimator {
public:
    // Begins anew. To be called when the printer goes to sleep from full power.
    void reset(const asic_pwr_tick_snapshot &now);
    // Accounts for the time since the last call. To be called when the printer goes back to sleep
    // after a wake-up.
    void update(const asic_pwr_tick_snapshot &now);
    // How long the wake-up that begins now may last: from 1 to 5 seconds.
    std::uint32_t wake_time_ms(const asic_pwr_tick_snapshot &now) const;

private:
    static constexpr std::int32_t neutral_share = 363;

    asic_pwr_tick_snapshot start_ = {};
    asic_pwr_tick_snapshot last_ = {};
    std::uint32_t seconds_accounted_ = 0;
    std::int32_t average_ = 0;
    std::int32_t target_share_ = neutral_share;
};
