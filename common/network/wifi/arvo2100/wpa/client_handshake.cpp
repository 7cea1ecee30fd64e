// client_handshake.cpp: the station's end of the handshakes.
//
//     message 1: the access point's nonce   ->  message 2: the station's nonce and element
//     message 3: elements, RSN: group key   ->  message 4; the keys are installed
//     group 1: a group key                  ->  group 2
//
// A frame that fails a check is dropped; the access point repeats what it misses.
#include <algorithm>

#include "common/network/wifi/arvo2100/wpa/wpa_client.h"

namespace {

eapol_ptk make_ptk(const arvowifi_vif &vif, const eapol_nonce &anonce)
{
    const arvo_wpa_key_state_t &keys = vif.supplicant->keys;
    eapol_ptk ptk = eapol_derive_ptk(keys.pmk, vif.mac_addr, vif.bss.bssid, keys.snonce, anonce);
    eapol_swap_mic_keys(ptk.tk);
    return ptk;
}

// Message 3 repeats the access point's nonce, and its MIC proves it. So nothing is kept of message
// 1, which anybody can send.
bool wpa_verify_key_mic(arvowifi_vif &vif, byte_span eapol, const eapol_key_frame &frame)
{
    arvo_wpa_key_state_t &keys = vif.supplicant->keys;
    if (!keys.ptk || !eapol_mic_is_right(eapol, *keys.ptk)) {
        if (!keys.snonce_sent || !frame.has(EAPOL_PAIRWISE))
            return false;
        eapol_ptk ptk = make_ptk(vif, frame.nonce);
        if (!eapol_mic_is_right(eapol, ptk))
            return false;
        keys.ptk = ptk;
    }
    keys.replay_counter = frame.replay_counter;
    return true;
}

void reply(arvowifi_vif &vif, const eapol_key_frame &asked, std::uint16_t info,
           const eapol_ptk &ptk, const eapol_nonce &nonce = {}, byte_span data = {})
{
    bool is_rsn = vif.supplicant->suites.protocol == WIFI_PROTOCOL_RSN;
    eapol_key_frame frame{
        .descriptor = is_rsn ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = static_cast<std::uint16_t>(asked.version() | EAPOL_MIC | info),
        .key_length = is_rsn ? std::uint16_t{0} : asked.key_length,
        .replay_counter = asked.replay_counter,
        .nonce = nonce,
        .data = {data.begin(), data.end()},
    };
    wpa_common_send_eapol(vif, vif.bss.bssid, eapol_write_key(frame, ptk));
}

void wpa_rx_m1(arvowifi_vif &vif, const eapol_key_frame &frame)
{
    arvo_supplicant_t &wpa_s = *vif.supplicant;
    arvo_wpa_key_state_t &keys = wpa_s.keys;
    const wifi_address &b = vif.bss.bssid;
    WIFI_LOG(LOG_INFO, "WPA: RX M1/4-Way Handshake from %02x:%02x:%02x:%02x:%02x:%02x (ver=%d)\n\r",
             b[0], b[1], b[2], b[3], b[4], b[5], frame.version());
    // Anybody can send this message, so a connection stays one.
    if (wpa_s.wpa_state < WPA_PAIRWISE_HANDSHAKE)
        wpa_s.wpa_state = WPA_PAIRWISE_HANDSHAKE;
    if (keys.renew_snonce)
        crypto_random(keys.snonce);
    keys.renew_snonce = false;
    keys.snonce_sent = true;
    WIFI_LOG(LOG_INFO, "WPA: Tx EAPOL-Key 2/4\n");
    reply(vif, frame, EAPOL_PAIRWISE, make_ptk(vif, frame.nonce), keys.snonce, wpa_s.own_ie);
}

bool install_pairwise_key(arvowifi_vif &vif)
{
    arvo_wpa_key_state_t &keys = vif.supplicant->keys;
    if (keys.installed_ptk && keys.installed_ptk->tk == keys.ptk->tk)
        return true;
    WIFI_LOG(LOG_INFO, "WPA:install ptk\n\r");
    if (wpa_common_install_ptk(vif, *keys.ptk, vif.supplicant->suites.pairwise, 0) != 0)
        return false;
    keys.installed_ptk = keys.ptk;
    return true;
}

bool install_group_key(arvowifi_vif &vif, const eapol_key_frame &frame)
{
    const wifi_security &suites = vif.supplicant->suites;
    std::optional<eapol_group_key> group = eapol_read_group_key(frame, suites);
    if (!group)
        return false;
    std::optional<eapol_group_key> &installed = vif.supplicant->keys.installed_gtk;
    if (installed && installed->index == group->index && installed->key == group->key)
        return true;
    if (wpa_common_install_gtk(vif, group->key, suites.group, group->index) != 0)
        return false;
    installed = std::move(group);
    return true;
}

void wpa_rx_m3(arvowifi_vif &vif, const eapol_key_frame &frame)
{
    arvo_supplicant_t &wpa_s = *vif.supplicant;
    arvo_wpa_key_state_t &keys = wpa_s.keys;
    const wifi_address &b = vif.bss.bssid;
    WIFI_LOG(LOG_INFO, "WPA: RX M3/4-Way Handshake from %02x:%02x:%02x:%02x:%02x:%02x (ver=%d)\n\r",
             b[0], b[1], b[2], b[3], b[4], b[5], frame.version());
    eapol_key_data data = eapol_read_data(frame.data);
    if ((!data.gtk.empty() && !frame.has(EAPOL_ENCRYPTED)) ||
        !eapol_elements_match(data, wpa_s.ap_wpa_ie, wpa_s.ap_rsn_ie) ||
        frame.key_length != eapol_key_length(wpa_s.suites.pairwise))
        return;
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key 4/4\n\r");
    reply(vif, frame, EAPOL_PAIRWISE | (frame.info & EAPOL_SECURE), *keys.ptk);
    keys.renew_snonce = true;
    if (!frame.has(EAPOL_INSTALL) || !install_pairwise_key(vif))
        return;
    wpa_s.wpa_state = WPA_GROUP_HANDSHAKE;
    if (!data.gtk.empty() && install_group_key(vif, frame))
        wpa_key_neg_complete(vif);
    else
        WIFI_LOG(LOG_INFO, "no group key\n\r");
}

void wpa_rx_group_1(arvowifi_vif &vif, eapol_key_frame &frame)
{
    arvo_supplicant_t &wpa_s = *vif.supplicant;
    if (wpa_s.wpa_state < WPA_GROUP_HANDSHAKE)
        return;
    WIFI_LOG(LOG_INFO, "wpa group 1/2\n");
    // In WPA the key data are always encrypted, without a bit that says so.
    bool is_rsn = wpa_s.suites.protocol == WIFI_PROTOCOL_RSN;
    if (is_rsn ? !frame.has(EAPOL_ENCRYPTED) : !eapol_decrypt_data(frame, *wpa_s.keys.ptk))
        return;
    if (!install_group_key(vif, frame))
        return;
    WIFI_LOG(LOG_INFO, "wpa group 2/2  \n");
    reply(vif, frame, EAPOL_SECURE | (frame.info & EAPOL_INDEX_MASK), *wpa_s.keys.ptk);
    if (wpa_s.wpa_state != WPA_CONNECTED)
        wpa_key_neg_complete(vif);
}

}  // namespace

void wpa_rx_eapol_key(arvowifi_vif &vif, byte_span eapol)
{
    arvo_supplicant_t &wpa_s = *vif.supplicant;
    arvo_wpa_key_state_t &keys = wpa_s.keys;
    std::optional<eapol_key_frame> frame = eapol_read_key(eapol);
    if (!frame || wpa_s.suites.protocol == 0 || !eapol_version_fits(*frame, wpa_s.suites))
        return;
    bool is_rsn = wpa_s.suites.protocol == WIFI_PROTOCOL_RSN;
    if ((keys.replay_counter && frame->replay_counter <= *keys.replay_counter) ||
        !frame->has(EAPOL_ACK) || frame->has(EAPOL_REQUEST))
        return;
    if (!frame->has(EAPOL_MIC)) {
        // Only message 1 has no MIC, and it has no secrets.
        if (frame->has(EAPOL_PAIRWISE) && !frame->has(EAPOL_ENCRYPTED))
            wpa_rx_m1(vif, *frame);
        return;
    }
    if (!wpa_verify_key_mic(vif, eapol, *frame))
        return;
    if (is_rsn && frame->has(EAPOL_ENCRYPTED) && !eapol_decrypt_data(*frame, *keys.ptk))
        return;
    if (!frame->has(EAPOL_PAIRWISE))
        wpa_rx_group_1(vif, *frame);
    else if ((frame->info & EAPOL_INDEX_MASK) == 0)
        wpa_rx_m3(vif, *frame);
}
