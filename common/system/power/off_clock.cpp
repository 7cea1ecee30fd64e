#include "common/system/power/off_clock.h"

#include "common/devices/asic/power/asic_pwr.h"
#include "kits/kernel/kernel.h"

void off_clock::update(bool condition, std::uint32_t minutes)
{
    bool ran = runs_;
    runs_ = condition && minutes > 0;
    ticks_ = minutes * 60 * TX_TICKS_PER_SECOND;
    if (runs_ && !ran)
        since_ = asic_pwr_get_system_ticks();
}

// While the condition doesn't hold, it is looked at again after the whole time.
void off_clock::limit_sleep() const
{
    if (ticks_ > 0)
        asic_pwr_wake_within(runs_ ? ticks_left() : ticks_);
}

std::uint32_t off_clock::ticks_left() const
{
    std::uint32_t passed = asic_pwr_get_system_ticks() - since_;
    return passed < ticks_ ? ticks_ - passed : 0;
}
