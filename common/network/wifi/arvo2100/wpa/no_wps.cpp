// no_wps.cpp: answers for Wi-Fi Protected Setup while there is none.
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/arvo2100/wpa/wpa_common.h"

bool wps_client_is_finished(const arvowifi_vif &)
{
    return true;
}
std::vector<std::uint8_t> eap_wsc_process(arvowifi_vif &, byte_span)
{
    return {};
}
void apsecd_eap_receive(arvowifi_vif &, const wifi_address &, byte_span) {}
void apsecd_init_wps(arvowifi_vif &) {}
void apsecd_wps_release(arvowifi_vif &) {}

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
