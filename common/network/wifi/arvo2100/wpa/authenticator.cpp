// authenticator.cpp: the access point's end of the handshakes (see client_handshake.cpp).
//
//     start ─ message 1 ─ message 2 ─ message 3 ─ message 4 ─┬─ RSN: done
//                                                            └─ WPA: group 1 ─ group 2 ─ done
//
// No message is repeated for want of an answer: the radio repeats what isn't acknowledged, and a
// station that doesn't answer has to leave.
#include <algorithm>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/apsecd.h"

namespace {

constexpr unsigned answer_limit_s = 5, registration_limit_s = 120;
// How often messages 1 and 3 may go out in one handshake, taken together.
constexpr unsigned max_messages = 4;
constexpr std::uint8_t protocol_version = 2;
constexpr char log_prefix[] = "apsecd_4_way_handshake_process";

// The handshake has failed, or an answer is overdue: the station has to leave.
void apsecd_4_way_handshake_err(void *context, std::uintptr_t link_id)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    WIFI_LOG(LOG_INFO, "handshake err\n\r");
    WIFI_LOG(LOG_INFO, "apsecd deauth\n");
    arvowifi_ap_deauth(vif, static_cast<std::uint8_t>(link_id), WIFI_REASON_INACTIVE);
}

// Sends a message, and awaits its answer. `info` is of eapol_key_info; `encrypt` is for `data`.
void apsecd_send_eapol_key(arvowifi_vif &vif, apsecd_sta &station, std::uint16_t info,
                           byte_span data = {}, bool encrypt = false)
{
    eapol_key_frame frame{
        .descriptor = station.is_rsn() ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = static_cast<std::uint16_t>(
            info | EAPOL_ACK |
            (station.suites.pairwise == WIFI_CIPHER_TKIP ? EAPOL_VERSION_RC4 : EAPOL_VERSION_AES)),
        .key_length = static_cast<std::uint16_t>(eapol_key_length(
            info & EAPOL_PAIRWISE ? station.suites.pairwise : station.suites.group)),
        .replay_counter = ++station.last_counter,
        .nonce = station.anonce,
        .data = {data.begin(), data.end()},
    };
    if (encrypt) {
        crypto_random(frame.iv);
        // In WPA the group key is all there is, and its index stands in the information.
        if (station.is_rsn())
            frame.info |= EAPOL_ENCRYPTED;
        else
            frame.info |= apsecd_ap::group_key_index << EAPOL_INDEX_SHIFT;
        if (!eapol_encrypt_data(frame, *station.ptk))
            return;
    }
    wpa_common_send_eapol(
        vif, station.address,
        eapol_write_key(frame, station.ptk.value_or(eapol_ptk{}), protocol_version));
    apsecd_handshake_stop(vif, station);
    arvowifi_eloop_register_timeout(answer_limit_s, 0, apsecd_4_way_handshake_err, &vif,
                                    station.link_id);
}

// Counts a message 1 or 3. False when there were too many: the station has to leave.
bool count_message(arvowifi_vif &vif, apsecd_sta &station)
{
    if (++station.timeout_ctr <= max_messages)
        return true;
    WIFI_LOG(LOG_INFO, "apsecd err Timeout %d>%d\n\r", station.timeout_ctr, max_messages);
    apsecd_4_way_handshake_err(&vif, station.link_id);
    return false;
}

void apsecd_send_msg3(arvowifi_vif &vif, apsecd_sta &station)
{
    if (!count_message(vif, station))
        return;
    WIFI_LOG(LOG_INFO, "%s -- start 3/4\n\r", log_prefix);
    std::vector<std::uint8_t> data = vif.extra_ie;  // the station compares it with the beacon's
    std::uint16_t info = EAPOL_PAIRWISE | EAPOL_INSTALL | EAPOL_MIC;
    if (station.is_rsn()) {
        eapol_write_gtk(data, apsecd_ap::group_key_index, vif.authenticator->gtk);
        info |= EAPOL_SECURE;
    }
    apsecd_send_eapol_key(vif, station, info, data, station.is_rsn());
}

void apsecd_send_group_msg1(arvowifi_vif &vif, apsecd_sta &station)
{
    WIFI_LOG(LOG_INFO, "tx g 1/2\n\r");
    station.group_state = APSECD_GROUP_SENT;
    apsecd_send_eapol_key(vif, station, EAPOL_SECURE | EAPOL_MIC, vif.authenticator->gtk, true);
}

// Message 2: the station's nonce, which makes the keys.
void take_nonce(arvowifi_vif &vif, apsecd_sta &station, const eapol_key_frame &frame,
                byte_span eapol)
{
    // A station that begins anew repeats this message with another nonce.
    bool begins_anew = station.ptk_state == APSECD_NEGOTIATING && frame.nonce != station.snonce;
    bool is_awaited = station.ptk_state == APSECD_START || begins_anew;
    if (!is_awaited || frame.replay_counter != station.start_counter)
        return;
    eapol_key_data data = eapol_read_data(frame.data);
    byte_span element = data.rsn.empty() ? data.wpa : data.rsn;
    if (data.is_damaged) {
        WIFI_LOG(LOG_INFO, "kde err\n");
        return;
    }
    if (!std::ranges::equal(element, station.wpa_ie)) {
        WIFI_LOG(LOG_INFO, "wpa_rx:WPA IE not match M2/4\n");
        return;
    }
    eapol_ptk ptk = eapol_derive_ptk(vif.config.psk, vif.mac_addr, station.address, station.anonce,
                                     frame.nonce);
    if (!eapol_mic_is_right(eapol, ptk)) {
        // Forged, or made with a wrong passphrase. The right answer may still come.
        WIFI_LOG(LOG_INFO, "wpa_receive:MIC err(1)\n\r");
        return;
    }
    WIFI_LOG(LOG_INFO, "2/4 ok\n\r");
    station.ptk = ptk;
    station.snonce = frame.nonce;
    station.ptk_state = APSECD_NEGOTIATING;
    station.oldest_awaited = station.last_counter + 1;
    apsecd_send_msg3(vif, station);
}

// Message 4: the station has its keys.
void finish_pairwise(arvowifi_vif &vif, apsecd_sta &station)
{
    WIFI_LOG(LOG_INFO, "4/4 ok\n\r");
    WIFI_LOG(LOG_INFO, "%s -- ptk init\n\r", log_prefix);
    apsecd_handshake_stop(vif, station);
    if (wpa_common_install_ptk(vif, *station.ptk, station.suites.pairwise, station.link_id) != 0) {
        WIFI_LOG(LOG_ERR, "install pk err\n");
        apsecd_4_way_handshake_err(&vif, station.link_id);
        return;
    }
    station.ptk_state = APSECD_DONE;
    if (!station.is_rsn())
        apsecd_send_group_msg1(vif, station);
}

}  // namespace

void apsecd_handshake_stop(arvowifi_vif &vif, const apsecd_sta &station)
{
    arvowifi_eloop_cancel_timeout(apsecd_4_way_handshake_err, &vif, station.link_id);
}

void apsecd_limit_registration(arvowifi_vif &vif, const apsecd_sta &station)
{
    apsecd_handshake_stop(vif, station);
    arvowifi_eloop_register_timeout(registration_limit_s, 0, apsecd_4_way_handshake_err, &vif,
                                    station.link_id);
}

void apsecd_4way_start(arvowifi_vif &vif, apsecd_sta &station)
{
    WIFI_LOG(LOG_INFO, "apsecd_4way_start\n\r");
    WIFI_LOG(LOG_INFO, "%s -- ptk start\n\r", log_prefix);
    station.ptk_state = APSECD_START;
    station.ptk.reset();
    station.timeout_ctr = 1;
    crypto_random(station.anonce);
    WIFI_LOG(LOG_INFO, "apsecd 1/4\n\r");
    apsecd_send_eapol_key(vif, station, EAPOL_PAIRWISE);
    station.start_counter = station.last_counter;
}

void wpa_receive(arvowifi_vif &vif, apsecd_sta &station, byte_span eapol)
{
    std::optional<eapol_key_frame> frame = eapol_read_key(eapol);
    if (!frame || station.wpa_ie.empty() ||
        (station.suites.pairwise == WIFI_CIPHER_CCMP && frame->version() != EAPOL_VERSION_AES))
        return;
    if (frame->has(EAPOL_ACK)) {
        WIFI_LOG(LOG_INFO, "wpa_receive:Key Ack set\n\r");
        return;
    }
    if (!frame->has(EAPOL_MIC)) {
        WIFI_LOG(LOG_INFO, "wpa:Key MIC not set\n\r");
        return;
    }
    if (frame->has(EAPOL_PAIRWISE) && !frame->has(EAPOL_REQUEST) && !frame->data.empty()) {
        take_nonce(vif, station, *frame, eapol);
        return;
    }
    if (!station.ptk || !eapol_mic_is_right(eapol, *station.ptk)) {
        WIFI_LOG(LOG_INFO, frame->has(EAPOL_REQUEST) ? "wpa rx:MIC err(2)\n\r"
                                                     : "wpa_receive:MIC err(1)\n\r");
        return;
    }
    WIFI_LOG(LOG_INFO, "wpa_receive: MIC OK\n\r");
    if (frame->has(EAPOL_REQUEST)) {
        // It may have missed message 3.
        if (station.request_counter && frame->replay_counter <= *station.request_counter)
            return;
        station.request_counter = frame->replay_counter;
        if (station.ptk_state == APSECD_NEGOTIATING)
            apsecd_send_msg3(vif, station);
        return;
    }
    if (frame->replay_counter < station.oldest_awaited ||
        frame->replay_counter > station.last_counter)
        return;
    if (frame->has(EAPOL_PAIRWISE) && station.ptk_state == APSECD_NEGOTIATING) {
        station.oldest_awaited = station.last_counter + 1;
        finish_pairwise(vif, station);
    } else if (!frame->has(EAPOL_PAIRWISE) && station.group_state == APSECD_GROUP_SENT) {
        WIFI_LOG(LOG_INFO, "2/2 ok\n\r");
        station.oldest_awaited = station.last_counter + 1;
        station.group_state = APSECD_GROUP_DONE;
        apsecd_handshake_stop(vif, station);
    } else if (!frame->has(EAPOL_PAIRWISE)) {
        WIFI_LOG(LOG_INFO, "wpa_rx:groop 2 err\n\r");
    }
}
