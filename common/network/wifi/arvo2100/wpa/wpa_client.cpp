// wpa_client.cpp: the steps by which a station joins, and their time limits.
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "kits/tcpip/address.h"

namespace {

constexpr unsigned join_limit_s = 11, handshake_limit_s = 10;
constexpr std::uint8_t retry_after_wpa_s = 5;  // the pauses between searches grow from here

// The numbers by which the log tells what has ended an attempt.
constexpr int ended_by_join_limit = 2468, ended_by_handshake_limit = 820,
              ended_by_disassociation = 317;

void give_up(arvowifi_vif &vif);

void wpa_authen_assc_timeout(void *vif, std::uintptr_t)
{
    WIFI_LOG(LOG_INFO, "%s %d\n", __func__, ended_by_join_limit);
    give_up(*static_cast<arvowifi_vif *>(vif));
}

void wpa_client_timeout(void *vif, std::uintptr_t)
{
    WIFI_LOG(LOG_INFO, "%s %d\n", __func__, ended_by_handshake_limit);
    give_up(*static_cast<arvowifi_vif *>(vif));
    WIFI_LOG(LOG_INFO, "wpa_client_timeout:4-way-handshake timeout\n");
}

// These two begin a time limit anew, or only end it.

void limit_join(arvowifi_vif &vif, bool on)
{
    arvowifi_eloop_cancel_timeout(wpa_authen_assc_timeout, &vif);
    if (on)
        arvowifi_eloop_register_timeout(join_limit_s, 0, wpa_authen_assc_timeout, &vif);
}

void wpa_set_handshake_timeout(arvowifi_vif &vif, bool on)
{
    arvowifi_eloop_cancel_timeout(wpa_client_timeout, &vif);
    if (on)
        arvowifi_eloop_register_timeout(handshake_limit_s, 0, wpa_client_timeout, &vif);
}

// Only an access point that doesn't go on after message 2 speaks against the passphrase.
void note_outcome(arvowifi_vif &vif, const arvo_supplicant_t &wpa_s)
{
    if (wpa_s.wpa_state == WPA_CONNECTED)
        vif.refusals.lost(vif.bss.bssid);
    else if (wpa_s.wpa_state == WPA_PAIRWISE_HANDSHAKE)
        vif.refusals.failed(vif.bss.bssid, wpa_s.eapol_count);
    else if (wpa_s.wpa_state != WPA_IDLE)
        vif.refusals.failed(vif.bss.bssid, 0);
}

void wpa_deauthen(arvowifi_vif &vif)
{
    arvo_supplicant_t *wpa_s = vif.supplicant;
    if (!wpa_s)
        return;
    WIFI_LOG(LOG_INFO, "wpa_s->wpa_state =%d\n", wpa_s->wpa_state);
    if (wpa_s->wpa_state >= WPA_AUTHENTICATING)
        arvowifi_send_deauth(vif, vif.bss.bssid, WIFI_REASON_LEAVING);
    note_outcome(vif, *wpa_s);
    *wpa_s = {};
    limit_join(vif, false);
    wpa_set_handshake_timeout(vif, false);
    if (vif.scan_retry_interval < arvo_slowest_retry_s)
        ++vif.scan_retry_interval;
    WIFI_LOG(LOG_INFO, "wpa_deauthen\n");
}

// Ends the attempt. The driver looks for the network again.
void give_up(arvowifi_vif &vif)
{
    wpa_deauthen(vif);
    if (vif.connecting)
        arvowifi_wpa_event_queue(vif, ARVO_EVENT_CONNECT_FAIL,
                                 [&vif] { arvowifi_sta_connect_fail(vif); });
}

// Data may pass without a handshake.
bool needs_no_handshake(const arvowifi_vif &vif)
{
    return vif.config.key_mgmt == WIFI_KEY_MGMT_NONE || vif.config.key_mgmt == WIFI_KEY_MGMT_WEP;
}

// False when the network isn't secured as the user wants.
bool choose_security(arvowifi_vif &vif)
{
    if (vif.wps_running)
        return true;  // a registration begins without security, whatever the network has
    if (vif.bss.wpa && vif.config.privacy && !set_suites(vif))
        return false;
    return wpa_client_set_suites_to_config(vif);
}

void wpa_notify_assoc(arvowifi_vif &vif)
{
    WIFI_LOG(LOG_INFO, "wpa_notify_assoc %s \n\r", mac_addr_to_text(vif.bss.bssid).c_str());
    vif.supplicant->handshake.own_address = vif.mac_addr;
    vif.supplicant->handshake.access_point = vif.bss.bssid;
    vif.supplicant->handshake.keys = {};
    vif.supplicant->eapol_count = 0;
}

}  // namespace

arvo_supplicant_t *init_wpa_client()
{
    WIFI_LOG(LOG_INFO, "%s ====>\n", __func__);
    return new arvo_supplicant_t;
}

void deinit_wpa_client(arvowifi_vif &vif)
{
    wps_client_release(vif);
    limit_join(vif, false);
    wpa_set_handshake_timeout(vif, false);
    delete vif.supplicant;
    vif.supplicant = nullptr;
}

void wpa_client_start_authen(arvowifi_vif &vif)
{
    arvo_supplicant_t &wpa_s = *vif.supplicant;
    wpa_s = {.wpa_state = WPA_AUTHENTICATING};
    if (!choose_security(vif)) {
        give_up(vif);
        return;
    }
    arvowifi_security_config &config = vif.config;
    // 802.11n forbids the older ciphers.
    if (config.pairwise & (WIFI_CIPHER_WEP40 | WIFI_CIPHER_WEP104 | WIFI_CIPHER_TKIP))
        vif.bss.ht = false;
    if (config.key_mgmt == WIFI_KEY_MGMT_PSK) {
        if (!config.psk_valid)
            std::ranges::copy(crypto_psk_of({config.key, config.key_len}, config.name()),
                              config.psk);
        config.psk_valid = true;
        std::ranges::copy(config.psk, wpa_s.handshake.psk.begin());
    }
    vif.extra_ie = wpa_s.handshake.own_ie;
    limit_join(vif, true);
    arvowifi_tx_sta_mgmtframe(vif, WIFI_AUTH, ARVO_TRANSACTION_REQUEST);
}

void wpa_client_start_assoc(arvowifi_vif &vif)
{
    if (vif.supplicant->wpa_state != WPA_AUTHENTICATING)
        return;
    arvowifi_tx_sta_mgmtframe(vif, WIFI_ASSOC_REQUEST);
    vif.supplicant->wpa_state = WPA_ASSOCIATING;
    vif.extra_ie.clear();
}

void wpa_client_event_assoc(arvowifi_vif &vif)
{
    if (!vif.is_station() || !vif.supplicant) {
        WIFI_LOG(LOG_INFO, "%s not sta mode\n", __func__);
        return;
    }
    vif.supplicant->wpa_state = WPA_ASSOCIATED;
    wpa_notify_assoc(vif);
    if (vif.wps_running) {
        limit_join(vif, false);
        wps_client_associated(vif);
        return;
    }
    // The access point begins the handshake within this time.
    limit_join(vif, vif.config.protocols != 0);
    if (needs_no_handshake(vif)) {
        vif.supplicant->wpa_state = WPA_CONNECTED;
        vif.refusals.accepted(vif.bss.bssid);
        arvowifi_event_notify(vif, ARVO_ENABLE_NET);
    }
}

void wpa_client_event_auth_fail(arvowifi_vif &vif, std::uint16_t status)
{
    WIFI_LOG(LOG_INFO, "authen fail(%d)\n\r", status);
    wpa_deauthen(vif);
}

void wpa_client_event_disassoc(arvowifi_vif &vif)
{
    WIFI_LOG(LOG_INFO, "%s %d\n", __func__, ended_by_disassociation);
    wpa_deauthen(vif);
}

void wpa_eapol_sent(arvowifi_vif &vif)
{
    if (vif.is_access_point())
        apsecd_wsc_end(vif);
    if (!vif.is_station())
        return;
    if (!vif.supplicant) {
        WIFI_LOG(LOG_INFO, "[TX] wpa_s is null\n");
        return;
    }
    wpa_client_state state = vif.supplicant->wpa_state;
    WIFI_LOG(LOG_INFO, "[TX] wpa_state %d.assoc_ok %d\n", state, vif.assoc_ok);
    if (state == WPA_GROUP_HANDSHAKE)
        WIFI_LOG(LOG_INFO, "[TX] ++wpa_state %d.assoc_ok %d\n", state, vif.assoc_ok);
    // Later handshakes only renew the group key.
    if (state == WPA_CONNECTED && vif.assoc_ok && !vif.connected) {
        arvowifi_event_notify(vif, ARVO_ENABLE_NET);
        vif.scan_retry_interval = retry_after_wpa_s;
    }
}

void wpa_key_neg_complete(arvowifi_vif &vif)
{
    vif.supplicant->wpa_state = WPA_CONNECTED;
    vif.refusals.accepted(vif.bss.bssid);
    wpa_set_handshake_timeout(vif, false);
    WIFI_LOG(LOG_INFO, "4 and 2 way handshake done!!!! \n");
}

void arvowifi_wpa_client_rx_eapol(arvowifi_vif &vif, byte_span eapol)
{
    if (!vif.supplicant || vif.supplicant->wpa_state < WPA_ASSOCIATED)
        return;
    limit_join(vif, false);
    if (vif.wps_running) {
        WIFI_LOG(LOG_INFO, "WPS: rx eapol packet.\n");
        if (wpa_wsc_rx_process(vif, eapol) < 0)
            WIFI_LOG(LOG_INFO, "WPS: eap_wsc_process failed.\n");
        return;
    }
    if (vif.supplicant->eapol_count++ == 0 && !needs_no_handshake(vif))
        wpa_set_handshake_timeout(vif, true);
    wpa_rx_eapol_key(vif, eapol);
}
