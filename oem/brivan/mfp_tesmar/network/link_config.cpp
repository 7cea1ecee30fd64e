// link_config.cpp: which network links the machine has.
#include "common/devices/config/board_pins.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/ethernet/net_eth.h"
#include "common/network/link/net_link.h"
#include "common/network/link/net_link_driver.h"
#include "common/network/log/net_log.h"
#include "common/network/wifi/wifi_intf.h"

namespace {

// Ethernet and the station serve the same interface, and Ethernet is preferred.
constexpr net_link_config_row_t all_links[] = {
    {.name = net_link_name_ethernet,
     .priority = 0,
     .flags = NET_LINK_FLAG_DOWN_DELAY,
     .composite_link_enum = net_iface_main_slot,
     .init = net_eth_init},
    {.name = net_link_name_wlan,
     .priority = 1,
     .flags = NET_LINK_FLAG_EXCLUSIVE,
     .composite_link_enum = net_iface_main_slot,
     .init = net_wlan_sta_link_init},
    {.name = net_link_name_uap,
     .priority = 254,
     .flags = 0,
     .composite_link_enum = net_iface_access_point_slot,
     .init = net_wlan_uap_link_init},
};

struct {
    bool ethernet = true;
    bool wlan = false;
} present;
bool portal_is_enabled = false;

}  // namespace

// A locally administered range, so that no maker's addresses are taken.
const std::array<std::uint8_t, 3> net_eth_vendor_prefix = {0x02, 0xB7, 0x1A};

void net_link_config_set_enabled(bool ethernet, bool wlan)
{
    present = {ethernet, wlan};
    if (ethernet)
        board_pin_net_select(true);
}

int net_link_config_get_eth_enabled(bool *enabled)
{
    *enabled = present.ethernet;
    return 0;
}

int net_link_config_get_wlan_enabled(bool *enabled)
{
    *enabled = present.wlan;
    return 0;
}

int net_link_config_get_portal_enabled(bool *enabled)
{
    *enabled = portal_is_enabled;
    return 0;
}

void net_link_config_set_portal_enabled(bool enabled)
{
    portal_is_enabled = enabled;
}

std::span<const net_link_config_row_t> net_link_config_init()
{
    std::span<const net_link_config_row_t> rows = all_links;  // the first one is Ethernet's
    if (present.ethernet && present.wlan) {
        NET_LINK_LOG(LOG_INFO, "!!!cfg: eth and wlan %d\n", rows.size());
        return rows;
    }
    if (present.ethernet) {
        NET_LINK_LOG(LOG_INFO, "!!!cfg: only eth\n");
        return rows.first(1);
    }
    if (present.wlan) {
        NET_LINK_LOG(LOG_INFO, "!!!cfg: only wlan\n");
        return rows.subspan(1);
    }
    NET_LINK_LOG(LOG_INFO, "!!!cfg: none of the interface is enabled\n");
    return {};
}
