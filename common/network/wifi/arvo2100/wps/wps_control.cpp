// wps_control.cpp: Wi-Fi Protected Setup for either kind of interface.
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wpa/wpa_common.h"
#include "common/network/wifi/arvo2100/wps/wps_client.h"

int arvowifi_wps_start_pbc(arvowifi_vif &vif)
{
    if (vif.is_station())
        return wpas_wps_start_pbc(vif);
    WIFI_LOG(LOG_INFO, "wps: pbc mode, iftype is not support.\n");
    return -1;
}

int arvowifi_wps_start_pin(arvowifi_vif &vif, const char *pin)
{
    if (!pin) {
        WIFI_LOG(LOG_INFO, "wps: pin mode, pin code is NULL.\n");
        return -1;
    }
    if (vif.is_station())
        return wpas_wps_start_pin(vif, pin);
    WIFI_LOG(LOG_INFO, "wps: pin mode, iftype is not support.\n");
    return -1;
}

int arvowifi_wps_cancel(arvowifi_vif &vif)
{
    if (vif.is_station())
        return wpas_wps_cancel(vif);
    WIFI_LOG(LOG_INFO, "wps: cancel, iftype is not support.\n");
    return -1;
}

void apsecd_eap_receive(arvowifi_vif &, const wifi_address &, byte_span) {}
void apsecd_init_wps(arvowifi_vif &) {}
void apsecd_wps_release(arvowifi_vif &) {}

std::vector<std::uint8_t> wps_assoc_response_ie(arvowifi_vif &)
{
    return {};
}
