// wifi_absent.cpp: the Wi-Fi layer of a printer that has no Wi-Fi module.
#include "common/network/wifi/wifi_intf.h"

int net_wlan_sta_link_init(net_link_api_funcs_t *)
{
    return -1;
}

int net_wlan_uap_link_init(net_link_api_funcs_t *)
{
    return -1;
}

wifi_sta_state_t wifi_intf_get_sta_status()
{
    return WLAN_INACTIVE;
}

bool wlan_sta_is_connected()
{
    return false;
}

int wifi_intf_get_uap_client_count()
{
    return 0;
}

void wifi_intf_sta_ip_ready() {}

void wifi_intf_set_user_wifi_off(bool) {}

void wifi_intf_wait_for_wps_end() {}

int wifi_intf_sendRaw(int, mem_owner<std::uint8_t>, int)
{
    return -1;
}

int wifi_intf_shutdown()
{
    return 0;
}
