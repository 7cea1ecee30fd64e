// station_frames.cpp: the management frames of a station.
#include <algorithm>

#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"

namespace {

void send_auth(arvowifi_vif &vif, unsigned transaction, byte_span challenge)
{
    std::vector<std::uint8_t> frame(wifi_mgmt_header_size + arvo_auth_fields_size +
                                    challenge.size());
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, WIFI_AUTH, vif.bss.bssid, vif.bss.bssid);
    out.le16(vif.config.auth_alg);
    out.le16(static_cast<std::uint16_t>(transaction));
    out.le16(WIFI_STATUS_SUCCESS);
    out.bytes(challenge);
    arvowifi_tx(vif, std::move(frame),
                transaction == ARVO_TRANSACTION_RESPONSE ? ARVO_TX_PROTECTED : 0);
}

// The rates that the access point names. One that names only some of the four oldest is offered
// all.
std::uint32_t rates_to_offer(std::uint32_t named)
{
    constexpr std::uint32_t oldest = 0xF;  // 1 to 11 Mbit/s
    bool names_newer = (named & ~oldest) != 0;
    bool names_all_oldest = (named & oldest) == oldest;
    return names_newer || names_all_oldest ? named : wifi_all_rates;
}

std::vector<std::uint8_t> arvowifi_assoc_req_build(arvowifi_vif &vif)
{
    std::vector<std::uint8_t> frame(1500);
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, WIFI_ASSOC_REQUEST, vif.bss.bssid, vif.bss.bssid);
    out.le16(arvo_own_capability(vif.config));
    out.le16(vif.bss.beacon_interval);  // as the listen interval, which is counted in beacons
    wifi_write_element(out, WIFI_ELEMENT_SSID, vif.config.name());
    wifi_write_rates(out, rates_to_offer(vif.bss.rates.supported));
    if (vif.bss.ht)
        arvo_write_ht_capabilities(out);
    out.bytes(wps_assoc_request_ie(vif));
    if (vif.bss.wmm)
        arvo_write_wmm_info(out);
    if (!vif.wps_running)
        out.bytes(vif.extra_ie);
    frame.resize(out.written().size());
    return frame;
}

void fail_authentication(arvowifi_vif &vif, std::uint16_t status)
{
    WIFI_LOG(LOG_INFO, "[sta]:rx_sta_mgm AUTH fail just DEAUTH\n");
    arvowifi_event_notify(vif, ARVO_DEAUTH, status);
    arvowifi_sta_connect_fail(vif);
}

void arvowifi_rx_sta_auth(arvowifi_vif &vif, byte_span frame)
{
    byte_reader in{frame};
    in.skip(wifi_mgmt_header_size);
    std::uint16_t algorithm = in.le16(), transaction = in.le16(), status = in.le16();
    if (in.failed() || vif.assoc_ok)
        return;
    if (status != 0 || algorithm != vif.config.auth_alg) {
        fail_authentication(vif, status != 0 ? status : std::uint16_t{WIFI_STATUS_WRONG_ALGORITHM});
        return;
    }
    bool is_shared_key = vif.config.auth_alg == ARVO_SHARED_KEY;
    if (is_shared_key && transaction == ARVO_TRANSACTION_CHALLENGE)
        send_auth(vif, ARVO_TRANSACTION_RESPONSE,
                  wifi_find_element(wifi_elements_of(frame), WIFI_ELEMENT_CHALLENGE));
    else if (!is_shared_key || transaction == ARVO_TRANSACTION_RESULT)
        arvowifi_event_notify(vif, ARVO_AUTH);
}

void take_deauth(arvowifi_vif &vif, byte_span frame)
{
    byte_reader in{frame};
    in.skip(wifi_mgmt_header_size);
    std::uint16_t reason = in.le16();
    WIFI_LOG(LOG_INFO, "arvowifi_rx_sta_mgmtframe() ---deauth %d\n", reason);
    arvowifi_event_notify(vif, ARVO_DEAUTH, reason);
    arvowifi_sta_connect_fail(vif);
}

// A channel switch that is announced between two beacons.
void arvowifi_rx_actionFrame(arvowifi_vif &vif, byte_span body)
{
    constexpr std::uint8_t spectrum = 0, public_action = 4, switch_announced = 4;
    if (body.size() < 2 || body[1] != switch_announced || !vif.assoc_ok)
        return;
    wifi_elements elements;
    if (body[0] == spectrum)
        elements = wifi_read_elements(body.subspan(2));
    else if (body[0] == public_action && body.size() >= 6)
        elements.extended_channel_switch = body.subspan(2);
    arvowifi_process_chanswitch(vif, elements);
}

}  // namespace

void arvowifi_tx_sta_mgmtframe(arvowifi_vif &vif, wifi_frame_kind kind, unsigned transaction)
{
    if (kind == WIFI_AUTH)
        send_auth(vif, transaction, {});
    else
        arvowifi_tx(vif, arvowifi_assoc_req_build(vif));
}

void arvowifi_rx_sta_mgmtframe(arvowifi_vif &vif, byte_span frame, std::int8_t signal)
{
    std::optional<wifi_header> header = wifi_read_header(frame);
    if (!header)
        return;
    if (header->kind == WIFI_BEACON || header->kind == WIFI_PROBE_RESPONSE) {
        arvowifi_sta_rx_beacon(vif, frame, *header, signal);
        return;
    }
    // All others must come from the chosen network.
    bool is_for_us = header->receiver == vif.mac_addr || wifi_is_group(header->receiver);
    if (vif.join_status != ARVO_JOINED || header->transmitter != vif.bss.bssid || !is_for_us)
        return;
    switch (header->kind) {
    case WIFI_AUTH:
        arvowifi_rx_sta_auth(vif, frame);
        break;
    case WIFI_ASSOC_RESPONSE:
    case WIFI_REASSOC_RESPONSE:
        arvowifi_rx_assoc_rsp(vif, frame);
        break;
    case WIFI_DEAUTH:
    case WIFI_DISASSOC:
        take_deauth(vif, frame);
        break;
    case WIFI_ACTION:
        arvowifi_rx_actionFrame(vif, frame.subspan(header->length));
        break;
    default:
        break;
    }
}
