// eth_phy.h: the Ethernet PHY, as far as IEEE 802.3 clause 22 defines it. What belongs to the
// chip's maker is in eth_phy_vnd.h.
//
// There is one PHY. The layer has no lock: its callers serialise their calls.
#pragma once

#include <cstdint>

constexpr int ETH_PHY_OK = 0;
// The management bus doesn't answer; from eth_phy_open() any failure.
constexpr int ETH_PHY_FAIL = -1;
// The link's status can't be told: a reset or a negotiation takes more than a second.
constexpr int ETH_PHY_TIMEOUT = -11;

// One word describes a link, or how it is configured.
enum eth_phy_flag : std::uint32_t {
    ETH_PHY_LINK_UP = 0x1,  // in a status
    ETH_PHY_AUTONEG = 0x1,  // in a configuration
    ETH_PHY_HALF_DUPLEX = 0x10,
    ETH_PHY_FULL_DUPLEX = 0x20,
    ETH_PHY_10 = 0x100,
    ETH_PHY_100 = 0x200,
    ETH_PHY_1000 = 0x400,
};

// The management bus. Both return 0 or an error, and work in interrupt context too.
struct eth_phy_mdio {
    int (*read)(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t *value);
    int (*write)(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t value);
};

using eth_phy_handle = struct eth_phy_context *;

void eth_phy_init(const eth_phy_mdio &mdio);
// Resets the PHY. The handle is null after a failure.
int eth_phy_open(std::uint8_t phy_addr, eth_phy_handle *hndl);
void eth_phy_close(eth_phy_handle hndl);

// `notify_func` is called in interrupt context when the link has changed. Once for each open.
int eth_phy_register_link_notify(eth_phy_handle hndl, void (*notify_func)());

// The flags are 0 after a failure, and for a link that is down.
int eth_phy_get_link_status(eth_phy_handle hndl, std::uint32_t *flags);
int eth_phy_get_link_config(eth_phy_handle hndl, std::uint32_t *flags);
// A fixed speed that the PHY lacks becomes the nearest one.
int eth_phy_set_link_config(eth_phy_handle hndl, std::uint32_t flags);

// Takes the power manager's level and command, and returns pwr_mgr_accepted. The link stays up
// unless the level is "off".
int eth_phy_power_save(eth_phy_handle hndl, std::uint8_t level, std::uint8_t command);
