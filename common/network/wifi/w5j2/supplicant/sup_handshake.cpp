// sup_handshake.cpp: what the supplicant does at each message of the handshakes.
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/kernel.h"
#include "kits/tcpip/address.h"

namespace {

constexpr std::uint32_t message_4_ticks = 10;  // until it has left

void log_received(const wpa_supplicant &wpa_s, const char *what, const eapol_message &message)
{
    WIFI_LOG(LOG_INFO, "WPA: RX message %s Handshake from %s (ver=%d)\n", what,
             mac_addr_to_text(wpa_s.handshake.access_point).c_str(), message.frame.version());
}

void answer(const wpa_supplicant &wpa_s, const char *number, const eapol_message &message)
{
    WIFI_LOG(LOG_INFO, "WPA: Sending EAPOL-Key %s\n", number);
    wpa_s.socket->send(wpa_s.handshake.access_point,
                       eapol_station_answer(wpa_s.handshake, message));
}

// Raises the state but never lowers it: during a renewal a completed connection remains
// SUP_COMPLETED until message 3.
void wpa_process_msg1(wpa_supplicant &wpa_s, const eapol_message &message)
{
    log_received(wpa_s, "1 of 4-Way", message);
    // Anybody can send this message, so a connection stays one.
    if (wpa_s.state < SUP_4WAY_HANDSHAKE)
        sup_set_state(wpa_s, SUP_4WAY_HANDSHAKE);
    answer(wpa_s, "2/4", message);
}

// Gives the driver the pairwise key unless it has it already. A repeated message 3 must not set
// the same key again, since that would restart its packet numbers. Needs keys.ptk, which has to be
// derived before message 3 is handled.
bool wpa_install_ptk(eapol_station &station)
{
    eapol_station_keys &keys = station.keys;
    if (keys.has_installed_ptk())
        return true;
    // In a renewal, message 4 goes out under the old key. Nobody tells when it has.
    if (keys.installed_ptk)
        tx_thread_sleep(message_4_ticks);
    byte_span key = byte_span{keys.ptk->tk}.first(eapol_key_length(station.suites.pairwise));
    if (wpa_driver_orvanta_set_key(station.access_point, 0, key) != 0)
        return false;
    // Noted only after the driver has taken the key, so after a refusal the next message 3 tries
    // again.
    keys.installed_ptk = keys.ptk;
    return true;
}

bool wpa_install_gtk(eapol_station &station, const eapol_group_key &group)
{
    if (station.keys.has_installed(group))
        return true;
    // A copy, because the swap below changes it, while installed_gtk has to keep the key as it
    // came for has_installed() to recognise it.
    std::vector<std::uint8_t> key = group.key;
    if (station.suites.group == WIFI_CIPHER_TKIP)
        eapol_swap_mic_keys(std::span<std::uint8_t, 32>{key});
    // The broadcast address marks it as the group's key.
    if (wpa_driver_orvanta_set_key(wifi_broadcast, group.index, key) != 0)
        return false;
    station.keys.installed_gtk = group;
    return true;
}

void wpa_key_negotiation_complete(wpa_supplicant &wpa_s)
{
    sup_cancel_scan(wpa_s);
    sup_cancel_auth_timeout(wpa_s);
    // This also tells `refusals` that the access point has accepted the station.
    sup_set_state(wpa_s, SUP_COMPLETED);
}

void wpa_process_msg3(wpa_supplicant &wpa_s, const eapol_message &message)
{
    log_received(wpa_s, "3 of 4-Way", message);
    // The access point's elements aren't the ones known of it, so the association is given up.
    // sup_disassociate() doesn't look for the network again, hence the scan.
    if (!message.has_known_elements) {
        sup_disassociate(wpa_s);
        sup_request_scan(wpa_s, 0);
        return;
    }
    // Goes out before the new key is set, since the access point expects it under the old key or
    // in the clear.
    answer(wpa_s, "4/4", message);
    // Without the key no data would pass, so the time limit ends the association.
    if (!message.frame.has(EAPOL_INSTALL) || !wpa_install_ptk(wpa_s.handshake))
        return;
    // A renewal comes through here too, so the state falls from SUP_COMPLETED and rises again
    // below, even when the group key is the one already installed.
    sup_set_state(wpa_s, SUP_GROUP_HANDSHAKE);
    // In WPA the group key comes in a handshake of its own.
    if (message.group && wpa_install_gtk(wpa_s.handshake, *message.group))
        wpa_key_negotiation_complete(wpa_s);
}

void wpa_process_group_msg1(wpa_supplicant &wpa_s, const eapol_message &message)
{
    log_received(wpa_s, "1 of Group Key", message);
    // Without the key there is no answer, so the access point isn't told that the station has it.
    if (!wpa_install_gtk(wpa_s.handshake, *message.group))
        return;
    answer(wpa_s, "2/2", message);
    // A later change of the group key leaves a completed connection as it is.
    if (wpa_s.state != SUP_COMPLETED)
        wpa_key_negotiation_complete(wpa_s);
}

}  // namespace

void wpa_eapol_key_receive(wpa_supplicant &wpa_s, byte_span eapol)
{
    // Gives nothing for a frame that isn't to be acted on; then neither state nor keys change
    // here.
    std::optional<eapol_message> message = eapol_station_read(wpa_s.handshake, eapol);
    if (!message)
        return;
    // Indexed by eapol_step.
    constexpr void (*steps[])(wpa_supplicant &, const eapol_message &) = {
        wpa_process_msg1, wpa_process_msg3, wpa_process_group_msg1};
    steps[message->step](wpa_s, *message);
}

// Builds the flags from what is known of the association. A forged pairwise TKIP frame, with a PTK
// at hand, gives request, RC4 version, MIC, error and pairwise.
void wpa_send_key_request(wpa_supplicant &wpa_s, bool is_error, bool is_pairwise)
{
    const eapol_station &station = wpa_s.handshake;
    bool is_rsn = station.suites.protocol == WIFI_PROTOCOL_RSN;
    bool is_ccmp = station.suites.pairwise == WIFI_CIPHER_CCMP;
    std::uint16_t info = EAPOL_REQUEST;
    info |= is_ccmp ? EAPOL_VERSION_AES : EAPOL_VERSION_RC4;
    // Only a station that has a PTK can prove with a MIC that the request is its own.
    if (station.keys.ptk)
        info |= EAPOL_MIC;
    if (is_error)
        info |= EAPOL_ERROR;
    if (is_pairwise)
        info |= EAPOL_PAIRWISE;
    // Requests have a counter of their own: it is read and then raised, so each carries a number
    // one higher than the last.
    eapol_key_frame frame{
        .descriptor = is_rsn ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = info,
        .replay_counter = wpa_s.key_requests++,
    };
    wpa_s.socket->send(station.access_point,
                       eapol_write_key(frame, station.keys.ptk.value_or(eapol_ptk{})));
}
