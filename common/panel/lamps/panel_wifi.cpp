#include "common/panel/lamps/panel_wifi.h"

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"
#include "common/panel/system_interface/ui_sys_wireless.h"

wifi_link_status_t panel_wifi_get_link()
{
    if (wifi_intf_get_uap_status() == WIFI_UAP_EVENT_WPS_CONNECTING)
        return Link_Device_Connecting;
    if (wifi_intf_is_station_in_wps())
        return Link_Connecting;  // although it may be switched off
    return ui_sys_wireless_station_get_link_status();
}

bool panel_wifi_rests()
{
    const wifi_link_status_t link = panel_wifi_get_link();
    if (link == Link_Connecting)
        return ui_sys_wireless_station_has_bad_passphrase() && !panel_wifi_wps_runs();
    return link == Link_Down || link == Link_Error;
}

bool panel_wifi_wps_runs()
{
    return wifi_intf_is_wps_running();
}

bool panel_wifi_wps_failed()
{
    return !panel_wifi_wps_runs() && wps_get_state() > WPS_STATE_SUCCESS;
}

void panel_wifi_stop()
{
    wifi_intf_set_user_wifi_off(true);
    ui_sys_wireless_station_set_enabled(false);
}

void panel_wifi_stop_wps()
{
    ui_sys_wireless_station_stop_WPS();
}

void panel_wifi_begin_wps()
{
    wifi_intf_set_user_wifi_off(false);
    ui_sys_wireless_station_refresh_wps();
}

void panel_wifi_open_access_point()
{
    wifi_radio_enable();
    if (!ui_sys_wireless_microap_get_enabled())
        ui_sys_wireless_microap_set_enabled(true);
}
