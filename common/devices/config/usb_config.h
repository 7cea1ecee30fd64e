// usb_config.h: the USB device controller, the USB host and the PHYs that they share.
#pragma once

#include <cstdint>

// --- the device controller. Only controller 0 with port 0 exists.

unsigned asic_usb_irq(unsigned controller, unsigned port);
std::uint32_t asic_usb_base(unsigned controller, unsigned port);
// Where its capability registers begin. The operational ones follow them.
std::uint32_t asic_usb_op_base(unsigned controller, unsigned port);

// --- the PHYs

struct usb_phy_registers_t {
    std::uint32_t base_address;
    char name[9];
};
struct usb_phy_config_t {
    std::uint32_t num_phys;
    const usb_phy_registers_t *phy_reg_settings;      // one for each PHY
    const usb_phy_registers_t *phy_pll_reg_settings;  // the one PLL that they share
};
// Returns 0.
int usb_phy_config(const usb_phy_config_t **config);

// Begin and end the use of the PHY with that name; an unknown name changes nothing. All PHYs have
// power as long as one is in use. `in_use` is kept by the caller, with a bit for each PHY.
void usb_phy_power_on_ws(const char *name, const usb_phy_config_t *config, std::uint32_t *in_use);
void usb_phy_power_down_ws(const char *name, const usb_phy_config_t *config, std::uint32_t *in_use);

// --- the host

struct usb_host_block_t {
    unsigned interrupt;
    std::uint32_t base;
};
struct usb_host_config_t {
    std::uint32_t num_hosts;
    const usb_host_block_t *block_config;  // one for each host
};
// Switches the host's clocks on, calls the two functions below, and gives the host's record.
// Returns 0.
int ontime_config(const usb_host_config_t **config);

// Tells the Wi-Fi driver which host its module is on.
void usb_wifi_host_select(unsigned host);
// Registers the power driver "wifi".
void usb_host_wifi_pwr_init();
