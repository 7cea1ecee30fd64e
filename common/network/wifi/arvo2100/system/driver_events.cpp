#include "common/network/wifi/arvo2100/system/driver_events.h"

#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/settings/wifi_settings.h"

arvo_hw_priv hw_priv;

void arvowifi_follow_channel(const arvowifi_vif &station)
{
    std::uint8_t channel = station.bss.channel;
    bool moves = wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL) != channel;
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_CHANNEL, channel);
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_CHANNEL, channel);
    if (moves || arvo_access_point().join_status != ARVO_AP_STARTED)
        startApplyUapTimer();
}

namespace {

// Indexed by arvowifi_event_id.
constexpr const char *names[] = {"DEAUTH",  "JOIN",       "AUTH",          "ASSOC",
                                 "DEASSOC", "ENABLE_NET", "DISENABLE_NET", "PRE-ASSOC"};

void set_net_up(arvowifi_vif &vif, bool up)
{
    vif.net_up = up;
    if (vif.is_station())
        wifi_intf_sta_set_link_status(up ? WIFI_INTF_LINK_EVENT_UP : WIFI_INTF_LINK_EVENT_DOWN);
}

void handle_station_event(arvowifi_vif &vif, arvowifi_event_id event, std::uint16_t status)
{
    switch (event) {
    case ARVO_DEAUTH:
        wpa_client_event_auth_fail(vif, status);
        wifi_sta_set(WLAN_ASSOCIATING);
        break;
    case ARVO_JOIN:
        wifi_sta_set(WLAN_ASSOCIATING);
        arvowifi_follow_channel(vif);
        break;
    case ARVO_AUTH:
        wifi_sta_set(WLAN_ASSOCIATING);
        wpa_client_start_assoc(vif);
        break;
    case ARVO_ASSOC:
        wifi_sta_set(WLAN_ASSOCIATED);
        wpa_client_event_assoc(vif);
        break;
    case ARVO_DEASSOC:
        wpa_client_event_disassoc(vif);
        set_net_up(vif, false);
        wifi_sta_set(WLAN_ASSOCIATING);
        break;
    case ARVO_ENABLE_NET:
        vif.connected = true;
        vif.scan_retry_interval = arvo_first_retry_s;
        set_net_up(vif, true);
        break;
    case ARVO_DISENABLE_NET:
        set_net_up(vif, false);
        wifi_sta_set(WLAN_INACTIVE);
        break;
    case ARVO_PRE_ASSOC:
        wifi_sta_set(WLAN_ASSOCIATING);
        break;
    }
}

}  // namespace

void arvowifi_event_notify(arvowifi_vif &vif, arvowifi_event_id event, std::uint16_t status)
{
    WIFI_LOG(LOG_INFO, "%s iftype=%d, event =%s\n", __func__, vif.iftype, names[event]);
    if (vif.is_station())
        handle_station_event(vif, event, status);
    else if (event == ARVO_ENABLE_NET || event == ARVO_DISENABLE_NET)
        set_net_up(vif, event == ARVO_ENABLE_NET);
    if (vif.is_access_point() && event == ARVO_ENABLE_NET)
        wifi_intf_set_var(WIFI_INTF_UAP, WIFI_CHANNEL, vif.channel);
}
