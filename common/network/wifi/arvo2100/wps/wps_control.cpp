// wps_control.cpp: Wi-Fi Protected Setup for either kind of interface.
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wps/apsecd_wps.h"
#include "common/network/wifi/arvo2100/wps/wps_client.h"

int arvowifi_wps_start_pbc(arvowifi_vif &vif)
{
    if (vif.is_station())
        return wpas_wps_start_pbc(vif);
    if (vif.is_access_point())
        return apsecd_wps_start(vif, {});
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
    if (vif.is_access_point())
        return apsecd_wps_start(vif, pin);
    WIFI_LOG(LOG_INFO, "wps: pin mode, iftype is not support.\n");
    return -1;
}

int arvowifi_wps_cancel(arvowifi_vif &vif)
{
    if (vif.is_station())
        return wpas_wps_cancel(vif);
    if (vif.is_access_point())
        return apsecd_wps_stop(vif);
    WIFI_LOG(LOG_INFO, "wps: cancel, iftype is not support.\n");
    return -1;
}
