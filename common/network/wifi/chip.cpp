#include "common/network/wifi/chip.h"

#include <utility>

#include "common/network/wifi/configuration/wifi_config.h"
#include "kits/kernel/kernel.h"

namespace {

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
