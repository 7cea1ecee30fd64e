// net_eth_power.cpp: MAC and PHY follow the power manager.
//
//   on        the MAC in D0
//   reduced   the same with the LEDs off; also while the network has woken a sleeping printer
//   lowest    the MAC in D2: the low-power processor receives, and wakes the core
//   off       the MAC in D3 and the PHY powered down: no link
#include "common/base/debug/assert.h"
#include "common/devices/ethernet/eth_phy.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/ethernet/awake_estimator.h"
#include "common/network/link/ethernet/net_eth_parts.h"
#include "common/network/log/net_log.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr char driver_name[] = "eth_";
// For the low-power processor. What it does with this time isn't known.
constexpr std::uint32_t d2_wake_ms = 200;

struct {
    int driver = 0;
    pwr_mgr_level_t state = pwr_mgr_on_e;
    awake_estimator estimator;
} power;

asic_pwr_tick_snapshot now()
{
    asic_pwr_tick_snapshot snapshot;
    asic_pwr_get_tick_snapshot(&snapshot);
    return snapshot;
}

void power_up(bool for_a_moment)
{
    if (power.state == pwr_mgr_lowest_power_e && for_a_moment) {
        pwr_mgr_set_sleep_cause(PWR_CAUSE_NETWORK);
        pwr_mgr_request_state(pwr_mgr_io_wake(power.estimator.wake_time_ms(now())));
    }
    eth_mac_set_power_mode(ETH_MAC_D0);
    // The cable may lead to another network by now.
    if (power.state == pwr_mgr_off_e)
        net_eth_report(NET_LINK_EVENT_RESET);
    power.state = for_a_moment ? pwr_mgr_reduced_power_e : pwr_mgr_on_e;
}

eth_mac_wake_config describe_main_interface()
{
    eth_mac_wake_config wake{.wake_ms = d2_wake_ms};
    unsigned link_index;
    net_iface_get_ipv4_addr(net_iface_main_index(), &wake.ipv4_addr);
    net_iface_get_link_index(net_iface_main_index(), &link_index);
    net_iface_get_link_phys_addr(link_index, wake.phys_addr.data(), wake.phys_addr.size());
    return wake;
}

bool enter_lowest_power()
{
    if (power.state == pwr_mgr_lowest_power_e)
        return true;
    if (power.state == pwr_mgr_on_e)
        power.estimator.reset(now());
    else
        power.estimator.update(now());
    net_eth_reclaim();
    if (eth_mac_set_power_mode(ETH_MAC_D2, describe_main_interface()) != ETH_MAC_OK)
        return false;
    asic_pwr_arm_eth_wake();
    power.state = pwr_mgr_lowest_power_e;
    return true;
}

int follow_power(std::uint8_t level, std::uint8_t command)
{
    DBG_ASSERT(command <= pwr_mgr_io_power_up_e);
    int answer = net_eth_power_save(level, command);
    if (answer == pwr_mgr_accepted)
        pwr_mgr_followed(power.driver, level);
    return answer;
}

}  // namespace

int net_eth_power_save(std::uint8_t level, std::uint8_t command)
{
    NET_LINK_LOG(LOG_DEBUG, "NET_ETH: power save level %d\n", level);
    DBG_ASSERT(level <= pwr_mgr_off_e);
    eth_phy_handle phy_hndl = eth_mac_get_phy_hndl();
    if (!phy_hndl) {
        NET_LINK_LOG(LOG_ERR, "NET_ETH: %s: phy_hndl not found!\n", __func__);
        return pwr_mgr_refused;
    }
    // Only "on" leaves a deeper state. The command "eth power off" may have gone deeper than the
    // power manager asks for.
    if (level != pwr_mgr_on_e && level < power.state)
        return pwr_mgr_accepted;
    bool for_a_moment = command == pwr_mgr_io_power_up_e;
    switch (level) {
    case pwr_mgr_on_e:
        if (power.state == pwr_mgr_off_e && for_a_moment)
            return pwr_mgr_accepted;
        power_up(for_a_moment);
        break;
    case pwr_mgr_reduced_power_e:
        power.state = pwr_mgr_reduced_power_e;
        break;
    case pwr_mgr_lowest_power_e:
        if (!enter_lowest_power())
            return pwr_mgr_refused;
        break;
    default:  // pwr_mgr_off_e
        if (power.state == pwr_mgr_lowest_power_e)
            eth_mac_set_power_mode(ETH_MAC_D0);  // the only way out of D2
        eth_mac_set_power_mode(ETH_MAC_D3);
        power.state = pwr_mgr_off_e;
    }
    return eth_phy_power_save(phy_hndl, level, command);
}

void net_eth_power_init()
{
    power.driver = pwr_mgr_register_driver(driver_name, follow_power, pwr_group_network);
    pwr_mgr_set_driver_mode(driver_name, pwr_mgr_off_e);
}
