// usb_phy.cpp: switches the USB PHYs on and off. Their PLL is switched on with them, and stays on.
#include <cstring>
#include <iterator>

#include "common/base/debug/logger.h"
#include "common/devices/config/hand_out.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/cpu/cpu_support.h"
#include "kits/board/bus.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_USB_DEVICE);

constexpr std::uint32_t pll_control = 0x08;
constexpr std::uint32_t pll_on = 1u << 9;
constexpr std::uint32_t pll_settle_usec = 200;
constexpr std::uint32_t phy_control = 0x0C;
constexpr std::uint32_t phy_on = 1u << 15;

// Returns the number of PHYs when none has that name.
std::uint32_t find_phy(const char *name, const usb_phy_config_t &config)
{
    std::uint32_t phy = 0;
    while (phy < config.num_phys && std::strcmp(config.phy_reg_settings[phy].name, name) != 0)
        ++phy;
    return phy;
}

// `state` is phy_on or 0.
void switch_phys(const usb_phy_config_t &config, std::uint32_t state)
{
    for (std::uint32_t phy = 0; phy < config.num_phys; ++phy)
        bus_write_bits(config.phy_reg_settings[phy].base_address + phy_control, phy_on, state);
}

}  // namespace

int usb_phy_config(const usb_phy_config_t **config)
{
    static constexpr usb_phy_registers_t phys[] = {{0xFC00F040, "device"}, {0xFC00F080, "wifi"}};
    static constexpr usb_phy_registers_t pll = {0xFC00F000, "pll"};
    static constexpr usb_phy_config_t record = {std::size(phys), phys, &pll};
    return hand_out(&record, config);
}

void usb_phy_power_on_ws(const char *name, const usb_phy_config_t *config, std::uint32_t *in_use)
{
    std::uint32_t phy = find_phy(name, *config);
    if (phy == config->num_phys)
        return;
    if (*in_use == 0) {
        LOG_LINE(log_id, LOG_DEBUG, "%s: usb phy pll\n", __func__);
        bus_write_bits(config->phy_pll_reg_settings->base_address + pll_control, pll_on, pll_on);
        cpu_spin_delay_usec(pll_settle_usec);
    }
    *in_use |= 1u << phy;
    switch_phys(*config, phy_on);
    LOG_LINE(log_id, LOG_DEBUG, "%s: usb phy:%#x # = %d\n", __func__, *in_use, phy);
}

void usb_phy_power_down_ws(const char *name, const usb_phy_config_t *config, std::uint32_t *in_use)
{
    std::uint32_t phy = find_phy(name, *config);
    if (phy == config->num_phys)
        return;
    LOG_LINE(log_id, LOG_DEBUG, "%s: usb phy:%#x # = %d\n", __func__, *in_use, phy);
    *in_use &= ~(1u << phy);
    if (*in_use == 0)
        switch_phys(*config, 0);
}
