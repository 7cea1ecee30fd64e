// eth_mac_link.cpp: the management bus to the PHY, and the link's speed and duplex.
#include <iterator>

#include "common/devices/ethernet/eth_mac_context.h"
#include "common/devices/ethernet/eth_phy.h"
#include "common/devices/polling/polling.h"
#include "common/system/power/pwr_mgr.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

enum gmii_bit : std::uint32_t {
    gmii_read = 0,
    gmii_busy = 1 << 0,
    gmii_write = 1 << 1,
    gmii_clock_range = 4 << 2,  // the MAC's code for the bus clock
};
constexpr unsigned gmii_register_shift = 6;
constexpr unsigned gmii_phy_shift = 11;
constexpr std::uint32_t gmii_number_mask = 0x1F;  // of a register's number, and of a PHY's
constexpr std::uint32_t mdio_poll_usec = 10;
constexpr int mdio_polls = 100'000;  // a second

// Longer than the link layer debounces a change.
constexpr std::uint32_t link_change_awake_ms = 2500;

// The PHY's flags for each eth_link_option.
constexpr std::uint32_t phy_flags_of[] = {
    ETH_PHY_AUTONEG,
    ETH_PHY_10 | ETH_PHY_HALF_DUPLEX,
    ETH_PHY_10 | ETH_PHY_FULL_DUPLEX,
    ETH_PHY_100 | ETH_PHY_HALF_DUPLEX,
    ETH_PHY_100 | ETH_PHY_FULL_DUPLEX,
    ETH_PHY_1000 | ETH_PHY_HALF_DUPLEX,
    ETH_PHY_1000 | ETH_PHY_FULL_DUPLEX,
};

int wait_for_mdio()
{
    if (reg_poll(mac.platform->base + gmac_gmii_address, 0, gmii_busy, mdio_poll_usec, mdio_polls,
                 poll_until::equals) == 0)
        return ETH_MAC_OK;
    ETH_ERROR("ETH_MAC: timeout waiting for MDIO not busy (reg_data=0x%08x)\n",
              gmac_read(gmac_gmii_address));
    return ETH_MAC_TIMEOUT;
}

// The PHY's interrupt handler uses the bus too, so a transfer (26 µs) runs with interrupts masked.
int transfer(std::uint8_t phy_addr, std::uint8_t reg, gmii_bit direction, std::uint16_t &value)
{
    irq_guard masked;
    if (int result = wait_for_mdio(); result != ETH_MAC_OK)
        return result;
    if (direction == gmii_write)
        gmac_write(gmac_gmii_data, value);
    gmac_write(gmac_gmii_address, (phy_addr & gmii_number_mask) << gmii_phy_shift |
                                      (reg & gmii_number_mask) << gmii_register_shift |
                                      gmii_clock_range | direction | gmii_busy);
    int result = wait_for_mdio();
    value = static_cast<std::uint16_t>(gmac_read(gmac_gmii_data));
    return result;
}

eth_link_option option_of(std::uint32_t status)
{
    for (std::uint8_t option = ETH_LINK_10_HALF; option < std::size(phy_flags_of); ++option) {
        if (status == (ETH_PHY_LINK_UP | phy_flags_of[option]))
            return static_cast<eth_link_option>(option);
    }
    return ETH_LINK_DOWN;
}

// Tells the board the speed, and returns its bits of the configuration register.
std::uint32_t select_speed(std::uint32_t flags)
{
    if (flags & ETH_PHY_1000) {
        ETH_INFO("ETH_MAC: 1000Mbps\n");
        return 0;
    }
    if (flags & ETH_PHY_100) {
        ETH_INFO("ETH_MAC: 100Mbps\n");
        eth_mac_run_hook(mac.platform->func_table->select_100_mbit);
        return gmac_port_mii | gmac_speed_100;
    }
    ETH_INFO("ETH_MAC: 10Mbps\n");
    eth_mac_run_hook(mac.platform->func_table->select_10_mbit);
    return gmac_port_mii;
}

void follow_link(eth_link_option link)
{
    constexpr std::uint32_t link_bits =
        gmac_link_up | gmac_full_duplex | gmac_no_receive_own | gmac_speed_100 | gmac_port_mii;
    ETH_INFO("ETH_MAC: link status change\n");
    std::uint32_t config = gmac_read(gmac_config) & ~link_bits;
    if (link != ETH_LINK_DOWN) {
        bool full_duplex = phy_flags_of[link] & ETH_PHY_FULL_DUPLEX;
        config |= gmac_link_up | select_speed(phy_flags_of[link]);
        config |= full_duplex ? gmac_full_duplex : gmac_no_receive_own;
        ETH_INFO(full_duplex ? "ETH_MAC: full duplex\n" : "ETH_MAC: half duplex\n");
    }
    gmac_write(gmac_config, config);
    mac.link = link;
}

}  // namespace

int eth_mac_mdio_read(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t *value)
{
    return transfer(phy_addr, reg, gmii_read, *value);
}

int eth_mac_mdio_write(std::uint8_t phy_addr, std::uint8_t reg, std::uint16_t value)
{
    return transfer(phy_addr, reg, gmii_write, value);
}

void eth_mac_report_link_change()
{
    if (!mac.func_table.isr_notify_link)
        return;
    mac.func_table.isr_notify_link();
    pwr_mgr_request_state(pwr_mgr_io_wake(link_change_awake_ms));
}

eth_link_option eth_mac_get_link_status()
{
    if (!mac.inited)
        return ETH_LINK_DOWN;
    mutex_guard guard{mac.lock};
    std::uint32_t status;
    eth_phy_get_link_status(mac.phy, &status);
    if (eth_link_option link = option_of(status); link != mac.link)
        follow_link(link);
    return mac.link;
}

int eth_mac_apply_config_options(eth_link_option option)
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    if (option >= std::size(phy_flags_of))
        return ETH_MAC_FAIL;
    mutex_guard guard{mac.lock};
    std::uint32_t current;
    int result = eth_phy_get_link_config(mac.phy, &current);
    if (result == ETH_PHY_OK && current != phy_flags_of[option])
        result = eth_phy_set_link_config(mac.phy, phy_flags_of[option]);
    return result == ETH_PHY_OK ? ETH_MAC_OK : ETH_MAC_FAIL;
}
