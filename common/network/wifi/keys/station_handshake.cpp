#include "common/network/wifi/keys/station_handshake.h"

namespace {

eapol_ptk make_ptk(const eapol_station &station, const eapol_nonce &anonce)
{
    eapol_ptk ptk = eapol_derive_ptk(station.psk, station.own_address, station.access_point,
                                     station.keys.snonce, anonce);
    eapol_swap_mic_keys(ptk.tk);
    return ptk;
}

bool may_be_for_station(const eapol_station &station, const eapol_key_frame &frame)
{
    const std::optional<std::uint64_t> &last = station.keys.replay_counter;
    return station.suites.protocol != 0 && eapol_version_fits(frame, station.suites) &&
           frame.has(EAPOL_ACK) && !frame.has(EAPOL_REQUEST) &&
           (!last || frame.replay_counter > *last);
}

// In WPA the data of group keys are always encrypted, without a bit that says so.
bool has_encrypted_data(const eapol_station &station, const eapol_key_frame &frame)
{
    return station.suites.protocol == WIFI_PROTOCOL_RSN ? frame.has(EAPOL_ENCRYPTED)
                                                        : !frame.has(EAPOL_PAIRWISE);
}

// Message 3 repeats the access point's nonce, and its MIC proves it. So nothing is kept of message
// 1, which anybody can send.
bool verify_mic(eapol_station &station, byte_span eapol, const eapol_key_frame &frame)
{
    eapol_station_keys &keys = station.keys;
    if (!keys.ptk || !eapol_mic_is_right(eapol, *keys.ptk)) {
        if (!keys.snonce_sent || !frame.has(EAPOL_PAIRWISE))
            return false;
        eapol_ptk ptk = make_ptk(station, frame.nonce);
        if (!eapol_mic_is_right(eapol, ptk))
            return false;
        keys.ptk = ptk;
    }
    keys.replay_counter = frame.replay_counter;
    return true;
}

std::optional<eapol_message> read_message_1(eapol_station &station, eapol_key_frame frame)
{
    if (!frame.has(EAPOL_PAIRWISE) || frame.has(EAPOL_ENCRYPTED))
        return std::nullopt;
    if (station.keys.renew_snonce)
        crypto_random(station.keys.snonce);
    station.keys.renew_snonce = false;
    station.keys.snonce_sent = true;
    return eapol_message{EAPOL_MESSAGE_1, std::move(frame)};
}

std::optional<eapol_message> read_message_3(eapol_station &station, eapol_key_frame frame)
{
    eapol_key_data data = eapol_read_data(frame.data);
    bool has_group = !data.gtk.empty();
    if ((frame.info & EAPOL_INDEX_MASK) != 0 || (has_group && !frame.has(EAPOL_ENCRYPTED)))
        return std::nullopt;
    if (!eapol_elements_match(data, station.ap_wpa_ie, station.ap_rsn_ie))
        return eapol_message{
            .step = EAPOL_MESSAGE_3, .frame = std::move(frame), .has_known_elements = false};
    if (frame.key_length != eapol_key_length(station.suites.pairwise))
        return std::nullopt;
    station.keys.renew_snonce = true;
    std::optional<eapol_group_key> group;
    if (has_group)
        group = eapol_read_group_key(frame, station.suites);
    return eapol_message{EAPOL_MESSAGE_3, std::move(frame), std::move(group)};
}

std::optional<eapol_message> read_group_1(const eapol_station &station, eapol_key_frame frame)
{
    if (!station.keys.installed_ptk || !has_encrypted_data(station, frame))
        return std::nullopt;
    std::optional<eapol_group_key> group = eapol_read_group_key(frame, station.suites);
    if (!group)
        return std::nullopt;
    return eapol_message{EAPOL_GROUP_1, std::move(frame), std::move(group)};
}

}  // namespace

std::optional<eapol_message> eapol_station_read(eapol_station &station, byte_span eapol)
{
    std::optional<eapol_key_frame> frame = eapol_read_key(eapol);
    if (!frame || !may_be_for_station(station, *frame))
        return std::nullopt;
    if (!frame->has(EAPOL_MIC))
        return read_message_1(station, std::move(*frame));
    if (!verify_mic(station, eapol, *frame))
        return std::nullopt;
    if (has_encrypted_data(station, *frame) && !eapol_decrypt_data(*frame, *station.keys.ptk))
        return std::nullopt;
    return frame->has(EAPOL_PAIRWISE) ? read_message_3(station, std::move(*frame))
                                      : read_group_1(station, std::move(*frame));
}

std::vector<std::uint8_t> eapol_station_answer(const eapol_station &station,
                                               const eapol_message &message)
{
    const eapol_key_frame &asked = message.frame;
    bool is_rsn = station.suites.protocol == WIFI_PROTOCOL_RSN;
    eapol_key_frame answer{
        .descriptor = is_rsn ? eapol_key_frame::rsn : eapol_key_frame::wpa,
        .info = static_cast<std::uint16_t>(asked.version() | EAPOL_MIC),
        .key_length = is_rsn ? std::uint16_t{0} : asked.key_length,
        .replay_counter = asked.replay_counter,
    };
    switch (message.step) {
    case EAPOL_MESSAGE_1:
        answer.info |= EAPOL_PAIRWISE;
        answer.nonce = station.keys.snonce;
        answer.data = station.own_ie;
        return eapol_write_key(answer, make_ptk(station, asked.nonce));
    case EAPOL_MESSAGE_3:
        answer.info |= EAPOL_PAIRWISE | (asked.info & EAPOL_SECURE);
        break;
    case EAPOL_GROUP_1:
        answer.info |= EAPOL_SECURE | (asked.info & EAPOL_INDEX_MASK);
        break;
    }
    return eapol_write_key(answer, *station.keys.ptk);
}
