#include "common/network/wifi/chip.h"

#include <utility>

#include "common/network/wifi/configuration/wifi_config.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t poll_ticks = 10;
constexpr std::uint32_t switch_limit_ticks = 10 * TX_TICKS_PER_SECOND;

constexpr wifi_chip no_chip{};

struct {
    const wifi_chip *current = &no_chip;
    unsigned users = 0;
} attached;

}  // namespace

void wifi_chip_attach(const wifi_chip &chip)
{
    attached.current = &chip;
    wifi_config_chip_came();
}

void wifi_chip_detach()
{
    const wifi_chip *gone = std::exchange(attached.current, &no_chip);
    if (gone->forget)
        gone->forget();
    while (attached.users > 0)
        tx_thread_sleep(1);
    if (gone != &no_chip)
        wifi_config_chip_went();
}

wifi_chip_use::wifi_chip_use() : chip_{attached.current}
{
    ++attached.users;
}

wifi_chip_use::~wifi_chip_use()
{
    --attached.users;
}

bool wifi_chip_switch(std::uint8_t vif, bool on)
{
    wifi_chip_call(on ? &wifi_chip::turn_on : &wifi_chip::turn_off, vif);
    for (std::uint32_t i = 0; i < switch_limit_ticks && WlanIsRadioOn(); i += poll_ticks) {
        if (wifi_chip_use chip; chip->is_up && chip->is_up(vif) == on)
            return true;
        tx_thread_sleep(poll_ticks);
    }
    return false;
}
