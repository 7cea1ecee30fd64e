// eth_phy_vnd.h: the driver of the chip's own 10/100 PHY, for the generic layer and the command
// "ethphy"; and the registers that all three use.
//
// Results are ETH_PHY_OK or ETH_PHY_FAIL.
#pragma once

#include <cstdint>
#include <optional>

#include "common/devices/ethernet/eth_phy.h"

enum eth_phy_register : std::uint8_t {
    ETH_PHY_REG_CONTROL = 0,
    ETH_PHY_REG_STATUS = 1,
    ETH_PHY_REG_ID_HIGH = 2,
    ETH_PHY_REG_ID_LOW = 3,
    REG_PHY_SPECIFIC_CONTROL1 = 16,
    REG_PHY_SPECIFIC_STATUS = 17,
    REG_PHY_INTERRUPT_ENABLE = 18,
    REG_PHY_INTERRUPT_STATUS = 19,  // reading clears it
    REG_PHY_OUTPUT_MODES = 22,
    REG_PHY_SPECIFIC_CONTROL2 = 28,
    REG_PHY_INDIRECT_ADDRESS = 29,
    REG_PHY_INDIRECT_DATA = 30,
    ETH_PHY_REG_LAST = 31,
};

enum eth_phy_control_bit : std::uint16_t {
    phy_speed_1000 = 1 << 6,
    phy_full_duplex = 1 << 8,
    phy_restart_autoneg = 1 << 9,
    phy_power_down = 1 << 11,
    phy_autoneg = 1 << 12,
    phy_speed_100 = 1 << 13,
    phy_loopback = 1 << 14,
    phy_reset = 1 << 15,
};

// The registers of one PHY on the bus.
struct eth_phy_port {
    eth_phy_mdio mdio = {};
    std::uint8_t phy_addr = 0;

    std::optional<std::uint16_t> read(std::uint8_t reg) const
    {
        std::uint16_t value = 0;
        return mdio.read(phy_addr, reg, &value) == 0 ? std::optional{value} : std::nullopt;
    }
    int write(std::uint8_t reg, std::uint16_t value) const
    {
        return mdio.write(phy_addr, reg, value) == 0 ? ETH_PHY_OK : ETH_PHY_FAIL;
    }
    int change(std::uint8_t reg, std::uint16_t clear, std::uint16_t set) const
    {
        auto value = read(reg);
        return value ? write(reg, (*value & ~clear) | set) : ETH_PHY_FAIL;
    }
};

// What the generic layer needs of a vendor's driver.
struct eth_phy_vnd_api {
    int (*vnd_open)(const eth_phy_port &port, std::uint32_t phy_id);
    void (*vnd_close)();
    // Adds speed and duplex to the flags of a link that is up, or clears all while they aren't
    // known.
    int (*vnd_get_link_status)(std::uint32_t &flags);
    // Returns the nearest fixed configuration that the PHY supports.
    std::uint32_t (*vnd_validate_link_config)(std::uint32_t flags);
    // Returns what to write into the control register for the change to take effect.
    std::uint16_t (*vnd_set_link_config)(std::uint16_t old_control, std::uint16_t new_control);
    int (*vnd_set_outputs)(bool on);  // the LEDs of the socket
    int (*vnd_power_save)(std::uint8_t level, std::uint8_t command);
    void (*vnd_register_link_notify)(void (*notify_func)());
};
const eth_phy_vnd_api &eth_phy_vnd_init();

// --- for the command

const eth_phy_port &eth_phy_vnd_port();
// Resets the PHY, which keeps its settings, and waits for that.
int eth_phy_vnd_sw_reset();
void eth_phy_register_command();
