// suites.cpp: which protocol, ciphers and key management a station uses.
#include <algorithm>

#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"

namespace {

std::vector<std::uint8_t> copy(byte_span element)
{
    return {element.begin(), element.end()};
}

void use_wep(arvowifi_security_config &config)
{
    config.key_mgmt = WIFI_KEY_MGMT_WEP;
    config.protocols = 0;
    config.auth_alg = config.mode == ARVO_MODE_WEP_SHARED ? ARVO_SHARED_KEY : ARVO_OPEN_SYSTEM;
    config.pairwise = config.group = wep_cipher_of(config.key_len);
}

}  // namespace

bool set_suites(arvowifi_vif &vif)
{
    eapol_station &station = vif.supplicant->handshake;
    byte_span rsn = wifi_find_element(vif.bss.elements, WIFI_ELEMENT_RSN);
    byte_span wpa = wifi_find_vendor_element(vif.bss.elements, WIFI_VENDOR_WPA);
    std::optional<wifi_security> chosen = eapol_choose_suites(rsn);
    if (chosen) {
        WIFI_LOG(LOG_INFO, "set_suites: rsn\n\r");
    } else {
        chosen = eapol_choose_suites(wpa);
        if (chosen)
            WIFI_LOG(LOG_INFO, "set_suites: wpa\n\r");
    }
    if (!chosen) {
        WIFI_LOG(LOG_INFO, "set_suites:none\n\r");
        return false;
    }
    if (chosen->group == WIFI_CIPHER_CCMP)
        WIFI_LOG(LOG_INFO, "WPA: using GTK CCMP");
    WIFI_LOG(LOG_INFO, "p(%d),g(%d),k(%d)\n\r", chosen->pairwise, chosen->group, chosen->key_mgmt);
    station.suites = *chosen;
    station.ap_rsn_ie = copy(rsn);
    station.ap_wpa_ie = copy(wpa);
    std::array<std::uint8_t, wifi_max_element> own;
    byte_writer out{own};
    wifi_write_security_element(out, *chosen);
    station.own_ie = copy(out.written());
    return true;
}

bool wpa_client_set_suites_to_config(arvowifi_vif &vif)
{
    arvowifi_security_config &config = vif.config;
    const arvo_bss &bss = vif.bss;
    WIFI_LOG(LOG_INFO, "xxxxx1. config->privacy %d, bss->privacy %d\n\r", config.privacy,
             bss.privacy);
    WIFI_LOG(LOG_INFO, "xxxxx2. bss->wpa %d, bss->wps %d\n\r", bss.wpa, bss.wps);
    bool wants_wep = config.mode == ARVO_MODE_WEP || config.mode == ARVO_MODE_WEP_SHARED;
    // Another network may have the same name. One without security must not pass for the user's.
    if (config.privacy != bss.privacy || (config.privacy && wants_wep == bss.wpa))
        return false;
    if (!config.privacy) {
        config.key_mgmt = WIFI_KEY_MGMT_NONE;
        config.protocols = 0;
        config.auth_alg = ARVO_OPEN_SYSTEM;
        config.pairwise = config.group = WIFI_CIPHER_NONE;
    } else if (bss.wpa) {
        WIFI_LOG(LOG_INFO, "wpa_client_set_suites_to_config:WPA\n\r");
        const wifi_security &suites = vif.supplicant->handshake.suites;
        config.key_mgmt = suites.key_mgmt;
        config.protocols = suites.protocol;
        config.pairwise = suites.pairwise;
        config.group = suites.group;
        config.auth_alg = ARVO_OPEN_SYSTEM;
    } else {
        WIFI_LOG(LOG_INFO, "wpa_client_set_suites_to_config:WEP\n\r");
        if (config.key_len != eapol_key_length(WIFI_CIPHER_WEP40) &&
            config.key_len != eapol_key_length(WIFI_CIPHER_WEP104))
            return false;
        use_wep(config);
        arvowifi_set_wep_key(vif, config.key, config.group, config.wep_key_index,
                             arvo_station_link);
        arvowifi_set_wep_default_key(vif);
    }
    WIFI_LOG(LOG_INFO, "wpa[%d],key_mgmt[%d],privacy[%d],auth_alg[%d]\n\r", config.protocols,
             config.key_mgmt, config.privacy, config.auth_alg);
    return true;
}
