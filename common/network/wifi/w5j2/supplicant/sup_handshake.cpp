// sup_handshake.cpp: the station's end of the handshakes.
//
//     message 1: the access point's nonce   ->  message 2: the station's nonce and element
//     message 3: elements, RSN: group key   ->  message 4; the keys are installed
//     group 1: a group key                  ->  group 2
//
// A frame that fails a check is dropped; the access point repeats what it misses.
#include <algorithm>

#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_log.h"

namespace {

void log_received(const char *what, const wifi_address &from, unsigned version)
{
    WIFI_LOG(LOG_INFO, "WPA: RX message %s Handshake from %02x:%02x:%02x:%02x:%02x:%02x (ver=%d)\n",
             what, from[0], from[1], from[2], from[3], from[4], from[5], version);
}

eapol_ptk wpa_derive_ptk(const wpa_supplicant &wpa_s, const eapol_nonce &anonce)
{
    eapol_ptk ptk =
        eapol_derive_ptk(wpa_s.psk, wpa_s.own_mac, wpa_s.bssid, wpa_s.wpa.snonce, anonce);
    eapol_swap_mic_keys(ptk.tk);
    return ptk;
}

// Message 3 repeats the access point's nonce, and its MIC proves it. So nothing is kept of message
// 1, which anybody can send.
bool wpa_verify_mic(wpa_supplicant &wpa_s, byte_span eapol, const eapol_key_frame &frame)
{
    wpa_state_machine &wpa = wpa_s.wpa;
    if (!wpa.ptk || !eapol_mic_is_right(eapol, *wpa.ptk)) {
        if (!wpa.snonce_sent || !frame.has(EAPOL_PAIRWISE))
            return false;
        eapol_ptk ptk = wpa_derive_ptk(wpa_s, frame.nonce);
        if (!eapol_mic_is_right(eapol, ptk))
            return false;
        wpa.ptk = ptk;
    }
    wpa.rx_replay_counter = frame.replay_counter;
    return true;
}

void answer(const wpa_supplicant &wpa_s, const eapol_key_frame &asked, std::uint16_t info,
            const eapol_ptk &ptk, const eapol_nonce &nonce = {}, byte_span data = {})
{
    bool is_rsn = wpa_s.suites.protocol == WIFI_PROTOCOL_RSN;
    eapol_key_frame frame{
        .descriptor = is_rsn ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = static_cast<std::uint16_t>(asked.version() | EAPOL_MIC | info),
        .key_length = is_rsn ? std::uint16_t{0} : asked.key_length,
        .replay_counter = asked.replay_counter,
        .nonce = nonce,
        .data = {data.begin(), data.end()},
    };
    wpa_s.socket->send(wpa_s.bssid, eapol_write_key(frame, ptk));
}

void wpa_process_msg1(wpa_supplicant &wpa_s, const eapol_key_frame &frame)
{
    wpa_state_machine &wpa = wpa_s.wpa;
    log_received("1 of 4-Way", wpa_s.bssid, frame.version());
    // Anybody can send this message, so a connection stays one.
    if (wpa_s.state < SUP_4WAY_HANDSHAKE)
        sup_set_state(wpa_s, SUP_4WAY_HANDSHAKE);
    if (wpa.renew_snonce)
        crypto_random(wpa.snonce);
    wpa.renew_snonce = false;
    wpa.snonce_sent = true;
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key 2/4\n");
    answer(wpa_s, frame, EAPOL_PAIRWISE, wpa_derive_ptk(wpa_s, frame.nonce), wpa.snonce,
           wpa_s.own_ie);
}

void wpa_install_ptk(wpa_supplicant &wpa_s)
{
    wpa_state_machine &wpa = wpa_s.wpa;
    if (wpa.installed_ptk && wpa.installed_ptk->tk == wpa.ptk->tk)
        return;
    std::uint32_t cipher = wpa_s.suites.pairwise;
    byte_span key = byte_span{wpa.ptk->tk}.first(eapol_key_length(cipher));
    if (wpa_driver_orvanta_set_key(cipher, wpa_s.bssid, 0, key) == 0)
        wpa.installed_ptk = wpa.ptk;
}

bool wpa_install_gtk(wpa_supplicant &wpa_s, const eapol_key_frame &frame)
{
    std::optional<eapol_group_key> group = eapol_read_group_key(frame, wpa_s.suites);
    if (!group)
        return false;
    std::optional<eapol_group_key> &installed = wpa_s.wpa.installed_gtk;
    if (installed && installed->index == group->index && installed->key == group->key)
        return true;
    std::vector<std::uint8_t> key = group->key;
    if (wpa_s.suites.group == WIFI_CIPHER_TKIP)
        eapol_swap_mic_keys(std::span<std::uint8_t, 32>{key});
    if (wpa_driver_orvanta_set_key(wpa_s.suites.group, wifi_broadcast, group->index, key) != 0)
        return false;
    installed = std::move(group);
    return true;
}

void wpa_key_negotiation_complete(wpa_supplicant &wpa_s)
{
    sup_cancel_scan(wpa_s);
    sup_cancel_auth_timeout(wpa_s);
    sup_set_state(wpa_s, SUP_COMPLETED);
}

void wpa_process_msg3(wpa_supplicant &wpa_s, const eapol_key_frame &frame)
{
    log_received("3 of 4-Way", wpa_s.bssid, frame.version());
    eapol_key_data data = eapol_read_data(frame.data);
    if (!data.gtk.empty() && !frame.has(EAPOL_ENCRYPTED))
        return;
    if (!eapol_elements_match(data, wpa_s.ap_wpa_ie, wpa_s.ap_rsn_ie)) {
        sup_disassociate(wpa_s);
        sup_request_scan(wpa_s, 0);
        return;
    }
    if (frame.key_length != eapol_key_length(wpa_s.suites.pairwise))
        return;
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key 4/4\n");
    answer(wpa_s, frame, EAPOL_PAIRWISE | (frame.info & EAPOL_SECURE), *wpa_s.wpa.ptk);
    wpa_s.wpa.renew_snonce = true;
    if (frame.has(EAPOL_INSTALL))
        wpa_install_ptk(wpa_s);
    sup_set_state(wpa_s, SUP_GROUP_HANDSHAKE);
    // In WPA the group key comes in a handshake of its own.
    if (!data.gtk.empty() && wpa_install_gtk(wpa_s, frame))
        wpa_key_negotiation_complete(wpa_s);
}

void wpa_process_group_msg1(wpa_supplicant &wpa_s, eapol_key_frame &frame)
{
    if (wpa_s.state < SUP_GROUP_HANDSHAKE)
        return;
    log_received("1 of Group Key", wpa_s.bssid, frame.version());
    // In WPA the key data are always encrypted, without a bit that says so.
    bool is_rsn = wpa_s.suites.protocol == WIFI_PROTOCOL_RSN;
    if (is_rsn ? !frame.has(EAPOL_ENCRYPTED) : !eapol_decrypt_data(frame, *wpa_s.wpa.ptk))
        return;
    if (!wpa_install_gtk(wpa_s, frame))
        return;
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key 2/2\n");
    answer(wpa_s, frame, EAPOL_SECURE | (frame.info & EAPOL_INDEX_MASK), *wpa_s.wpa.ptk);
    if (wpa_s.state != SUP_COMPLETED)
        wpa_key_negotiation_complete(wpa_s);
}

}  // namespace

void wpa_eapol_key_receive(wpa_supplicant &wpa_s, byte_span eapol)
{
    wpa_state_machine &wpa = wpa_s.wpa;
    std::optional<eapol_key_frame> frame = eapol_read_key(eapol);
    if (!frame || !eapol_version_fits(*frame, wpa_s.suites) || !frame->has(EAPOL_ACK) ||
        frame->has(EAPOL_REQUEST) ||
        (wpa.rx_replay_counter && frame->replay_counter <= *wpa.rx_replay_counter))
        return;
    if (!frame->has(EAPOL_MIC)) {
        // Only message 1 has no MIC, and it has no secrets.
        if (frame->has(EAPOL_PAIRWISE) && !frame->has(EAPOL_ENCRYPTED))
            wpa_process_msg1(wpa_s, *frame);
        return;
    }
    if (!wpa_verify_mic(wpa_s, eapol, *frame))
        return;
    if (wpa_s.suites.protocol == WIFI_PROTOCOL_RSN && frame->has(EAPOL_ENCRYPTED) &&
        !eapol_decrypt_data(*frame, *wpa.ptk))
        return;
    if (!frame->has(EAPOL_PAIRWISE))
        wpa_process_group_msg1(wpa_s, *frame);
    else if ((frame->info & EAPOL_INDEX_MASK) == 0)
        wpa_process_msg3(wpa_s, *frame);
}

void wpa_send_key_request(wpa_supplicant &wpa_s, bool is_error, bool is_pairwise)
{
    wpa_state_machine &wpa = wpa_s.wpa;
    bool is_rsn = wpa_s.suites.protocol == WIFI_PROTOCOL_RSN;
    eapol_key_frame frame{
        .descriptor = is_rsn ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = static_cast<std::uint16_t>(
            EAPOL_REQUEST | (wpa_s.suites.pairwise == WIFI_CIPHER_CCMP ? 2 : 1) |
            (wpa.ptk ? EAPOL_MIC : 0) | (is_error ? EAPOL_ERROR : 0) |
            (is_pairwise ? EAPOL_PAIRWISE : 0)),
        .replay_counter = wpa.request_counter++,
    };
    wpa_s.socket->send(wpa_s.bssid, eapol_write_key(frame, wpa.ptk.value_or(eapol_ptk{})));
}
