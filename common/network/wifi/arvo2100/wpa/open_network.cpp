// open_network.cpp: networks without a passphrase.
#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"

arvo_supplicant_t *init_wpa_client(arvowifi_vif &)
{
    return nullptr;
}
void deinit_wpa_client(arvowifi_vif &) {}

void wpa_client_start_authen(arvowifi_vif &vif)
{
    arvowifi_tx_sta_mgmtframe(vif, WIFI_AUTH, 1);
}

void wpa_client_start_assoc(arvowifi_vif &vif)
{
    arvowifi_tx_sta_mgmtframe(vif, WIFI_ASSOC_REQUEST);
}

void wpa_client_event_assoc(arvowifi_vif &vif)
{
    if (!vif.config.privacy)
        arvowifi_event_notify(vif, ARVO_ENABLE_NET);
}

void wpa_client_event_auth_fail(arvowifi_vif &, std::uint16_t) {}
void wpa_client_event_disassoc(arvowifi_vif &) {}

apsecd_ap *apsecd_ap_create(arvowifi_vif &)
{
    return nullptr;
}
void apsecd_ap_free(arvowifi_vif &) {}

int apsecd_start_security(arvowifi_vif &vif)
{
    return vif.config.privacy ? -1 : arvowifi_ap_start_bss(vif);
}

int apsecd_assoc_event(arvowifi_vif &, byte_span, std::uint8_t)
{
    return 0;
}
void apsecd_assoc_answered(arvowifi_vif &, std::uint8_t) {}
void apsec_sta_del(arvowifi_vif &, const wifi_address &) {}

void wpa_rx_eapol(arvowifi_vif &, byte_span) {}
void wpa_eapol_sent(arvowifi_vif &) {}

int arvowifi_wps_start_pbc(arvowifi_vif &)
{
    return -1;
}
int arvowifi_wps_start_pin(arvowifi_vif &, const char *)
{
    return -1;
}
int arvowifi_wps_cancel(arvowifi_vif &)
{
    return -1;
}

std::vector<std::uint8_t> wps_probe_request_ie(arvowifi_vif &)
{
    return {};
}
std::vector<std::uint8_t> wps_assoc_request_ie(arvowifi_vif &)
{
    return {};
}
std::vector<std::uint8_t> wps_assoc_response_ie(arvowifi_vif &)
{
    return {};
}
