// admission.cpp: how stations come into the printer's own network, and leave it.
#include <algorithm>
#include <deque>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "kits/board/entropy.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t challenge_size = 128, max_candidates = 32;
constexpr std::uint32_t association_limit_ticks = 5 * TX_TICKS_PER_SECOND;

// Somebody who has authenticated, or who has a challenge to answer. It takes no link: those who
// don't go on can't keep others out.
struct candidate {
    wifi_address mac;
    std::uint32_t since;  // in ticks
    bool is_authenticated = false;
    std::array<std::uint8_t, challenge_size> challenge{};
};
std::deque<candidate> candidates;

candidate *find_candidate(const wifi_address &mac)
{
    std::erase_if(candidates, [](const candidate &c) {
        return tx_time_get() - c.since > association_limit_ticks;
    });
    auto found = std::ranges::find(candidates, mac, &candidate::mac);
    return found == candidates.end() ? nullptr : &*found;
}

candidate &add_candidate(const wifi_address &mac)
{
    if (candidate *known = find_candidate(mac)) {
        *known = {mac, tx_time_get()};
        return *known;
    }
    if (candidates.size() == max_candidates)
        candidates.pop_front();
    return candidates.emplace_back(candidate{mac, tx_time_get()});
}

// --- authentication

// Returns the status for the answer, and stores the element that it carries: the challenge, if any.
wifi_status_code authenticate(const arvowifi_vif &vif, byte_span frame, const wifi_address &station,
                              std::vector<std::uint8_t> &element)
{
    byte_reader in{frame};
    in.skip(wifi_mgmt_header_size);
    std::uint16_t algorithm = in.le16(), transaction = in.le16();
    bool is_shared_key = vif.config.auth_alg == ARVO_SHARED_KEY;
    if (algorithm != vif.config.auth_alg)
        return WIFI_STATUS_WRONG_ALGORITHM;
    if (transaction != ARVO_TRANSACTION_REQUEST &&
        !(is_shared_key && transaction == ARVO_TRANSACTION_RESPONSE))
        return WIFI_STATUS_WRONG_TRANSACTION;
    if (station == vif.mac_addr || wifi_is_group(station))
        return WIFI_STATUS_UNSPECIFIED;
    if (transaction == ARVO_TRANSACTION_REQUEST) {
        candidate &fresh = add_candidate(station);
        fresh.is_authenticated = !is_shared_key;
        if (is_shared_key) {
            for (std::uint8_t &byte : fresh.challenge)
                byte = static_cast<std::uint8_t>(board_random_word());
            element = {WIFI_ELEMENT_CHALLENGE, challenge_size};
            element.insert(element.end(), fresh.challenge.begin(), fresh.challenge.end());
        }
        return WIFI_STATUS_SUCCESS;
    }
    // Only the key proves anything: the challenge itself went out in the clear.
    bool is_enciphered = frame[1] & WIFI_PROTECTED;
    candidate *known = find_candidate(station);
    byte_span text = wifi_read_elements(wifi_elements_of(frame)).challenge;
    if (!known || !is_enciphered || !std::ranges::equal(text, known->challenge))
        return WIFI_STATUS_CHALLENGE_FAILED;
    known->is_authenticated = true;
    return WIFI_STATUS_SUCCESS;
}

void arvowifi_rx_ap_auth(arvowifi_vif &vif, byte_span frame, const wifi_address &station)
{
    // The station begins anew.
    if (std::uint8_t link_id = arvowifi_find_link_id(station))
        arvowifi_sta_del(vif, link_id);
    std::vector<std::uint8_t> element;
    wifi_status_code status = authenticate(vif, frame, station, element);
    byte_reader in{frame.subspan(wifi_mgmt_header_size)};
    std::uint16_t algorithm = in.le16(), transaction = in.le16();
    WIFI_LOG(LOG_INFO, "ap:rx_auth:alg(%d),tran(%d),status(%d)\n", algorithm, transaction, status);
    std::vector<std::uint8_t> answer(wifi_mgmt_header_size + arvo_auth_fields_size +
                                     element.size());
    byte_writer out{answer};
    arvo_write_mgmt_header(out, vif, WIFI_AUTH, station, vif.mac_addr);
    out.le16(algorithm);
    out.le16(static_cast<std::uint16_t>(transaction + 1));
    out.le16(status);
    out.bytes(element);
    arvowifi_tx(vif, std::move(answer));
}

// --- association

// Opens a link for the station. Unless this returns WIFI_STATUS_SUCCESS, none is left, and
// `link_id` is 0 or that of the link which has been closed again.
wifi_status_code admit(arvowifi_vif &vif, byte_span frame, const wifi_address &station,
                       std::uint8_t &link_id)
{
    wifi_elements elements = wifi_read_elements(wifi_elements_of(frame));
    if (!std::ranges::equal(elements.ssid, vif.config.name()) || elements.rates.empty() ||
        !wifi_intf_mac_filter_admits(wifi_uap_get_settings(), station.data()))
        return WIFI_STATUS_UNSPECIFIED;
    link_id = arvowifi_sta_alloc(vif, station);
    if (link_id == 0)
        return WIFI_STATUS_FULL;
    arvo_note_abilities(arvo_link_of(link_id), elements);
    wifi_status_code status = apsecd_assoc_event(vif, frame, link_id);
    if (status == WIFI_STATUS_SUCCESS && arvowifi_sta_add(vif, link_id) != 0)
        status = WIFI_STATUS_UNSPECIFIED;
    if (status != WIFI_STATUS_SUCCESS)
        arvowifi_sta_del(vif, link_id);
    return status;
}

void arvowifi_rx_assoc_req(arvowifi_vif &vif, byte_span frame, const wifi_address &station)
{
    std::uint8_t link_id = 0;
    wifi_status_code status = admit(vif, frame, station, link_id);
    // A refused station has no link. What the answer then says of the association id and of WMM has
    // no meaning.
    std::vector<std::uint8_t> answer(arvo_frame_room);
    byte_writer out{answer};
    arvo_write_mgmt_header(out, vif, WIFI_ASSOC_RESPONSE, station, vif.mac_addr);
    out.le16(arvo_own_capability(vif.config));
    out.le16(status);
    out.le16(static_cast<std::uint16_t>(link_id | 0xC000));  // the upper two bits are always set
    wifi_write_rates(out, wifi_all_rates);
    if (arvo_link_of(link_id).has_wmm)
        arvo_write_wmm_parameters(out);
    arvo_write_ht_capabilities(out);
    arvo_write_ht_operation(out, vif.channel);
    out.bytes(wps_assoc_response_ie(vif));
    answer.resize(out.written().size());
    arvowifi_tx(vif, std::move(answer));
}

// A station that asks for a session of block acknowledgement keeps its data back until it has an
// answer.
void decline_block_acknowledgement(arvowifi_vif &vif, byte_span frame, const wifi_address &station)
{
    constexpr std::uint8_t category = 3, request = 0, response = 1;
    byte_reader in{frame.subspan(wifi_mgmt_header_size)};
    bool is_request = in.u8() == category && in.u8() == request;
    std::uint8_t token = in.u8();
    byte_span parameters = in.bytes(4);
    if (!is_request || in.failed())
        return;
    std::vector<std::uint8_t> answer(arvo_frame_room);
    byte_writer out{answer};
    arvo_write_mgmt_header(out, vif, WIFI_ACTION, station, vif.mac_addr);
    out.u8(category);
    out.u8(response);
    out.u8(token);
    out.le16(WIFI_STATUS_DECLINED);
    out.bytes(parameters);
    answer.resize(out.written().size());
    arvowifi_tx(vif, std::move(answer));
}

}  // namespace

void arvo_admission_reset()
{
    candidates.clear();
}

void arvowifi_rx_ap_mgmtframe(arvowifi_vif &vif, byte_span frame)
{
    std::optional<wifi_header> header = wifi_read_header(frame);
    if (!header || vif.join_status != ARVO_AP_STARTED)
        return;
    if (header->kind == WIFI_PROBE_REQUEST)  // which the module has answered
        return wps_note_guest(vif, header->transmitter, wifi_elements_of(frame));
    if (header->receiver != vif.mac_addr)
        return;
    const wifi_address &station = header->transmitter;
    std::uint8_t link_id = arvowifi_find_link_id(station);
    switch (header->kind) {
    case WIFI_AUTH:
        if (frame.size() >= wifi_mgmt_header_size + arvo_auth_fields_size)
            arvowifi_rx_ap_auth(vif, frame, station);
        break;
    case WIFI_ASSOC_REQUEST: {
        const candidate *known = find_candidate(station);
        if (link_id != 0 || (known && known->is_authenticated))
            arvowifi_rx_assoc_req(vif, frame, station);
        else
            arvowifi_send_deauth(vif, station, WIFI_REASON_AUTH_EXPIRED);
        break;
    }
    case WIFI_REASSOC_REQUEST:  // it has to begin with the authentication
        arvowifi_send_deauth(vif, station, WIFI_REASON_AUTH_EXPIRED);
        break;
    case WIFI_DEAUTH:
    case WIFI_DISASSOC:
        WIFI_LOG(LOG_INFO, "[ap]:rx DEAUTH \n");
        if (link_id != 0)
            arvowifi_sta_del(vif, link_id);
        break;
    case WIFI_ACTION:
        if (link_id != 0)
            decline_block_acknowledgement(vif, frame, station);
        break;
    default:
        break;
    }
}
