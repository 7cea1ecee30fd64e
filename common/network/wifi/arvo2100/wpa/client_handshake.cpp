// client_handshake.cpp: what a station does at each message of the handshakes.
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/wpa/wpa_client.h"
#include "kits/tcpip/address.h"

namespace {

void log_received(const arvowifi_vif &vif, const char *message, unsigned version)
{
    WIFI_LOG(LOG_INFO, "WPA: RX %s/4-Way Handshake from %s (ver=%d)\n\r", message,
             mac_addr_to_text(vif.bss.bssid).c_str(), version);
}

void reply(arvowifi_vif &vif, const eapol_message &message)
{
    wpa_common_send_eapol(vif, vif.bss.bssid,
                          eapol_station_answer(vif.supplicant->handshake, message));
}

void wpa_rx_m1(arvowifi_vif &vif, const eapol_message &message)
{
    log_received(vif, "M1", message.frame.version());
    if (vif.supplicant->handshake.suites.protocol == WIFI_PROTOCOL_RSN)
        WIFI_LOG(LOG_INFO, "RSN: M1/4 key data\n\r");
    // Anybody can send this message, so it never puts the state back.
    if (vif.supplicant->wpa_state < WPA_PAIRWISE_HANDSHAKE)
        vif.supplicant->wpa_state = WPA_PAIRWISE_HANDSHAKE;
    WIFI_LOG(LOG_INFO, "WPA: Tx EAPOL-Key 2/4\n");
    reply(vif, message);
}

bool install_pairwise_key(arvowifi_vif &vif)
{
    eapol_station &station = vif.supplicant->handshake;
    if (station.keys.has_installed_ptk())
        return true;
    // In a renewal, message 4 goes out under the old key.
    if (station.keys.installed_ptk)
        arvo_flush_eapol(vif);
    WIFI_LOG(LOG_INFO, "WPA:install ptk\n\r");
    if (wpa_common_install_ptk(vif, *station.keys.ptk, station.suites.pairwise,
                               arvo_station_link) != 0)
        return false;
    station.keys.installed_ptk = station.keys.ptk;
    return true;
}

bool install_group_key(arvowifi_vif &vif, const eapol_group_key &group)
{
    eapol_station &station = vif.supplicant->handshake;
    if (station.keys.has_installed(group))
        return true;
    if (wpa_common_install_gtk(vif, group.key, station.suites.group, group.index) != 0)
        return false;
    station.keys.installed_gtk = group;
    return true;
}

void wpa_rx_m3(arvowifi_vif &vif, const eapol_message &message)
{
    log_received(vif, "M3", message.frame.version());
    if (!message.has_known_elements)
        return;
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key 4/4\n\r");
    reply(vif, message);
    if (!message.frame.has(EAPOL_INSTALL) || !install_pairwise_key(vif))
        return;
    vif.supplicant->wpa_state = WPA_GROUP_HANDSHAKE;
    if (message.group && install_group_key(vif, *message.group))
        wpa_key_neg_complete(vif);
    else
        WIFI_LOG(LOG_INFO, "no group key\n\r");
}

void wpa_rx_group_1(arvowifi_vif &vif, const eapol_message &message)
{
    WIFI_LOG(LOG_INFO, "wpa group 1/2\n");
    if (!install_group_key(vif, *message.group))
        return;
    WIFI_LOG(LOG_INFO, "wpa group 2/2  \n");
    reply(vif, message);
    if (vif.supplicant->wpa_state != WPA_CONNECTED)
        wpa_key_neg_complete(vif);
}

}  // namespace

void wpa_rx_eapol_key(arvowifi_vif &vif, byte_span eapol)
{
    std::optional<eapol_message> message = eapol_station_read(vif.supplicant->handshake, eapol);
    if (!message)
        return;
    // Indexed by eapol_step.
    constexpr void (*steps[])(arvowifi_vif &, const eapol_message &) = {wpa_rx_m1, wpa_rx_m3,
                                                                        wpa_rx_group_1};
    steps[message->step](vif, *message);
}
